import { priceCrossDirection } from './price-events';
import type { Bar } from './types';

/** The retracement ratios that the system follows. */
export const fibonacci = [0.236, 0.382, 0.5, 0.618, 0.786] as const;

/** The alert type of each ratio. */
export const fibonacciTypes: readonly string[] = fibonacci.map(ratio => `fib-daily-${ratio}`);

type Candle = Pick<Bar, 'o' | 'h' | 'l' | 'c'>;

/** 1 for a rising bar, -1 for a falling one; 0 for one that has no levels. */
export function fibonacciDirection(bar: Candle): number {
  return Number.isFinite(bar.o) && Number.isFinite(bar.c) && bar.h > bar.l ? Math.sign(bar.c - bar.o) : 0;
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

/** The levels of a bar between two successive prices. The bar is the one before the new price changed it. */
export function fibonacciCrossings(
  bar: Candle,
  previous: number | null | undefined,
  price: number,
): FibonacciCrossing[] {
  if (!fibonacciDirection(bar) || !Number.isFinite(previous) || previous === price) return [];
  return fibonacci.flatMap((ratio, i) => {
    const level = fibonacciPrice(bar, ratio)!;
    const direction = priceCrossDirection(previous!, price, level);
    return direction ? [{ ratio, type: fibonacciTypes[i], level, direction }] : [];
  });
}
