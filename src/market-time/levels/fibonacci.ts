import type { Bar } from '../types';
import { priceCrossDirection } from './price-events';

/** The retracement ratios that the system follows. */
export const fibonacci = [0.236, 0.382, 0.5, 0.618, 0.786] as const;

/** The alert type of each ratio. */
export const fibonacciTypes: readonly string[] = fibonacci.map(ratio => `fib-daily-${ratio}`);

type Candle = Pick<Bar, 'o' | 'h' | 'l' | 'c'>;

/** 1 for a rising bar, -1 for a falling one; 0 for one that has no levels. */
export function fibonacciDirection({ o, h, l, c }: Candle): number {
  return rangeDirection(o, h, l, c);
}

function rangeDirection(o: number, h: number, l: number, c: number): number {
  return Number.isFinite(o) && Number.isFinite(c) && h > l ? Math.sign(c - o) : 0;
}

/** The price at which a bar has given back a ratio of its range. */
export function fibonacciPrice(bar: Candle, ratio: number): number | undefined {
  const direction = fibonacciDirection(bar);
  if (!direction) return undefined;
  const given = (bar.h - bar.l) * ratio;
  return direction > 0 ? bar.h - given : bar.l + given;
}

/** The part of its range that a bar has given back. */
export function fibonacciRetracement(bar: Candle): number | undefined {
  const direction = fibonacciDirection(bar);
  if (!direction) return undefined;
  return (direction > 0 ? bar.h - bar.c : bar.c - bar.l) / (bar.h - bar.l);
}

/** A level that the price has just crossed. */
export interface FibonacciCrossing {
  ratio: number;
  /** The ratio's alert type. */
  type: string;
  level: number;
  direction: '↑' | '↓';
}

const noCrossings: readonly FibonacciCrossing[] = [];

/**
 * The levels of a bar between two successive prices. The bar is the one before the new price changed it. Runs for every
 * trade on every unit: without a crossing it allocates nothing, and it reads each field of the bar once.
 */
export function fibonacciCrossings(
  { o, h, l, c }: Candle,
  previous: number | null | undefined,
  price: number,
): readonly FibonacciCrossing[] {
  const trend = rangeDirection(o, h, l, c);
  if (!trend || !Number.isFinite(previous) || previous === price) return noCrossings;
  const low = Math.min(previous!, price);
  const high = Math.max(previous!, price);
  const origin = trend > 0 ? h : l;
  const given = trend * (l - h);
  let found: FibonacciCrossing[] | undefined;
  for (let i = 0; i < fibonacci.length; i++) {
    const ratio = fibonacci[i];
    const level = origin + given * ratio;
    if (level < low || level > high) continue;
    const direction = priceCrossDirection(previous!, price, level);
    if (direction) (found ??= []).push({ ratio, type: fibonacciTypes[i], level, direction });
  }
  return found ?? noCrossings;
}
