import { trueRange } from '../../market-time/indicators/oscillators';
import { barEnd, lastEnded } from '../../market-time/time/clock';
import type { Bar, Frame } from '../../market-time/types';

/** Name under which a unit selects the ADX panel. */
export const adxOverlay = 'ADX';

/** The period of a unit without a setting of its own. */
export const adxDefaults: Readonly<{ period: number }> = Object.freeze({ period: 14 });

const isPeriod = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 2 && (value as number) <= 500;

/** A sound period: the value, also as numeric text, else the fallback, else 14. */
export function normalizeADXPeriod(value: unknown, fallback: unknown = adxDefaults.period): number {
  return [Number(value), fallback].find(isPeriod) ?? adxDefaults.period;
}

/** Wilder's directional indicators at one bar, from 0 to 100; `adx` follows once it has as many of them as its period. */
export interface AdxValue {
  plusDI: number;
  minusDI: number;
  adx?: number;
}

type Candle = Pick<Bar, 'h' | 'l' | 'c'>;

/** The directional indicators at each bar. A bar without sound prices has none and starts the warm-up again. */
export function adxSeries(
  bars: readonly (Candle | null | undefined)[],
  period = adxDefaults.period,
): (AdxValue | undefined)[] {
  if (!isPeriod(period)) return bars.map(() => undefined);
  let next = directionalMovement(period);
  let previous: Candle | undefined;
  return bars.map(bar => {
    const before = previous;
    previous = bar && isSound(bar) ? bar : undefined;
    if (!previous) next = directionalMovement(period);
    return previous && before && next(previous, before);
  });
}

const isSound = ({ h, l, c }: Candle) => Number.isFinite(h) && Number.isFinite(l) && l <= c && c <= h;

/** Takes one bar after the other, each with the one before it, and answers the indicators once they are seeded. */
function directionalMovement(period: number) {
  let count = 0;
  let range = 0;
  let plus = 0;
  let minus = 0;
  let firstTotal = 0;
  let adx = 0;
  const smooth = (sum: number, value: number) => (count > period ? sum - sum / period : sum) + value;

  return (bar: Candle, before: Candle): AdxValue | undefined => {
    const up = bar.h - before.h;
    const down = before.l - bar.l;
    count++;
    range = smooth(range, trueRange(bar, before.c));
    plus = smooth(plus, up > 0 && up > down ? up : 0);
    minus = smooth(minus, down > 0 && down > up ? down : 0);
    // No movement is larger than the range: this tells for all three.
    if (!Number.isFinite(range)) {
      count = range = plus = minus = firstTotal = 0;
      return undefined;
    }
    if (count < period) return undefined;

    const plusDI = range ? (100 * plus) / range : 0;
    const minusDI = range ? (100 * minus) / range : 0;
    const both = plusDI + minusDI;
    const dx = both ? (100 * Math.abs(plusDI - minusDI)) / both : 0;
    if (count < 2 * period) firstTotal += dx;
    if (count < 2 * period - 1) return { plusDI, minusDI };
    adx = count < 2 * period ? firstTotal / period : (adx * (period - 1) + dx) / period;
    return { plusDI, minusDI, adx };
  };
}

/**
 * For each displayed bar, the place of the unit's last candle that had ended when the bar did; -1 before the first one.
 * A coarser unit thus changes only when one of its candles closes.
 */
export function alignToBars(
  frame: Frame,
  candles: readonly Bar[],
  bars: readonly Bar[],
  chartFrame: Frame | undefined,
  cutoff: number,
): number[] {
  const ends = bars.map(bar => Math.min(barEnd(chartFrame, bar), cutoff));
  return lastEnded(frame, candles, ends);
}
