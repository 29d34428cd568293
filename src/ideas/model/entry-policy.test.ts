/*
 * Checks that a single defect in the run, or a wrong moment of asking, leaves no wicks at all.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { entryWicks } from './entry-policy';

// The last bar ends at 40 and may be two frames of 10 old, so 61 is just too late.
test.each<[string, Partial<Bar>, number, number]>([
  ['an unbroken run', {}, 40, 3],
  ['a gap', { time: 19, endTime: 29 }, 40, 0],
  ['another contract', { contractCode: 'B' }, 40, 0],
  ['a roll', { rollover: true }, 40, 0],
  ['a last bar that has not ended', {}, 39, 0],
  ['a run that is too old', {}, 61, 0],
])('wicks of %s', (_, change, asOf, count) => {
  const bars: Bar[] = [0, 10, 20, 30].map(time => ({ time, o: 2, h: 3, l: 1, c: 2, contractCode: 'A' }));
  Object.assign(bars[2], change);
  expect(entryWicks(bars, asOf, 10)).toHaveLength(count);
});
