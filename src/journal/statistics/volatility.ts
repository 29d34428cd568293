import { runningMean } from '../../market-time/indicators/means';
import type { Bar } from '../../market-time/types';
import { rangeOf } from '../measures';
import type { VolatilityEntry } from './types';

const quietBelow = 0.8;
const wideAbove = 1.25;

/** The range of each bar against the mean range of the bars before it; nothing where too few are. */
export function volatilityHistory(
  bars: readonly Pick<Bar, 'h' | 'l'>[],
  length = 50,
): (VolatilityEntry | undefined)[] {
  const next = runningMean(length);
  let average: number | undefined;
  return bars.map(bar => {
    const before = average;
    const range = rangeOf(bar);
    average = next(range);
    if (!(before! > 0) || !Number.isFinite(range)) return undefined;
    const ratio = range / before!;
    return {
      average: before!,
      ratio,
      band: ratio < quietBelow ? 'quiet' : ratio > wideAbove ? 'wide' : 'normal',
    };
  });
}
