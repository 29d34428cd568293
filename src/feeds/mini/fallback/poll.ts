/*
 * Decides at each call which symbols need candles or prices from the providers, and starts those
 * reads without awaiting them. pollFinviz first drops live entries that are no longer fresh, then
 * gathers the series IBKR leaves short, passes them to startCandles and picks from them those that
 * need a price. What is running or must wait is kept in the loop, the series and the state, so a
 * later call doesn't start the same read twice.
 */
import { duringStockCashSession } from '../bars';
import {
  brokerEntry,
  eliteBackup,
  freshEliteChart,
  hasRequestedIbBars,
  needsEliteBackup,
  usableIB,
} from '../entries';
import { hasBars } from '../join';
import { inReplay, type MiniFeedState, type MiniRun, type MiniSeries, regularStock } from '../state';
import { isFuture, supportsAlternateFeed } from '../symbols';
import { refreshCandles } from './candles';
import { refreshQuotes } from './quotes';

/** Between two looks at what the providers must give, in ms. */
export const miniChartFinvizInterval = 1000;

const mostReads = 3;

function startCandles(run: MiniRun, requested: MiniSeries[], now: number): void {
  const { state, loop } = run;
  const readsFutures = state.permitted && now >= state.candleQuotaUntil;
  const shows = (series: MiniSeries) => Number(hasBars(brokerEntry(state, series)));
  // A series that was never read counts as due at 0 and goes first; on a tie, those without IBKR
  // candles win. With two reads still open, only one more starts.
  const next = requested
    .filter(({ symbol, due = 0 }) => due <= now && !loop.readingCandles.has(symbol))
    .filter(({ symbol }) => readsFutures || !isFuture(symbol))
    .sort((a, b) => (a.due ?? 0) - (b.due ?? 0) || shows(a) - shows(b))
    .slice(0, Math.max(0, mostReads - loop.readingCandles.size));
  for (const series of next) void refreshCandles(run, series);
}

function needsQuote(state: MiniFeedState, series: MiniSeries, now: number): boolean {
  if (eliteBackup(state, series, now)) return false;
  // Outside the cash session shownQuote would hide a price received now anyway.
  if (regularStock(state, series) && !duringStockCashSession(now)) return false;
  return isFuture(series.symbol) || !hasRequestedIbBars(brokerEntry(state, series), series.minutes);
}

/** Starts the reads of what IBKR doesn't cover, without waiting for them: candles first, then prices. */
export function pollFinviz(run: MiniRun): void {
  const { state, loop } = run;
  const now = Date.now();
  const configured = [...state.series.values()].filter(({ symbol }) => supportsAlternateFeed(symbol));
  for (const series of configured)
    if (series.liveElite && !freshEliteChart(state, series, now)) {
      series.liveElite = undefined;
      run.notify();
    }

  // IBKR gets its time to answer only where an answer can be expected; otherwise the providers are
  // asked at once.
  const isReady = !state.relay.code || state.ibProblem !== '' || loop.legacy || now >= state.fallbackFrom;
  // Even an error or delayed data ends the wait for that one symbol, so Elite can step in before
  // fallbackFrom.
  const hasAnswered = ({ ib }: MiniSeries) =>
    state.relay.connected && (ib?.error || ib?.delayed || hasBars(ib));
  const elite = configured.filter(
    series => needsEliteBackup(state, series, now) && (isReady || hasAnswered(series)),
  );
  const missing = isReady ? configured.filter(series => !usableIB(state, series)) : [];
  const requested = [...new Set([...elite, ...missing])];
  startCandles(run, requested, now);

  // Prices wait until the requested series have had their first candle read. Futures without
  // permission are excepted, since startCandles never reads them.
  const isSeeded = requested.every(
    ({ symbol, due }) => due !== undefined || (isFuture(symbol) && !state.permitted),
  );
  const mayAsk = !inReplay(state) && !loop.readingQuotes && (state.permitted || state.access);
  if (!mayAsk || !(isSeeded || elite.length) || now < Math.max(state.quoteQuotaUntil, loop.nextQuoteAt))
    return;
  const symbols = requested.filter(series => needsQuote(state, series, now)).map(({ symbol }) => symbol);
  if (!symbols.length) return;
  loop.nextQuoteAt = now + (elite.length ? 5000 : 1000);
  void refreshQuotes(run, symbols);
}
