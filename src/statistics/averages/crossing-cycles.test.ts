/*
 * Checks how cycles are found around a given average and around one computed from the same closes,
 * then how finished cycles are summarized.
 */
import { expect, test } from 'vitest';
import { frames } from '../../market-time/time/frames';
import { averageCycleTracker, createCrossingReader, summarizeCrossings } from './crossing-cycles';

const fiveMinutes = frames.find(({ key }) => key === '5m')!;
const bar = (index: number, c: number, h = c, l = c) => ({ time: index * 300_000, h, l, c });

test('a cycle goes from a close across the average to the close back across it', () => {
  const tracker = averageCycleTracker(fiveMinutes);
  const closes = [11, 12, 9, 10, 8, 12, 11];
  // Cycles run between bar ends: the close of 9 opens one at minute 15, the close of 12 ends it at
  // minute 30. The lowest low, 8 - 3 = 5, gives the move 9 - 5 = 4.
  for (const [index, close] of closes.entries()) tracker.add(bar(index, close, close + 2, close - 3), 10);
  // The close on the average neither ends nor begins one; the bar that crosses back still counts for the move.
  expect(tracker.result()).toEqual({
    bull: [],
    bear: [{ points: 4, reference: 9, minutes: 15 }],
    pending: 'bull',
  });
});

test('the average is that of the closes so far', () => {
  const reader = createCrossingReader(fiveMinutes, 'SMA', 2);
  // The averages of two closes run 10, 11, 10, 8, 10 from the second bar on, so only the 12, the 8
  // and the last 12 lie off them.
  for (const [index, close] of [10, 10, 12, 8, 8, 12].entries()) reader.add(bar(index, close));
  expect(reader.result()).toEqual({
    bull: [],
    bear: [{ points: 0, reference: 8, minutes: 10 }],
    pending: 'bull',
  });
});

test('the summary sorts the cycles by their move', () => {
  const cycles = [
    { points: 0, reference: 20_000, minutes: 5 },
    { points: 10, reference: 20_000, minutes: 15 },
    { points: 20, reference: 0, minutes: 35 },
  ];
  const { total, points, minutes, bins } = summarizeCrossings(cycles, 'points');
  expect([total, points, minutes]).toEqual([3, 10, 15]);
  expect(bins.map(({ count }) => count)).toEqual([1, 2, 0, 0, 0, 0, 0]);
  expect(bins[1].durations).toEqual({ median: 25, mean: 25, min: 15, max: 35, mode: 15 });
  // A reference of 0 allows no percentage, so that cycle drops out; the median of 0 and 0.05 is
  // left.
  expect(summarizeCrossings(cycles, 'percent')).toMatchObject({ total: 2, points: 0.025 });
});
