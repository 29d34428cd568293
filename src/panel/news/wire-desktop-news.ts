/*
 * Ties the news section of the window to its sources, its terminal and the insiders. The
 * terminal's opener comes first because the sources use it for their settings; the sources come
 * next, and the subscriptions and insiders are then built on them. Buttons look up their feature
 * on the panel at the click, so a feature may be wired later or be absent. A tick every second
 * starts a round of the sources as soon as somebody needs them.
 */
import { alphaVantageJson } from '../../calendar-macro/alpha-vantage-client';
import { type DesktopNews, sectionMinutes, setupIbkrNews } from '../../news/hub/desktop-news';
import type { NewsHub } from '../../news/hub/hub';
import { extraStatus } from '../../news/hub/source-statuses';
import {
  type CorporateIntelligence,
  setupCorporateIntelligence,
} from '../../news/sources/insiders/corporate-intelligence';
import { originPatterns } from '../../shell/endpoints';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { isAllowed } from '../../shell/net/permission';
import type { Panel } from '../panel';
import type { News } from './news';
import { readSourceStates } from './source-states';
import { wireNewsTerminal } from './wire-news-terminal';

/** Connects what the phone lacks: the relay, the wires, the public feeds, the insiders and the terminal. */
export function wireDesktopNews(
  panel: Panel,
  news: News,
  hub: NewsHub,
  changed: () => void,
): { section: HTMLDetailsElement; sources: DesktopNews; corporate: CorporateIntelligence } {
  const section = $<HTMLDetailsElement>('chart-ibkr-news')!;
  const subscriptions = panel.newsSubscriptions;
  // `sources` is declared below, so this callback must not run before `setupIbkrNews` has
  // returned. It doesn't: the terminal calls it only when it becomes active, after its module has
  // loaded.
  const openTerminal = wireNewsTerminal(panel, news, section, () => void guard('news', sources.refresh));
  const isNeeded = () => news.isWanted() || Boolean(subscriptions?.needed());
  const sources = setupIbkrNews(section, hub, {
    session: panel.session,
    needed: isNeeded,
    extraStatus: () => extraStatus(readSourceStates(panel), panel.finviz?.read('news').snapshot?.fetchedAt),
    // Undefined stands for live; otherwise the section gets the clock of the replay and what was
    // known then.
    readReplay() {
      const now = panel.replayMarket?.replayTime;
      return now === undefined ? undefined : { now, ...news.readReplay(now, sectionMinutes, true) };
    },
    onScopeChange: panel.scheduleRender,
    onSnapshot: snapshot => subscriptions?.updateSnapshot(snapshot),
    onTransport: transport => subscriptions?.updateTransport(transport),
    openPanel: async () => void (await openTerminal('settings')),
  });
  // Must follow the creation of `sources`: attaching starts the automatic connections, which reach
  // the relay through this reader.
  subscriptions?.attach({
    benzingaChanged: news.sourcesChanged,
    reader: { ...sources, showBenzingaDirect: () => sources.showSource('Benzinga API') },
  });
  // The `!` checks nothing at run time: a selector without its button stops the wiring with an
  // error.
  const onClick = (selector: string, run: () => unknown) =>
    section.querySelector(selector)!.addEventListener('click', run);
  onClick('[data-ibkr-news-connect]', () => panel.ibkr?.open());
  onClick('[data-ibkr-news-all]', () => panel.newsTerminal?.selectSource('ibkr'));
  onClick('#news-open-ibkr-paid', () => subscriptions?.paid.open());
  onClick('#news-open-eodhd', () => panel.eodhdNews?.open());

  // The first round needn't wait for the slow pace of a closed section.
  let wasNeeded = false;
  // Only the change from unneeded to needed asks the sources. Needs of no, yes, yes, no, yes on
  // successive ticks give two rounds, at the second and the fifth.
  panel.ticks.add(1000, 71, 'news sources', () => {
    if (!wasNeeded && isNeeded()) void guard('news', sources.refresh);
    wasNeeded = isNeeded();
  });
  panel.onPageHide('news sources', sources.dispose);
  return { section, sources, corporate: wireInsiders(panel, section, { news, hub, sources, changed }) };
}

function wireInsiders(
  panel: Panel,
  section: HTMLDetailsElement,
  { news, hub, sources, changed }: { news: News; hub: NewsHub; sources: DesktopNews; changed(): void },
): CorporateIntelligence {
  const corporate = setupCorporateIntelligence(section, {
    storage: panel.local,
    service: {
      credential: async () => panel.earnings?.alphaVantageCredential(),
      isAllowed: () => isAllowed({ origins: originPatterns('alphaVantage') }, 'refused'),
      ask: (symbol, from, credential, signal) =>
        alphaVantageJson(
          { function: 'INSIDER_TRANSACTIONS', symbol, from },
          { credential, signal, timeout: 15_000, spacingMs: 2000 },
        ),
      received: detail => panel.providerHealth?.set('alpha', 'stable', detail),
    },
    weights: hub.weights,
    // `headlines` stands after the spread so that the hub's ranked list replaces one of the same
    // name from the relay.
    news: () => ({ ...sources.relay(), headlines: hub.rankedForBias(Date.now()) }),
    needed: () => section.open || news.isWanted(),
    changed,
    openKeyDialog: () => panel.providerConnections?.get('alphaVantage')?.open?.(),
  });
  panel.earnings?.earningsChanges.addEventListener('credentials', corporate.keyChanged);
  panel.ticks.add(2000, 70, 'insiders', corporate.tick);
  panel.onPageHide('insiders', corporate.dispose);
  return corporate;
}
