import { dailyMinutes } from '../../feeds/mini/symbols';
import type { MiniChartReading } from '../../feeds/mini/types';
import { equityConId } from '../../feeds/relays/ibkr-equities';
import { firstBarFrom, mergeBars } from '../../market-time/candles/bars';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { appendReplayBar } from '../../market-time/candles/replay-bars';
import { calendarDay, globexBounds, minute } from '../../market-time/time/clock';
import { ibkrEquityBounds } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import type { MiniReplayReader } from '../../replay/broker/previews';
import type { BarList, ReplayData } from '../../replay/data/types';

/** The bars of a replayed instrument, or those read ahead for another one, which has only a `name`. */
type Dataset = Pick<ReplayData, 'bars'> & Partial<ReplayData> & { name?: string };

/** The candles of a card at a replay's clock. */
export interface ReplayView extends MiniChartReading {
  bars: Bar[];
  /** The end of the last execution bar in them. */
  sampledThrough?: number;
}

/** The execution bars before `cursor` as candles of one unit, and the view last made of them. */
interface Folding {
  seed?: Bar;
  cursor: number;
  folded: Bar[];
  made?: { view: ReplayView; history: readonly Bar[]; historic: number; count: number };
}

/** A dataset comes newly cut at every read: it is known again by its contexts, a preview by its first bar. */
const foldings = new WeakMap<object, Map<string, Folding>>();
const merges = new WeakMap<ReplayView, { older: ReplayView; entry: ReplayView }>();
const noBars: readonly Bar[] = [];

function unitKey(minutes: number): string {
  if (minutes === dailyMinutes) return '1d';
  if (minutes === 60) return '1h';
  return minutes >= 1 ? `${minutes}m` : `${Math.round(minutes * 60)}s`;
}

function endedCount(bars: BarList, endOf: (bar: Bar) => number, clock: number): number {
  return firstBarFrom({ length: bars.length, at: index => ({ time: endOf(bars.at(index)!) }) }, clock + 1);
}

/** The start of the candle that holds a time; none outside a stock's regular session. */
function bucketOf(data: Dataset, symbol: string, minutes: number, time: number): number | undefined {
  const key = unitKey(minutes);
  const context = data.contexts?.get(key);
  if (data.executionPeriod === calendarDay) return time;
  if (context) return context.bucketTime(time);
  if (equityConId(symbol)) return ibkrEquityBounds({ key, minutes }, time, data.regularHours)?.start;
  return key === '1d' ? globexBounds(time).start : slotStart(time, minutes * minute);
}

function fold(folding: Folding, data: Dataset, symbol: string, minutes: number, used: number): void {
  const step = Math.min(minutes, 1) * minute;
  let slot: number | undefined;
  let bucket: number | undefined;
  for (; folding.cursor < used; folding.cursor++) {
    const bar = data.bars.at(folding.cursor)!;
    if (slot !== slotStart(bar.time, step)) bucket = bucketOf(data, symbol, minutes, bar.time);
    slot = slotStart(bar.time, step);
    if (!Number.isFinite(bucket)) continue;
    appendReplayBar(folding.folded, bar, () => bucket!);
  }
}

function sourceOf({ contract, executionPeriod }: Dataset): string {
  if (contract) return 'IBKR · Replay';
  return executionPeriod === calendarDay
    ? 'IBKR · Replay · Historique journalier'
    : 'IBKR · Replay · Historique de 1 min';
}

/** The last candles of a dataset, made of what had ended at the clock. The same record while nothing changed. */
export function replayMiniChartEntry(
  data: Dataset | undefined,
  symbol: string,
  unit: number,
  count: number,
  clock: number,
): ReplayView | undefined {
  const identity = data?.contexts ?? data?.bars.at(0);
  if (!data || !identity) return undefined;
  const { executionPeriod = minute, start = -Infinity } = data;
  const minutes = Math.max(unit, executionPeriod / minute);
  const key = unitKey(minutes);
  const context = data.contexts?.get(key);
  const history = context?.history ?? noBars;
  const seed = clock >= start ? context?.current : undefined;
  const executionEnd = ({ time, endTime = 0 }: Bar) =>
    executionPeriod === calendarDay && endTime > time ? endTime : Math.max(endTime, time + executionPeriod);
  const used = endedCount(data.bars, executionEnd, clock);
  const historic = endedCount(history, bar => bar.endTime ?? context!.endTime(bar.time), clock);

  const units = foldings.get(identity) ?? new Map<string, Folding>();
  let folding = units.get(key);
  if (!folding || folding.seed !== seed || folding.cursor > used) {
    folding = { seed, cursor: 0, folded: seed ? [{ ...seed }] : [] };
    foldings.set(identity, units.set(key, folding));
  }
  const { made, cursor } = folding;
  if (cursor === used && made?.history === history && made.historic === historic && made.count === count)
    return made.view;

  fold(folding, data, symbol, minutes, used);
  const current = folding.folded.slice(-count).map(bar => ({ ...bar }));
  const view: ReplayView = {
    symbol,
    minutes,
    contract: data.contract?.name ?? data.name ?? symbol,
    tickSize: data.contract?.tickSize,
    bars: [...history.slice(Math.max(0, historic - count + current.length), historic), ...current],
    source: sourceOf(data),
    sampledThrough: used ? executionEnd(data.bars.at(used - 1)!) : undefined,
  };
  folding.made = { view, history, historic, count };
  return view;
}

/** The replay's own days, with those of the preview before them. */
function mergeReplayDaily(older: ReplayView, actual: ReplayView, count: number): ReplayView {
  const known = merges.get(actual);
  if (known?.older === older) return known.entry;
  const entry = { ...actual, bars: mergeBars(older.bars, actual.bars, count) };
  merges.set(actual, { older, entry });
  return entry;
}

/** What a card shows in an IBKR replay: the instrument's own bars as far as they reach, else those read ahead. */
export function readReplayCard(
  context: MiniReplayReader,
  symbol: string,
  { minutes, count }: { minutes: number; count: number },
  clock: number,
): MiniChartReading {
  const { data, preview, loading, error } = context.read(symbol, minutes, count, clock);
  const viewOf = (dataset?: Dataset) => {
    const view = replayMiniChartEntry(dataset, symbol, minutes, count, clock);
    return view?.bars.length ? view : undefined;
  };
  function best(): ReplayView | undefined {
    const actual = viewOf(data);
    const isCovered = (data?.buffer?.end ?? data?.plannedEnd ?? Infinity) >= clock;
    const lacksDays = minutes === dailyMinutes && (actual?.bars.length ?? 0) < count;
    const approximate = actual && isCovered && !lacksDays ? undefined : viewOf(preview);
    if (!actual || !approximate) return actual ?? approximate;
    if (lacksDays) return mergeReplayDaily(approximate, actual, count);
    return approximate.sampledThrough! > (actual.sampledThrough ?? -Infinity) ? approximate : actual;
  }
  return { ...best(), error, historyStatus: loading ? 'Chargement de l’historique Replay IBKR…' : undefined };
}
