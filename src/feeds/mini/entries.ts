import { slotStart } from '../../market-time/candles/external-chart-history';
import { calendarDay, inNewYork, minute, newYorkDate } from '../../market-time/time/clock';
import { ibkrEquityExtendedBounds } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import { barLimit, duringStockCashSession, endedCount, unitOf } from './bars';
import { hasBars, withArchiveBars } from './join';
import { miniSources } from './labels';
import { isFreshElite } from './provider-times';
import { inReplay, type MiniFeedState, type MiniSeries, regularStock, targetOf } from './state';
import { dailyMinutes, isFuture } from './symbols';
import type { MiniChartEntry } from './types';

const cashClose = 960;
const replayViews = new WeakMap<MiniChartEntry, { length: number; view: MiniChartEntry }>();
const staleViews = new WeakMap<MiniChartEntry, MiniChartEntry>();

/** When a bar of an entry ends. */
function miniBarEnd({ symbol, minutes }: Pick<MiniChartEntry, 'symbol' | 'minutes'>, { time }: Bar): number {
  const end = time + minutes * minute;
  if (isFuture(symbol)) return end;
  if (minutes === dailyMinutes) return inNewYork(slotStart(time, calendarDay), cashClose);
  const close = inNewYork(newYorkDate(time), cashClose);
  // The close cuts the last candle of the session short, but is nothing to those that start after it.
  return time < close ? Math.min(close, end) : end;
}

/** An entry as far as its candles had closed at the clock of a replay; live it stays as it is. */
export function closedReplayEntry(
  { replayAt }: Pick<MiniFeedState, 'replayAt'>,
  entry: MiniChartEntry | undefined,
): MiniChartEntry | undefined {
  if (replayAt === undefined || !hasBars(entry)) return entry;
  const length = endedCount(entry.bars, replayAt, bar => miniBarEnd(entry, bar));
  const known = replayViews.get(entry);
  if (known?.length === length) return known.view;
  const view = { ...entry, bars: entry.bars.slice(Math.max(0, length - barLimit(entry.minutes)), length) };
  replayViews.set(entry, { length, view });
  return view;
}

function staleView(entry: MiniChartEntry): MiniChartEntry {
  if (!staleViews.has(entry))
    staleViews.set(entry, { ...entry, stale: true, source: miniSources.ibkrLastKnown });
  return staleViews.get(entry)!;
}

/** The rows of the relay's group, where they can be shown as they are. */
export function usableNativeIb(state: MiniFeedState, series: MiniSeries): MiniChartEntry | undefined {
  // An older relay counts as connected, but doesn't move these rows any more.
  const isFed = inReplay(state) || (state.relay.connected && !state.loop?.compatibility);
  const entry = isFed ? closedReplayEntry(state, series.ib) : undefined;
  return hasBars(entry) ? entry : undefined;
}

/** Whether the relay's group has fewer candles than the card wants. */
export const needsStockArchive = (state: MiniFeedState, series: MiniSeries): boolean =>
  (usableNativeIb(state, series)?.bars.length ?? 0) < targetOf(state, series);

/** The older candles that the relay gave of a stock. */
export const archiveEntry = (state: MiniFeedState, series: MiniSeries): MiniChartEntry | undefined =>
  closedReplayEntry(state, series.archive?.entry);

/** The best that IBKR has of a symbol. */
export function brokerEntry(state: MiniFeedState, series: MiniSeries): MiniChartEntry | undefined {
  const archive = archiveEntry(state, series);
  const local = inReplay(state) ? undefined : series.compatible;
  const native = usableNativeIb(state, series);
  if (native)
    return native.bars.length < targetOf(state, series)
      ? withArchiveBars(native, archive ?? local, { memo: series.joins.joined, namesBoth: false })
      : native;
  const history = [archive, local].find(hasBars);
  if (inReplay(state) || (state.relay.connected && (history || !state.loop?.compatibility))) return history;
  const last = hasBars(series.ib) ? series.ib : history;
  return last ? staleView(last) : local;
}

/** Whether an entry has current candles of a unit. */
export const hasRequestedIbBars = (entry: MiniChartEntry | undefined, width: number): boolean =>
  hasBars(entry) && !entry.stale && entry.minutes === width;

/** Whether IBKR alone fills a card. */
export function usableIB(state: MiniFeedState, series: MiniSeries): boolean {
  const entry = brokerEntry(state, series);
  return hasRequestedIbBars(entry, series.minutes) && entry!.bars.length >= targetOf(state, series);
}

const isInSession = (state: MiniFeedState, series: MiniSeries, now: number) =>
  regularStock(state, series)
    ? duringStockCashSession(now)
    : ibkrEquityExtendedBounds(unitOf(series.minutes), now) !== undefined;

/** Whether a stock trades now while IBKR has no candles of its unit, and Finviz Elite could stand in. */
export function needsEliteBackup(state: MiniFeedState, series: MiniSeries, now: number): boolean {
  if (!state.access || inReplay(state) || isFuture(series.symbol)) return false;
  return !hasRequestedIbBars(brokerEntry(state, series), series.minutes) && isInSession(state, series, now);
}

/** Whether the forming candle of Finviz Elite can still be called live. */
export const freshEliteChart = (state: MiniFeedState, series: MiniSeries, now: number): boolean =>
  series.liveElite !== undefined && isFreshElite(series.liveElite, now) && isInSession(state, series, now);

/** The live entry of Finviz Elite, where it takes the place of every other source. */
export function eliteBackup(
  state: MiniFeedState,
  series: MiniSeries,
  now: number,
): MiniChartEntry | undefined {
  const entry = series.liveElite;
  const isFull = entry?.minutes === series.minutes && entry.bars.length >= targetOf(state, series);
  return isFull && freshEliteChart(state, series, now) && needsEliteBackup(state, series, now)
    ? entry
    : undefined;
}
