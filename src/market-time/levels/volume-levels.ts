import type { MinuteSeries } from '../candles/bars';
import { barsWithin, firstBarFrom, minuteHistory, recordPriceMode } from '../candles/bars';
import { candleBounds, globexBounds } from '../time/clock';
import { isMultiDay } from '../time/frames';
import type { Bar, BarSeries, Frame, PriceMode, Span } from '../types';
import { tickPrice } from './price-grid';

const minuteLength = 60_000;
/** Estimated volumes closer than this are equal. */
const volumeTolerance = 1e-9;

/** One point of a line of volume-weighted average prices. */
export interface VwapPoint {
  /** Start of the sample bar. */
  time: number;
  /** Time from which the value is known. */
  availableAt: number;
  price: number;
}

/** The price with the most volume. */
export interface PocReading {
  price: number;
  volume: number;
  /** Starts of the earliest and the latest bar that an estimate was made from. */
  firstTime?: number;
  lastTime?: number;
  /** Spread over the ranges of bars, not counted from trades. */
  estimated?: true;
  sampleUnit?: '1 min' | '1 j';
}

interface VwapTotals {
  value: number;
  volume: number;
}

function addToVwap(totals: VwapTotals, { h, l, c, v }: Bar): void {
  const value = ((h + l + c) / 3) * v!;
  if (!(v! > 0) || !Number.isFinite(value)) return;
  totals.value += value;
  totals.volume += v!;
}

/** The volume-weighted average price of some bars. */
export function vwapOf(bars: readonly Bar[]): number | undefined {
  const totals: VwapTotals = { value: 0, volume: 0 };
  for (const bar of bars) addToVwap(totals, bar);
  return totals.volume ? totals.value / totals.volume : undefined;
}

interface ClosedVwap {
  start: number;
  cutoff: number;
  length: number;
  revision?: number;
  totals: VwapTotals;
  points: VwapPoint[];
}

const closedVwapOf = new WeakMap<readonly Bar[], ClosedVwap>();

/** The average price line of the session's closed minutes: worked out once a minute for a given history. */
function closedVwap(
  series: MinuteSeries & { revision?: number },
  { start, end }: Span,
  cutoff: number,
): ClosedVwap {
  const history = minuteHistory(series);
  const { revision } = series;
  const known = closedVwapOf.get(history);
  if (
    known?.start === start &&
    known.cutoff === cutoff &&
    known.length === history.length &&
    known.revision === revision
  )
    return known;

  const totals: VwapTotals = { value: 0, volume: 0 };
  const points: VwapPoint[] = [];
  const to = firstBarFrom(history, Math.min(cutoff, end));
  for (let index = firstBarFrom(history, start); index < to; index++) {
    const bar = history[index];
    addToVwap(totals, bar);
    if (totals.volume)
      points.push({
        time: bar.time,
        availableAt: bar.time + minuteLength,
        price: totals.value / totals.volume,
      });
  }
  const line = { start, cutoff, length: history.length, revision, totals, points };
  closedVwapOf.set(history, line);
  return line;
}

/** The volume-weighted average price of the futures session of `now`, minute by minute. */
export function sessionVwap(
  series: (MinuteSeries & { revision?: number }) | undefined,
  now: number,
): readonly VwapPoint[] {
  if (!series) return [];
  const session = globexBounds(now);
  const { current } = series;
  const cutoff = Math.min(current?.time ?? Infinity, Math.floor(now / minuteLength) * minuteLength);
  const { points, totals: closed } = closedVwap(series, session, cutoff);
  if (!current || current.time > now || current.time < session.start || current.time >= session.end)
    return points;
  const totals = { ...closed };
  addToVwap(totals, current);
  if (!totals.volume) return points;
  const availableAt = Math.min(now, current.time + minuteLength);
  return [...points, { time: current.time, availableAt, price: totals.value / totals.volume }];
}

/**
 * The volume-weighted average price inside one bar, sample by sample. A 100-tick bar that has ended gives one exact
 * point from its trades. `sampleMinutes` is the length of the series' bars.
 */
export function timeframeVwap(
  frame: Pick<Frame, 'key' | 'minutes' | 'rolling'>,
  bar: Bar | undefined,
  series: MinuteSeries | undefined,
  cutoff: number,
  sampleMinutes: number,
): VwapPoint[] {
  if (!bar) return [];
  const isTick = frame.key === 'tick';
  const tradedUntil = bar.endTime ?? bar.lastTime ?? bar.time;
  if (isTick && bar.volumeByPrice?.size && tradedUntil <= cutoff) {
    const totals: VwapTotals = { value: 0, volume: 0 };
    for (const [price, volume] of bar.volumeByPrice) {
      totals.value += price * volume;
      totals.volume += volume;
    }
    if (!totals.volume) return [];
    return [{ time: bar.time, availableAt: tradedUntil, price: totals.value / totals.volume }];
  }
  if (!series) return [];

  const { start, end } =
    isTick || frame.rolling ? { start: bar.time, end: bar.endTime ?? cutoff + 1 } : candleBounds(frame, bar);
  const sampleFrame = { key: sampleMinutes === 1440 ? '1d' : '', minutes: sampleMinutes };
  const totals: VwapTotals = { value: 0, volume: 0 };
  const points: VwapPoint[] = [];
  for (const sample of barsWithin(minuteHistory(series), series.current, start, end)) {
    let availableAt = cutoff;
    if (sample === series.current) {
      if ((sample.lastTrade ?? sample.lastTime ?? sample.time) > cutoff) continue;
    } else {
      availableAt = candleBounds(sampleFrame, sample).end;
      if (availableAt > end || availableAt > cutoff) continue;
    }
    addToVwap(totals, sample);
    if (totals.volume) points.push({ time: sample.time, availableAt, price: totals.value / totals.volume });
  }
  return points;
}

/** Spreads each bar's volume over the ticks of its range and finds the fullest tick, the lowest of equal ones. */
function estimateRangePoc(
  series: MinuteSeries,
  start: number,
  end: number,
  tickSize: number,
): PocReading | undefined {
  if (!(tickSize > 0 && start < end)) return undefined;
  // Changes of volume from one tick to the next: the cost follows the bars, not the width of their ranges.
  const changes = new Map<number, number>();
  let firstTime = NaN;
  let lastTime = NaN;
  for (const { time, h, l, v } of barsWithin(minuteHistory(series), series.current, start, end)) {
    const low = Math.round(l / tickSize);
    const high = Math.round(h / tickSize);
    if (!(v! > 0 && v! < Infinity && Number.isSafeInteger(low) && Number.isSafeInteger(high) && high >= low))
      continue;
    const weight = v! / (high - low + 1);
    changes.set(low, (changes.get(low) ?? 0) + weight);
    changes.set(high + 1, (changes.get(high + 1) ?? 0) - weight);
    if (Number.isNaN(firstTime)) firstTime = time;
    lastTime = time;
  }
  if (!changes.size) return undefined;

  let running = 0;
  let volume = 0;
  let peak = 0;
  for (const tick of Float64Array.from(changes.keys()).sort()) {
    running += changes.get(tick)!;
    if (running > volume + volumeTolerance) {
      volume = running;
      peak = tick;
    }
  }
  return { price: tickPrice(peak, tickSize), volume, firstTime, lastTime, estimated: true };
}

/** The estimated most traded price of the futures session that holds a time, from its minutes before `cutoff`. */
export function estimateSessionPoc(
  minute: MinuteSeries,
  referenceTime: number,
  cutoff: number,
  tickSize: number,
): PocReading | undefined {
  if (!Number.isFinite(referenceTime)) return undefined;
  const { start, end } = globexBounds(referenceTime);
  return estimateRangePoc(minute, start, Math.min(end, cutoff), tickSize);
}

/** The most traded price of a bar: exact for 100-tick bars, estimated from daily bars or minutes for the others. */
export function timeframePoc(
  frame: Pick<Frame, 'key' | 'minutes' | 'rolling' | 'days' | 'week' | 'period'>,
  bar: Bar | undefined,
  minute: MinuteSeries | undefined,
  daily: Pick<BarSeries, 'closed' | 'current'> | undefined,
  now: number,
  tickSize: number,
): PocReading | undefined {
  if (!bar) return undefined;
  if (frame.key === 'tick') return tradedPoc(bar.volumeByPrice);
  if (isMultiDay(frame)) {
    const poc = daily && estimateRangePoc(daily, bar.time, (bar.lastTime ?? bar.time) + 1, tickSize);
    return poc && { ...poc, sampleUnit: '1 j' };
  }
  const end = frame.rolling ? now + 1 : Math.min(candleBounds(frame, bar).end, now + 1);
  const poc = minute && estimateRangePoc(minute, bar.time, end, tickSize);
  return poc && { ...poc, sampleUnit: '1 min' };
}

function tradedPoc(volumes: ReadonlyMap<number, number> | undefined): PocReading | undefined {
  let poc: PocReading | undefined;
  for (const [price, volume] of volumes ?? [])
    if (!poc || volume > poc.volume || (volume === poc.volume && price < poc.price)) poc = { price, volume };
  return poc;
}

/** The most frequent close inside the bar of a rolling or multi-day unit, the lower of equal ones. */
export function aggregatePriceMode(
  frame: Pick<Frame, 'minutes'>,
  bar: Bar | undefined,
  minute: MinuteSeries | undefined,
  daily: Pick<BarSeries, 'closed' | 'current'> | undefined,
  now: number,
): PriceMode | undefined {
  const series = frame.minutes ? minute : daily;
  if (!bar || !series) return undefined;
  const last = frame.minutes ? now : (bar.lastTime ?? bar.time);
  const scratch: Pick<Bar, 'priceCounts' | 'priceMode'> = {};
  for (const { c } of barsWithin(minuteHistory(series), series.current, bar.time, last + 1))
    if (Number.isFinite(c)) recordPriceMode(scratch, c);
  const sampleUnit = frame.minutes ? 'clôt. 1 min' : 'clôt. 1 j';
  return scratch.priceMode && { ...scratch.priceMode, estimated: true, sampleUnit };
}
