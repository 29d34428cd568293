import type { HistoryBars } from '../types';

/** How many of the positions below `length` pass a test that holds up to some position and never after it. */
export function countWhile(length: number, holds: (index: number) => boolean): number {
  let [low, high] = [0, length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (holds(middle)) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** How many bars begin at or before a time. */
export const countUpTo = (bars: HistoryBars, time: number): number =>
  countWhile(bars.length, index => bars.at(index)!.time <= time);
