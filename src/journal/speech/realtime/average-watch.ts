/*
 * Finds the zone between the SMA and EMA of one slower length where a unit may turn, and words the
 * advice to wait there. It gives nothing without a direction, or when the unit neither corrects
 * nor has broken its fast averages. The first length in the row's own order that the price hasn't
 * clearly broken wins.
 */
import type { FastAverageEntryReading } from '../../trade/types';
import type { CueAverage, JournalRow, PriceBounds } from '../../types';

/** A zone of slower averages that the price may turn at. */
export interface AverageWatch {
  id: string;
  text: string;
  zone: PriceBounds;
  averages: readonly CueAverage[];
}

const slowLengths: readonly number[] = [20, 35];

/** The slower averages to wait for while a unit corrects or has lost its fast ones. */
export function slowerAverageWatch(
  { direction, extremes, range = 0 }: JournalRow,
  price: number,
  tickSize: number,
  fast: FastAverageEntryReading | undefined,
  correcting: boolean,
): AverageWatch | undefined {
  if (!direction || !(correcting || fast?.state === 'broken')) return undefined;
  // With a tick of 0.25, a range of 20 and no fast reading, this is the larger of 0.5 and 4, so 4.
  const near = Math.max(2 * tickSize, fast?.available ? fast.nearDistance : 0.2 * range);
  for (const { length, sma, ema } of extremes?.distances ?? []) {
    if (!slowLengths.includes(length) || !sma || !ema) continue;
    const zone = { low: Math.min(sma.level, ema.level), high: Math.max(sma.level, ema.level) };
    // Only the far side counts: for a long, a zone of 100 to 102 with `near` 4 holds at any price
    // from 96 up.
    const isHeld = direction > 0 ? price >= zone.low - near : price <= zone.high + near;
    if (!isHeld) continue;
    const aim = direction > 0 ? 'un rebond acheteur' : 'un rejet pour le short';
    return {
      id: `averages:${length}:${direction}`,
      text: `Attendre ${aim} sur EMA et SMA ${length}. Clôture de rejet à confirmer.`,
      zone,
      averages: [
        { family: 'SMA', length, price: sma.level },
        { family: 'EMA', length, price: ema.level },
      ],
    };
  }
  return undefined;
}
