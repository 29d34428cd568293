import type { Bar } from '../../market-time/types';
import { compare } from '../measures';

/** A candle against the trend of its unit. */
export interface CandleReading {
  side: number;
  /** Close less open. */
  body: number;
  trend?: number;
  forming: boolean;
  /** It goes against the trend. */
  divergent: boolean;
  /** How much of the last impulse it has given back; above 1 all of it and more. */
  retracement?: number;
  /** Where that impulse began and how far it went. */
  origin?: number;
  peak?: number;
}

const dojiBody = 1e-8;
/** Bars before the candle in which its impulse is looked for. */
const impulseBars = 19;

/** Reads a candle, closed at a price, against a trend; nothing without its open or that price. */
export function candleAgainstTrend(
  prior: readonly Bar[],
  bar: Bar,
  close: number,
  trend: number | undefined,
  forming: boolean,
): CandleReading | undefined {
  const body = close - bar.o;
  if (!Number.isFinite(body)) return undefined;
  const side = compare(body, dojiBody);
  const divergent = Boolean(side && trend) && side !== trend;
  const reading: CandleReading = { side, body, trend, forming, divergent };
  if (!divergent || !trend) return reading;

  // Prices times the trend: a falling impulse reads like a rising one.
  const isUp = trend > 0;
  const start = Math.max(0, prior.length - impulseBars);
  let peak = -Infinity;
  let origin = Infinity;
  let lowest = Infinity;
  for (let index = start; index <= prior.length; index++) {
    const { h, l } = prior[index] ?? { h: Math.max(bar.h, close), l: Math.min(bar.l, close) };
    const far = isUp ? h : -l;
    if (far >= peak) {
      peak = far;
      origin = lowest;
    }
    lowest = Math.min(lowest, isUp ? l : -h);
  }
  const impulse = peak - origin;
  if (!(impulse > 0 && impulse < Infinity)) return reading;
  reading.retracement = Math.max(0, (peak - close * trend) / impulse);
  reading.origin = origin * trend;
  reading.peak = peak * trend;
  return reading;
}
