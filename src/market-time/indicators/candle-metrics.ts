import { barsWithin } from '../candles/bars';
import type { Bar, BarSeries } from '../types';
import type { TrendReading } from './average-trend';
import { percent } from './averages';
import { formingRsi, rsi } from './oscillators';

/** The bars that a candle's range and volume are compared with. */
const referenceCount = 50;

/** A candle's range and volume as multiples of the usual ones; null where nothing usual is known. */
export interface CandleRatios {
  rangeRatio: number | null;
  volumeRatio: number | null;
  /** The bars compared with. */
  sample?: number;
}

const range = (bar: Pick<Bar, 'h' | 'l'>) => bar.h - bar.l;
const volume = (bar: Pick<Bar, 'v'>) => bar.v ?? Number.NaN;

/** Mean range and volume of the latest bars before a place in a list. */
interface UsualCandle {
  end: number;
  last?: Bar;
  sample: number;
  range: number;
  volume: number;
}

const usualCandles = new WeakMap<readonly Bar[], UsualCandle>();

/** Read at every trade for the second units, so it is kept until another bar has closed. */
function usualCandle(closed: readonly Bar[], end: number): UsualCandle {
  const last = closed[end - 1];
  const known = usualCandles.get(closed);
  if (known && known.end === end && known.last === last) return known;
  const start = Math.max(0, end - referenceCount);
  const usual = { end, last, sample: end - start, range: 0, volume: 0 };
  for (let i = start; i < end; i++) {
    usual.range += range(closed[i]);
    usual.volume += volume(closed[i]);
  }
  usual.range /= usual.sample;
  usual.volume /= usual.sample;
  usualCandles.set(closed, usual);
  return usual;
}

const relative = (value: number, usual: number) =>
  usual > 0 && Number.isFinite(value) ? value / usual : null;

/**
 * Compares a bar with the 50 closed bars before it. `partial` tells that it is the forming bar that follows `closed`;
 * otherwise it is the last of them.
 */
export function candleRatios(
  closed: readonly Bar[],
  bar: Pick<Bar, 'h' | 'l' | 'v'>,
  partial: boolean,
  minimum = referenceCount,
): CandleRatios {
  const end = partial ? closed.length : Math.max(0, closed.length - 1);
  const usual = usualCandle(closed, end);
  if (usual.sample < minimum) return { rangeRatio: null, volumeRatio: null };
  return {
    rangeRatio: relative(range(bar), usual.range),
    volumeRatio: relative(volume(bar), usual.volume),
    sample: usual.sample,
  };
}

/** What the quote tables show of a candle. */
export interface CandleMetrics {
  range: number;
  change: number | null;
  /** Range and change in per cent of the open. */
  rangePct: number | null;
  changePct: number | null;
  rangeRatio: number | null;
  volumeRatio: number | null;
  rsi: number | null;
}

/** The metrics of the forming bar that follows `closed` (`partial`) or of the last closed bar. */
export function candleMetrics(closed: readonly Bar[], bar: Bar, partial: boolean): CandleMetrics {
  const change = Number.isFinite(bar.o) ? bar.c - bar.o : null;
  const { rangeRatio, volumeRatio } = candleRatios(closed, bar, partial);
  return {
    range: range(bar),
    change,
    rangePct: percent(range(bar), bar.o),
    changePct: change === null ? null : percent(change, bar.o),
    rangeRatio,
    volumeRatio,
    rsi: partial ? formingRsi(closed, bar.c) : rsi(closed),
  };
}

/** Where the close stands in the bar's range: 0 at the low, 100 at the high; null without a range. */
export function rangePosition(bar: { h: number; l: number; c: number } | null | undefined): number | null {
  if (!bar || ![bar.h, bar.l, bar.c].every(Number.isFinite) || bar.h <= bar.l) return null;
  return Math.min(100, Math.max(0, percent(bar.c - bar.l, bar.h - bar.l)!));
}

/** The trend that a position in the range speaks for. */
export function trendConsensus(position: number | null | undefined): TrendReading | null {
  if (!Number.isFinite(position)) return null;
  const distance = Math.abs(position! - 50);
  const direction = distance <= 10 ? 'Range' : position! < 50 ? 'Bear' : 'Bull';
  const strength = distance <= 10 ? 'Normal' : distance >= 40 ? 'Strong' : distance >= 25 ? 'Normal' : 'Weak';
  return {
    direction,
    strength,
    label: strength === 'Normal' ? direction : `${strength} ${direction}`,
    detail: `Clôture à ${position!.toFixed(2)} % du range H–L · 0 % = plus bas · 100 % = plus haut`,
  };
}

/** The latest candles that went the same way. */
export interface CandleStreak {
  direction: number;
  count: number;
  /** The streak covers the whole history. */
  capped: boolean;
}

/** How many candles in a row, the forming one included, closed on the same side of their open. */
export function candleStreak(
  closed: readonly Pick<Bar, 'o' | 'c'>[],
  current?: Pick<Bar, 'o' | 'c'> | null,
): CandleStreak | null {
  const side = (bar: Pick<Bar, 'o' | 'c'>) => Math.sign(bar.c - bar.o);
  const latest = current ?? closed[closed.length - 1];
  if (!latest || !Number.isFinite(latest.o) || !Number.isFinite(latest.c)) return null;
  const direction = side(latest);
  if (!direction) return { direction: 0, count: 0, capped: false };
  const forming = current ? 1 : 0;
  let same = 0;
  while (same < closed.length && side(closed[closed.length - 1 - same]) === direction) same++;
  return { direction, count: same + forming, capped: same === closed.length };
}

/** One bar over the latest minutes; without `bar` no minute lies in the window. */
export interface RollingBar {
  start: number;
  /** Start of the minute of `now`, the last one of the window. */
  endMinute: number;
  bar?: Bar;
  /** Starts of the minutes that hold the high and the low. */
  extremeMinutes?: { hMinute: number; lMinute: number };
}

/** Joins the current minute and the `duration` minutes before it into one bar. */
export function rollingWindow(
  series: Pick<BarSeries, 'sessionMinutes' | 'current'>,
  duration: number,
  now: number,
): RollingBar {
  const endMinute = Math.floor(now / 60_000) * 60_000;
  const start = endMinute - duration * 60_000;
  const { sessionMinutes = [], current } = series;
  const bars = barsWithin(sessionMinutes, current, start, endMinute + 1);
  if (!bars.length) return { start, endMinute };

  let high = bars[0];
  let low = bars[0];
  let v = 0;
  for (const bar of bars) {
    if (bar.h > high.h) high = bar;
    if (bar.l < low.l) low = bar;
    v += volume(bar);
  }
  return {
    start,
    endMinute,
    bar: {
      time: start,
      o: bars[0].o,
      h: high.h,
      l: low.l,
      c: bars[bars.length - 1].c,
      v,
      hTime: high.hTime,
      lTime: low.lTime,
    },
    extremeMinutes: { hMinute: high.time, lMinute: low.time },
  };
}
