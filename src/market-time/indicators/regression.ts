import { firstBarFrom } from '../candles/bars';
import type { Bar } from '../types';
import { mean } from './means';

/** The closed bars that a regression line is fitted to. */
export const regressionLength = 20;

/** The fitted price of the i-th of `bars` is `startPrice + slope * i`. */
export interface RegressionLine<B = Bar> {
  /** The fitted bars: the records of the series, not copies. */
  bars: B[];
  /** Points per bar. */
  slope: number;
  startPrice: number;
  /** How well the line fits, from 0 to 1; null when all closes are equal. */
  rSquared: number | null;
}

/** The least-squares line through the last 20 closes; null when one of them is missing. */
export function linearRegression<B extends Pick<Bar, 'c'>>(closed: readonly B[]): RegressionLine<B> | null {
  const bars = closed.slice(-regressionLength);
  const closes = bars.map(bar => bar.c);
  if (bars.length < regressionLength || !closes.every(Number.isFinite)) return null;
  const centre = (regressionLength - 1) / 2;
  const average = mean(closes);
  let sxx = 0;
  let syy = 0;
  let sxy = 0;
  closes.forEach((close, i) => {
    const x = i - centre;
    const y = close - average;
    sxx += x * x;
    syy += y * y;
    sxy += x * y;
  });
  const slope = sxy / sxx;
  return {
    bars,
    slope,
    startPrice: average - slope * centre,
    rSquared: syy > 0 ? Math.min(1, sxy ** 2 / (sxx * syy)) : null,
  };
}

/**
 * The place of a time among displayed bars, as a fraction between the bars around it. Times outside the bars map to
 * the first or the last one.
 */
export function chartIndex(bars: readonly Pick<Bar, 'time'>[], time: number): number {
  const next = firstBarFrom(bars, time);
  if (next === 0) return 0;
  if (next === bars.length) return bars.length - 1;
  const start = bars[next - 1].time;
  return next - 1 + (time - start) / (bars[next].time - start);
}
