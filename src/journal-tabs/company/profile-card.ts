/*
 * Draws the Finviz card of one company from the profiles that the service holds, and wires its
 * buttons and selects. The caller passes a symbol and a context to the returned function; these
 * are remembered, so that a click or a changed select can work on the same company without the
 * caller. Both buttons hand their work to the service.
 */
import { render } from 'lit-html';
import { calendarDay } from '../../market-time/time/clock';
import { finvizValuation } from '../../providers/finviz/profiles/benchmarks';
import { type CompanyProfile, finvizQuoteUrl } from '../../providers/finviz/profiles/profile';
import type { FinvizJournalProfiles } from '../../providers/finviz/profiles/service';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { joined, readingTime } from './parts';
import { analystsView, historyCards, profileCards, ratingsView, valuationView } from './profile-views';

/** When a company is looked at, and how old its figures may be. */
export interface CardContext {
  replay: boolean;
  now: number;
  maxAgeDays: number;
}

/** Multiples move with the price: only profiles read about together are compared. */
const sameReading = 2 * calendarDay;

/** Connects the card with the Finviz profile of one company; answers what draws it. */
export function setupFinvizJournalUi(
  $: Lookup,
  service: FinvizJournalProfiles,
  allSymbols: () => readonly string[],
): (symbol: string | undefined, context: CardContext) => void {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`finviz-fundamental-${name}`)!;
  const metric = $<HTMLSelectElement>('finviz-valuation-metric')!;
  const frequency = part<HTMLSelectElement>('period');
  let last: { symbol?: string; context: CardContext } | undefined;

  function valuationOf(profile: CompanyProfile, { now, maxAgeDays }: CardContext) {
    // Left out are profiles read after `now`, those older than the limit and those read two days
    // or more apart from this one. With a limit of 7 days, a company read 1 day ago is compared
    // with one read 2 days ago, but not with one read 4 days ago.
    const rows = [...service.profiles.values()].filter(
      ({ fetchedAt }) =>
        fetchedAt <= now &&
        Math.abs(fetchedAt - profile.fetchedAt) < sameReading &&
        now - fetchedAt <= maxAgeDays * calendarDay,
    );
    const reading = { source: 'finviz', fetchedAt: profile.fetchedAt, rows } as const;
    return finvizValuation(profile.symbol, metric.value, reading, profile.peers, { now, maxAgeDays });
  }

  function statusOf(profile: CompanyProfile | undefined, { now, maxAgeDays }: CardContext): string {
    const { message, permitted, loaded, total } = service.status();
    // `joined` drops the parts that are false or empty. A message of the service takes the place
    // of the hint to activate the card, which needs both a missing profile and a missing
    // permission.
    return joined(
      profile && `Finviz · relevé du ${readingTime(profile.fetchedAt)} NY`,
      profile && now - profile.fetchedAt > maxAgeDays * calendarDay && 'à actualiser',
      `${loaded}/${total} titres du Nasdaq-100 reçus`,
      message || (!profile && !permitted && 'Active la fiche Finviz pour récupérer les ratios.'),
    );
  }

  function drawProfile(profile: CompanyProfile, context: CardContext): void {
    const { symbol, company, sector, industry, history } = profile;
    paintText(part('heading'), joined(symbol, company !== symbol && company, sector, industry));
    render(valuationView(profile, valuationOf(profile, context)), $('finviz-valuation-comparison')!);
    render(profileCards(profile), part('ratios'));
    render(analystsView(profile), part('analysts'));
    part('ratings').hidden = !profile.ratings.length;
    render(ratingsView(profile), part('rating-table'));
    // Any choice other than `annual` shows the quarters.
    render(historyCards(frequency.value === 'annual' ? history.annual : history.quarterly), part('history'));
  }

  function update(symbol: string | undefined, context: CardContext): void {
    // Stored before the replay check, so a select changed during a replay runs into the same check
    // and draws nothing.
    last = { symbol, context };
    part('profile').hidden = context.replay;
    if (context.replay) return;
    const profile = symbol ? service.profiles.get(symbol) : undefined;
    const { busy } = service.status();
    // Refreshing one company needs a symbol, while refreshing all needs only an idle service.
    part<HTMLButtonElement>('refresh').disabled = busy || !symbol;
    part<HTMLButtonElement>('all').disabled = busy;
    part('link').hidden = !symbol;
    if (symbol) part<HTMLAnchorElement>('link').href = finvizQuoteUrl(symbol);
    paintText(part('status'), statusOf(profile, context));
    part('content').hidden = !profile;
    if (profile) drawProfile(profile, context);
  }

  part('refresh').addEventListener(
    'click',
    () => last?.symbol && service.refresh([last.symbol], { peers: true }),
  );
  part('all').addEventListener('click', () => service.refresh(allSymbols(), { force: false }));
  // The redraw reuses the stored context, so ages are still measured from the `now` of the last
  // update.
  for (const choice of [metric, frequency])
    choice.addEventListener('change', () => last && update(last.symbol, last.context));
  return update;
}
