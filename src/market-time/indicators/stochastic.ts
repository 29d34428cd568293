import { soundRange } from '../candles/bars';
import type { Bar } from '../types';
import { runningMean } from './means';

/** Name under which a chart unit selects the stochastic panel. */
export const stochasticOverlay = 'Stochastique';

export interface StochasticSettings {
  /** Bars of the high–low window. */
  period: number;
  smoothK: number;
  smoothD: number;
}

export const stochasticDefaults: Readonly<StochasticSettings> = Object.freeze({
  period: 14,
  smoothK: 3,
  smoothD: 3,
});

const bounds: Record<keyof StochasticSettings, readonly [least: number, most: number]> = {
  period: [2, 500],
  smoothK: [1, 100],
  smoothD: [1, 100],
};

type LooseSettings = { readonly [name in keyof StochasticSettings]?: unknown } | null;

/** Sound settings: each value that is not a whole number within its bounds is replaced by the fallback's. */
export function normalizeStochasticSettings(
  input: LooseSettings = {},
  fallback: LooseSettings = stochasticDefaults,
): StochasticSettings {
  const choose = (name: keyof StochasticSettings) => {
    const [least, most] = bounds[name];
    const valid = (value: unknown): value is number =>
      Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
    return [input?.[name], fallback?.[name]].find(valid) ?? stochasticDefaults[name];
  };
  return { period: choose('period'), smoothK: choose('smoothK'), smoothD: choose('smoothD') };
}

/** The stochastic at one bar, each value from 0 to 100; `k` and `d` follow once their smoothing is full. */
export interface StochasticValue {
  rawK: number;
  k?: number;
  d?: number;
}

type Candle = Pick<Bar, 'h' | 'l' | 'c'> | null | undefined;

/**
 * The slow stochastic at each bar. A bar without sound prices has no value and starts the warm-up again; a gap in time
 * does not.
 */
export function stochasticSeries(
  bars: readonly Candle[] | null | undefined,
  settings: LooseSettings = {},
): (StochasticValue | undefined)[] {
  if (!Array.isArray(bars)) return [];
  const sound = normalizeStochasticSettings(settings);
  let next: ReturnType<typeof stochastic> | undefined;
  return (bars as readonly Candle[]).map(bar => {
    if (!bar || !soundRange(bar)) {
      next = undefined;
      return undefined;
    }
    next ??= stochastic(sound);
    return next(bar);
  });
}

const clamp = (value: number) => Math.min(100, Math.max(0, value));

/** Takes one sound bar after the other and answers the value at each. */
function stochastic({ period, smoothK, smoothD }: StochasticSettings) {
  const highest = slidingMaximum(period);
  const lowest = slidingMaximum(period);
  const meanK = runningMean(smoothK);
  const meanD = runningMean(smoothD);
  let count = 0;

  return (bar: Pick<Bar, 'h' | 'l' | 'c'>): StochasticValue | undefined => {
    const high = highest(bar.h);
    const low = -lowest(-bar.l);
    if (++count < period) return undefined;
    const value: StochasticValue = { rawK: clamp(100 * position(bar.c, low, high)) };
    const k = meanK(value.rawK);
    if (k === undefined) return value;
    value.k = clamp(k);
    const d = meanD(value.k);
    if (d !== undefined) value.d = clamp(d);
    return value;
  };
}

/** Where the close stands between low and high, from 0 to 1; in the middle of a flat window. */
function position(close: number, low: number, high: number): number {
  const range = high - low;
  if (range === 0) return 0.5;
  if (Number.isFinite(range)) return (close - low) / range;
  const scale = Math.max(Math.abs(high), Math.abs(low));
  return (close / scale - low / scale) / (high / scale - low / scale);
}

/**
 * The highest of the last `length` values of a stream. It keeps only the values that can still become the highest,
 * so a bar costs the same whatever the length.
 */
function slidingMaximum(length: number): (value: number) => number {
  let values: number[] = [];
  let indices: number[] = [];
  let front = 0;
  let index = -1;
  return value => {
    index++;
    while (values.length > front && values[values.length - 1] <= value) {
      values.pop();
      indices.pop();
    }
    values.push(value);
    indices.push(index);
    if (indices[front] <= index - length) front++;
    if (front > 2 * length) {
      values = values.slice(front);
      indices = indices.slice(front);
      front = 0;
    }
    return values[front];
  };
}
