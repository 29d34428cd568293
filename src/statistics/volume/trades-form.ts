/*
 * Runs the form for individual trades: it turns the fields into a window of time and a question,
 * has the trades counted, then writes the status line and the table. Live trades are counted here,
 * straight from the market's store, while those of a file go through an analysis that reports its
 * progress. Both ways give the same kind of rows, so what follows doesn't depend on the source. A
 * submit starts a run, and the caller gets the means to cancel it.
 */
import type { LiveMarketState } from '../../feeds/types';
import { sessions } from '../../market-time/time/named-sessions';
import type { Span } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { runAnalysis } from '../analysis/analysis';
import { horizons, statisticsDurations } from '../selection/choices';
import { createDashboardRun, type Run } from '../selection/run';
import type { TradeFile } from './file-trades';
import { type TradeQuestion, type TradeVolumes, tradeCounter } from './trade-volumes';
import { volumeStatHorizon, volumeStatWindow } from './trade-windows';
import { createTradeTable, describeTrades } from './trades-view';

function liveVolumes(market: LiveMarketState | undefined, question: TradeQuestion): TradeVolumes {
  // A market without a store of trades ends the run with this message. A store without trades in
  // the window gives an empty table instead.
  if (!market?.volumeTrades)
    throw new Error(
      'Aucune transaction individuelle captée en direct pour ce contrat. Tu peux importer un fichier de ticks.',
    );
  const counter = tradeCounter(question);
  // `add` can be handed over on its own because the counters keep their state in closures and
  // don't use `this`.
  market.volumeTrades.read(question.window.start, question.window.end, counter.add);
  return counter.result();
}

/** Connects the view "Transactions par prix et par unité". `getMarket` gives the live market, also during a replay. */
export function setupTradeVolumes(dialog: HTMLElement, getMarket: () => LiveMarketState | undefined) {
  const choice = (key: string) => $<HTMLSelectElement>(`volume-stat-${key}`)!;
  const field = (key: string) => $<HTMLInputElement>(`volume-stat-${key}`)!;
  // The names on the left must stay in the order of the keys.
  const [source, duration, session] = ['source', 'duration', 'session'].map(choice);
  const table = createTradeTable();
  const runs = createDashboardRun(dialog, $('volume-stat-status')!, 'Impossible de lire ce fichier.');
  duration.append(...statisticsDurations.map(({ key, label }) => new Option(label, key)));
  // This must follow the filling of the list, since a select only takes a value that one of its
  // options has.
  duration.value = '1min';
  session.append(
    ...sessions.map(({ label, from, to }, index) => new Option(`${label} · ${from}–${to}`, `${index}`)),
  );

  function chosenWindow(minutes: number | undefined, now: number | undefined): Span | undefined {
    const date = field('date').value;
    const horizon = horizons.get(duration.value);
    // A horizon covers whole sessions, so the start time and the named session play no part.
    if (horizon) return volumeStatHorizon(date, horizon, now);
    // The option's value is an index into `sessions`. The empty choice, the whole day, must be
    // sorted out first, because Number('') is 0 and would pick the first session.
    const named = session.value ? sessions[Number(session.value)] : undefined;
    return volumeStatWindow({ date, session: named, minutes, time: field('time').value, now });
  }

  async function analyse({ signal, say, wait }: Run): Promise<void> {
    const live = source.value === 'live';
    const file = field('file').files?.[0];
    const grouping = choice('grouping').value as TradeQuestion['grouping'];
    const minutes = statisticsDurations.find(({ key }) => key === duration.value)?.minutes;
    const unit = duration.selectedOptions[0].text;
    // The totals cut the whole session into units; a ranking looks at one of them.
    const window = chosenWindow(
      grouping === 'timeframe' ? undefined : minutes,
      live ? Date.now() : undefined,
    );
    // The old rows go before the checks, so a refused form doesn't leave them under the new
    // headings.
    table.begin(grouping);
    // A live window ends now at the latest, so a date still to come gives an end before its start
    // and is refused here.
    if (!window || window.end <= window.start || !(live || file))
      throw new Error('Vérifie la date, l’heure et le fichier de transactions.');

    const question = { window, grouping, minutes };
    // Taken once, so that the trades and the contract name in the status line come from the same
    // market.
    const market = getMarket();
    const report = (percent: number) => say(`Lecture du fichier · ${percent} %`);
    const readFile = () => {
      const trades = { file: file!, zone: choice('zone').value as TradeFile['zone'] };
      report(0);
      return wait(runAnalysis<TradeVolumes>({ type: 'trades', trades, question }, report, signal));
    };
    const { rows, transactions } = live ? liveVolumes(market, question) : await readFile();
    const text = describeTrades(
      live ? (market?.contract?.name ?? '') : file!.name,
      question,
      unit,
      transactions,
    );
    say(live ? `${text} · Dernières transactions reçues par le panneau (300 000 max.)` : text);
    table.show(rows);
  }

  function followChoices(): void {
    session.disabled = field('time').disabled = horizons.has(duration.value);
    $('volume-stat-file-fields')!.hidden = source.value !== 'file';
  }
  const form = $('volume-stat-form')!;
  form.addEventListener('change', followChoices);
  form.addEventListener('submit', () => void runs.start(analyse));
  return { cancel: runs.cancel };
}
