import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';

/** 18:00 in New York on a Tuesday. */
export const open = Date.parse('2026-03-03T23:00Z');

/** Bars of some minutes each from the open on, each opening at the close before; a pair is a close and a low. */
export function barsOf(closes: readonly (number | readonly [number, number])[], minutes = 1): Bar[] {
  let previous: number | undefined;
  return closes.map((entry, index) => {
    const [c, low = c] = typeof entry === 'number' ? [entry] : entry;
    const o = previous ?? c;
    previous = c;
    return { time: open + index * minutes * minute, o, h: Math.max(o, c), l: Math.min(o, c, low), c, v: 1 };
  });
}

/** A steady rise of a point a minute. */
export const rise = (count: number): number[] => Array.from({ length: count }, (_, index) => 1000 + index);
