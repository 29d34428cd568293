import { hasSoundPrices, isKnownBy } from '../../journal/readings/observed-bar';
import { firstBarFrom, hasAllTrades, isFirstOfContract } from '../../market-time/candles/bars';
import { trueRange } from '../../market-time/indicators/oscillators';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';

/** Length of the study's candles. */
export const bucket = 5 * minute;

const minuteLimit = 3600;
const atrPeriod = 14;

/** The contract that a bar names; one that names none fits any. */
export const contractOf = (bar: Bar): string | undefined =>
  bar.contractCode || bar.contractId || bar.localSymbol || undefined;

/** Whether bars name one contract at most. */
export const isOneContract = (bars: readonly Bar[]): boolean =>
  new Set(bars.map(contractOf).filter(Boolean)).size < 2;

/** Whether a bar holds what the contract itself traded over its span, and nothing after a cut-off. */
function isFactual(bar: Bar, length: number, cutoff: number): boolean {
  const { time } = bar;
  if (!hasAllTrades(bar) || bar.fallbackSource || bar.continuous || isFirstOfContract(bar)) return false;
  if (!hasSoundPrices(bar) || bar.l <= 0 || time % length !== 0) return false;
  if ((bar.endTime ?? time + length) !== time + length || !isKnownBy(bar, cutoff)) return false;
  return !(
    bar.firstTrade! < time ||
    bar.lastTrade! < time ||
    bar.lastTime! < time ||
    bar.hTime! < time ||
    bar.lTime! < time
  );
}

/** Whether a bar is factual and whole. */
export const isClosedFact = (bar: Bar, length: number): boolean =>
  bar.closed !== false && !bar.forming && isFactual(bar, length, bar.time + length);

/** Whether a bar is factual and runs at `now`. */
export const isFormingFact = (bar: Bar, length: number, now: number): boolean =>
  bar.closed !== true && bar.time <= now && now < bar.time + length && isFactual(bar, length, now);

/** The last factual minutes that had ended at `now`; a later list wins a minute. */
export function factualMinutes(lists: readonly (readonly Bar[])[], now: number): Bar[] {
  const byTime = new Map<number, Bar>();
  for (const list of lists) {
    const end = firstBarFrom(list, Math.floor(now / minute) * minute);
    for (let index = Math.max(0, end - minuteLimit); index < end; index++)
      if (isClosedFact(list[index], minute)) byTime.set(list[index].time, list[index]);
  }
  return [...byTime.values()].sort((a, b) => a.time - b.time).slice(-minuteLimit);
}

/** Five minutes, or the first of them, without a hole. */
export interface Bucket extends Bar {
  samples: Bar[];
}

/** The minutes by five-minute bucket; only those that follow each other from the bucket's start make one. */
export function minuteBuckets(minutes: readonly Bar[]): Bucket[] {
  const buckets: Bucket[] = [];
  let last: Bucket | undefined;
  for (const bar of minutes) {
    const time = Math.floor(bar.time / bucket) * bucket;
    if (last?.time !== time)
      buckets.push((last = { time, o: bar.o, h: bar.h, l: bar.l, c: bar.c, samples: [] }));
    last.samples.push(bar);
    last.h = Math.max(last.h, bar.h);
    last.l = Math.min(last.l, bar.l);
    last.c = bar.c;
  }
  return buckets.filter(({ time, samples }) =>
    samples.every((bar, index) => bar.time === time + index * minute),
  );
}

/** The closed five-minute candles and the forming one, of which only the running minute may be missing. */
export function fiveMinuteCandles(minutes: readonly Bar[], now: number): { closed: Bar[]; current?: Bar } {
  const closed: Bar[] = [];
  let current: Bar | undefined;
  for (const { samples, time, o, h, l, c } of minuteBuckets(minutes)) {
    if (!isOneContract(samples)) continue;
    const endTime = time + bucket;
    const candle = { time, endTime, o, h, l, c, contractCode: samples.map(contractOf).find(Boolean) };
    if (endTime <= now) {
      if (samples.length === 5) closed.push(candle);
    } else if (now < time + (samples.length + 1) * minute) current = { ...candle, forming: true };
  }
  return { closed, current };
}

/** The smoothed ATR after each candle; none before the fourteenth range. */
export function smoothedAtrs(candles: readonly Bar[]): (number | undefined)[] {
  let atr = 0;
  return candles.map((candle, index) => {
    if (index === 0) return undefined;
    const range = trueRange(candle, candles[index - 1].c);
    atr = index <= atrPeriod ? atr + range : atr + (range - atr) / atrPeriod;
    if (index === atrPeriod) atr /= atrPeriod;
    return index < atrPeriod ? undefined : atr;
  });
}

/** The ATR of the last five-minute candle that had ended at a time. */
export function atrLookup(closed: readonly Bar[]): (time: number) => number | undefined {
  const atrs = smoothedAtrs(closed);
  return time => atrs[firstBarFrom(closed, Math.floor(time) - bucket + 1) - 1];
}
