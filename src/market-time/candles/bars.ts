import { historyLimit } from '../time/frames';
import type { Bar, BarSeries, Frame, PriceMode } from '../types';

/** A row of the history service. */
export interface HistoryRow {
  /** Start as an ISO 8601 date-time. */
  t: string;
  o: number;
  h: number;
  l: number;
  c: number;
  v: number;
}

/** A trade as the candles read it. */
export interface BarTrade {
  price: number;
  volume: number;
  time: number;
}

/** Trades that make a 100-tick bar. */
export const tradesPerTickBar = 100;

/** Whether a bar's prices are finite, above 0 and in order: low, open and close, high. */
export function soundPrices(bar: Pick<Bar, 'o' | 'h' | 'l' | 'c'>): boolean {
  const { o, h, l, c } = bar;
  const known = Number.isFinite(o) && Number.isFinite(h) && Number.isFinite(l) && Number.isFinite(c);
  return known && l > 0 && l <= Math.min(o, c) && h >= Math.max(o, c);
}

/** Whether a bar's extremes are known and its close lies between them. */
export function soundRange({ h, l, c }: Pick<Bar, 'h' | 'l' | 'c'>): boolean {
  return Number.isFinite(h) && Number.isFinite(l) && l <= c && c <= h;
}

/** Whether no mark says that a bar, closed or forming, lacks trading. */
export function hasAllTrades(bar: Bar): boolean {
  return !(bar.partial || bar.incomplete || bar.synthetic || bar.empty);
}

/** Whether no mark says that a bar lacks trading or has not ended: where complete bars are required, only those. */
export function isWholeBar(bar: Bar): boolean {
  return hasAllTrades(bar) && !bar.forming && bar.closed !== false;
}

/** Whether a bar is the first of a new contract: the jump from the one before it is no move of the market. */
export function isFirstOfContract(bar: Bar): boolean {
  return Boolean(bar.rollover || bar.isRollover || bar.contractChanged);
}

/**
 * Folds the next bar's range and close into a target. An extreme moves only when it is passed, and takes its time
 * along: an extreme that is merely reached again keeps its first time.
 */
export function foldPrices(
  target: Pick<Bar, 'h' | 'l' | 'c' | 'hTime' | 'lTime'>,
  bar: Pick<Bar, 'h' | 'l' | 'c' | 'hTime' | 'lTime'>,
): void {
  if (bar.h > target.h) {
    target.h = bar.h;
    target.hTime = bar.hTime;
  }
  if (bar.l < target.l) {
    target.l = bar.l;
    target.lTime = bar.lTime;
  }
  target.c = bar.c;
}

const byTime = (first: Bar, second: Bar) => first.time - second.time;

/** Whether the bars are in rising time, one per start. */
export function isRising(bars: readonly Bar[]): boolean {
  for (let index = 1; index < bars.length; index++)
    if (bars[index].time <= bars[index - 1].time) return false;
  return true;
}

/**
 * The index of the first bar that starts at or after a time, in a list of rising times. It reads by position only,
 * so packed lists fit.
 */
export function firstBarFrom(
  bars: { length: number; at(index: number): Pick<Bar, 'time'> | undefined },
  time: number,
): number {
  let low = 0;
  let high = bars.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (bars.at(middle)!.time < time) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The bar that starts exactly at a time, in a list of rising times. */
export function barAtTime(bars: readonly Bar[], time: number): Bar | undefined {
  const bar = bars[firstBarFrom(bars, time)];
  return bar?.time === time ? bar : undefined;
}

/** The lists of a one-minute series that its readers need. */
export type MinuteSeries = Pick<BarSeries, 'closed' | 'current' | 'sessionMinutes'>;

/** The minutes that a series knows: its session minutes, else its closed bars. */
export function minuteHistory(series: Pick<BarSeries, 'closed' | 'sessionMinutes'>): readonly Bar[] {
  return series.sessionMinutes?.length ? series.sessionMinutes : series.closed;
}

/**
 * The bars of a history that start in [start, end), with the forming bar in its place. The history may hold an
 * older state of the forming bar: that one is left out.
 */
export function barsWithin(
  history: readonly Bar[],
  current: Bar | undefined,
  start: number,
  end: number,
): Bar[] {
  const bars = history.slice(firstBarFrom(history, start), firstBarFrom(history, end));
  if (current && current.time >= start && current.time < end) {
    const index = firstBarFrom(bars, current.time);
    bars.splice(index, bars[index]?.time === current.time ? 1 : 0, current);
  }
  return bars;
}

const known = Number.isFinite;

/** Bars from the rows of the history service: invalid rows dropped, one bar per start, in rising time. */
export function normalizeBars(rows: readonly HistoryRow[]): Bar[] {
  const bars: Bar[] = [];
  for (const { t, o, h, l, c, v } of rows) {
    const time = Date.parse(t);
    if (known(time) && known(o) && known(h) && known(l) && known(c) && known(v) && h >= l && v >= 0)
      bars.push({ time, o, h, l, c, v });
  }
  // Of two rows of one start the later one counts.
  return bars.sort(byTime).filter((bar, index) => bar.time !== bars[index + 1]?.time);
}

/** Gives a refreshed bar the known times of extremes that did not change. */
export function preserveExtremeTimes(bar: Bar, previous: Bar | undefined): Bar {
  if (previous?.time !== bar.time) return bar;
  if (bar.h === previous.h && Number.isFinite(previous.hTime)) bar.hTime = previous.hTime;
  if (bar.l === previous.l && Number.isFinite(previous.lTime)) bar.lTime = previous.lTime;
  return bar;
}

/**
 * A new list of both lists' bars in rising time, the newest `limit` of them. An incoming bar replaces the one of
 * the same start and keeps the times of unchanged extremes.
 */
export function mergeBars(previous: readonly Bar[], incoming: readonly Bar[], limit = historyLimit): Bar[] {
  // Most merges bring the newest bars of a long series: only the part that they reach is rebuilt.
  const from = incoming.reduce((first, bar) => Math.min(first, bar.time), Infinity);
  const kept = isRising(previous) ? firstBarFrom(previous, from) : 0;
  const bars = new Map(previous.slice(kept).map(bar => [bar.time, bar]));
  for (const bar of incoming) bars.set(bar.time, preserveExtremeTimes(bar, bars.get(bar.time)));
  const merged = previous.slice(0, kept).concat([...bars.values()].sort(byTime));
  return merged.length > limit ? merged.slice(merged.length - limit) : merged;
}

/**
 * Keeps what live trades knew when a history refresh replaces their bar: an extreme that the refreshed bar missed,
 * and the earlier time of one that both have.
 */
export function mergeLiveExtremes(bar: Bar, previous: Bar | undefined): void {
  if (previous?.time !== bar.time) return;
  const { hTime, lTime } = previous;
  if (Number.isFinite(hTime)) {
    if (previous.h > bar.h) {
      bar.h = previous.h;
      bar.hTime = hTime;
    } else if (previous.h === bar.h && isEarlier(hTime!, bar.hTime)) bar.hTime = hTime;
  }
  if (Number.isFinite(lTime)) {
    if (previous.l < bar.l) {
      bar.l = previous.l;
      bar.lTime = lTime;
    } else if (previous.l === bar.l && isEarlier(lTime!, bar.lTime)) bar.lTime = lTime;
  }
}

const isEarlier = (time: number, known: number | undefined) => !Number.isFinite(known) || time < known!;

/** Moves a bar's extremes to a traded price. Trades may come out of order: the earliest time at an extreme wins. */
export function trackExtremes(bar: Bar, price: number, time: number): void {
  if (price > bar.h) {
    bar.h = price;
    bar.hTime = time;
  } else if (price === bar.h && isEarlier(time, bar.hTime)) bar.hTime = time;
  if (price < bar.l) {
    bar.l = price;
    bar.lTime = time;
  } else if (price === bar.l && isEarlier(time, bar.lTime)) bar.lTime = time;
}

/** A copy of the forming bar, brought to a price; without a price the bar itself. */
export function applyPrice(bar: Bar, price: number | undefined): Bar {
  if (!Number.isFinite(price)) return bar;
  return { ...bar, c: price!, h: Math.max(bar.h, price!), l: Math.min(bar.l, price!) };
}

/** Applies one trade to a bar's extremes, close and volume; a volume that is unknown stays unknown. */
export function applyTradeToBar(bar: Bar, price: number, volume = 0, time: number): void {
  trackExtremes(bar, price, time);
  bar.c = price;
  if (bar.v !== undefined) bar.v += volume;
}

/** Adds a trade to the 100-tick bar; true when the bar now holds its 100 trades and is to be closed. */
export function addTick(series: Pick<BarSeries, 'current'>, { price, volume, time }: BarTrade): boolean {
  series.current ??= {
    time,
    o: price,
    h: price,
    l: price,
    c: price,
    v: 0,
    hTime: time,
    lTime: time,
    count: 0,
    tradeValue: 0,
  };
  const bar = series.current;
  applyTradeToBar(bar, price, volume, time);
  recordPriceMode(bar, price);
  bar.volumeByPrice ??= new Map();
  bar.volumeByPrice.set(price, (bar.volumeByPrice.get(price) ?? 0) + volume);
  bar.tradeValue = (bar.tradeValue ?? 0) + price * volume;
  bar.count = (bar.count ?? 0) + 1;
  bar.endTime = time;
  return bar.count === tradesPerTickBar;
}

/** Counts a traded price; `priceMode` stays the most frequent one, ties going to the lower price. */
export function recordPriceMode(bar: Pick<Bar, 'priceCounts' | 'priceMode'>, price: number): void {
  bar.priceCounts ??= new Map();
  const count = (bar.priceCounts.get(price) ?? 0) + 1;
  bar.priceCounts.set(price, count);
  const mode = bar.priceMode;
  if (!mode) bar.priceMode = { price, count };
  else if (count > mode.count || (count === mode.count && price < mode.price)) {
    mode.price = price;
    mode.count = count;
  }
}

/** The most traded price of a bar: as recorded, else estimated from the closes of its minutes. */
export function displayPriceMode(
  bar: Bar | undefined,
  frame: Pick<Frame, 'key' | 'minutes' | 'rolling'>,
  minute: MinuteSeries | undefined,
): PriceMode | undefined {
  if (!bar || bar.priceMode || !frame.minutes || frame.rolling) return bar?.priceMode;
  const end = bar.time + frame.minutes * 60_000;
  const scratch: Pick<Bar, 'priceCounts' | 'priceMode'> = {};
  if (minute)
    for (const { c } of barsWithin(minuteHistory(minute), minute.current, bar.time, end))
      if (Number.isFinite(c)) recordPriceMode(scratch, c);
  // The newest minute can be shown before the minute history has it.
  if (!scratch.priceMode && frame.key === '1m' && Number.isFinite(bar.c)) recordPriceMode(scratch, bar.c);
  return scratch.priceMode && { ...scratch.priceMode, estimated: true };
}

/** The starts of the earliest minutes that hold a bar's high and low. */
export function minuteExtremeTimes(
  bar: Pick<Bar, 'time' | 'h' | 'l'> | undefined,
  minutes: readonly Bar[] | undefined,
  end: number,
): Pick<Bar, 'hMinute' | 'lMinute'> {
  const found: Pick<Bar, 'hMinute' | 'lMinute'> = {};
  if (!bar || !minutes) return found;
  for (let index = minutes.length - 1; index >= 0 && minutes[index].time >= bar.time; index--) {
    const minute = minutes[index];
    if (minute.time >= end) continue;
    if (minute.h === bar.h) found.hMinute = minute.time;
    if (minute.l === bar.l) found.lMinute = minute.time;
  }
  return found;
}
