/*
 * Checks how bars are rebuilt from shorter bars or trades: where a period begins and ends, when a
 * bar closes and what is counted by price. The tests of the tracker feed it source bars in order
 * of time, then read its closed and current bars. The resolution that goes with a source bar is
 * its length in ms, and 0 marks a trade.
 */
import { expect, test } from 'vitest';
import { minute } from '../market-time/time/clock';
import { historySize, testFrames } from './frames';
import { makeTracker } from './tracker';
import { aggregateTestBars } from './tracker.fixture';
import type { SourceBar } from './types';

const at = (text: string) => Date.parse(text);
/**
 * The fields of more come last, so even an undefined volume replaces the 1.
 */
const bar = (time: number, c: number, more: Partial<SourceBar> = {}): SourceBar => ({
  time,
  o: c,
  h: c,
  l: c,
  c,
  v: 1,
  ...more,
});

test('the units of the backtests', () => {
  // The duration 0 of 100t makes bucketReader count source bars instead of dividing the time.
  expect(testFrames.map(([key, , duration]) => `${key} ${duration / 1000}`).join(', ')).toBe(
    '1s 1, 5s 5, 10s 10, 15s 15, 30s 30, 100t 0, 1m 60, 5m 300, 15m 900, 30m 1800, 1h 3600, 2h 7200, 4h 14400, 1d 86400',
  );
  expect(testFrames[8][1]).toBe('15 min');
});

test('a bar closes with the first source bar of the next period', () => {
  const start = at('2024-03-08T09:30-05:00');
  const closed: number[] = [];
  const tracker = makeTracker('5m', false, undefined, ({ time }) => closed.push(time));
  const news = [10, 14, 9, 11, 12, 13].map((c, i) =>
    tracker.add(bar(start + i * minute, c, { v: i === 5 ? undefined : 2 }), minute),
  );
  expect(news).toEqual([false, false, false, false, false, true]);
  expect(tracker.closed).toEqual([
    { time: start, end: start + 5 * minute, o: 10, h: 14, l: 9, c: 12, v: 10 },
  ]);
  expect([closed, tracker.beforePrice]).toEqual([[start], 12]);
  // The bar before this one opened the period without a volume, so the sum stays undefined
  // although this one adds 1.
  tracker.add(bar(start + 6 * minute, 14), minute);
  expect(tracker.current).toMatchObject({ o: 13, c: 14, v: undefined });
});

test('the day turns at 18:00 New York, also over the weekend of a change of clock', () => {
  const tracker = makeTracker('1d');
  // Friday 17:30 lies after the close at 17:00 but before the next open on Sunday at 18:00, so it
  // still counts to Friday's day.
  const times = [
    ['2024-03-07T17:59-05:00', false],
    ['2024-03-07T18:00-05:00', true],
    ['2024-03-08T16:59-05:00', false],
    ['2024-03-08T17:30-05:00', false],
    ['2024-03-10T17:59-04:00', false],
    ['2024-03-10T18:00-04:00', true],
  ] as const;
  for (const [time, isNew] of times) expect(tracker.add(bar(at(time), 1), minute)).toBe(isNew);
  expect(tracker.current).toMatchObject({
    time: at('2024-03-10T18:00-04:00'),
    end: at('2024-03-11T17:00-04:00'),
  });
});

test('a hundred trades make a bar', () => {
  const tracker = makeTracker('100t');
  const news = Array.from({ length: 250 }, (_, i) => tracker.add(bar(i, i), 0));
  // Trades 0 to 99 share key 0; trade 100 gets key 1 and thereby closes the first bar.
  expect(news.flatMap((isNew, i) => (isNew ? [i] : []))).toEqual([100, 200]);
  expect(tracker.closed.map(({ time, c, end }) => [time, c, end])).toEqual([
    [0, 99, 100],
    [100, 199, 200],
  ]);
  // The end is exclusive: a trade lasts at least 1 ms, so the last one at 249 gives 250.
  expect(tracker.current).toMatchObject({ time: 200, end: 250, v: 50 });
  expect(aggregateTestBars([bar(0, 1), bar(70, 2)], '100t')).toMatchObject([{ end: 71 }]);
});

test('trades mark a crossed open and count the prices', () => {
  const tracker = makeTracker('1m', false, undefined, undefined, true, 0.25);
  for (const price of [100, 100.25]) tracker.add(bar(0, price, { v: 2 }), 0);
  expect(tracker.current?.openCross).toEqual({ up: true });
  // On the grid of 0.25, 99.76 and 99.75 both fall on 99.75, and 100.24 falls on 100.25, whose
  // volume becomes 2 + 1 = 3. The weighted sum keeps the prices as traded.
  for (const price of [99.76, 99.75, 100.24]) tracker.add(bar(0, price), 0);
  expect(tracker.current).toMatchObject({
    openCross: { up: true, down: true },
    profile: {
      volume: 7,
      weighted: 2 * 100 + 2 * 100.25 + 99.76 + 99.75 + 100.24,
      // 99.75 was the first to be traded twice.
      mode: { price: 99.75, count: 2, volume: 2 },
      poc: { price: 100.25, count: 2, volume: 3 },
    },
  });
});

test('of a source bar taken in by its opening only that is known', () => {
  const tracker = makeTracker('5m');
  const first = bar(0, 5, { h: 9, l: 1, o: 4 });
  tracker.add(first, minute, true);
  expect(tracker.current).toMatchObject({ o: 4, h: 4, l: 4, c: 4, v: 0 });
  // The same bar comes again in full; its volume counts once, since the opening alone added none.
  tracker.include(first, minute);
  expect(tracker.current).toMatchObject({ o: 4, h: 9, l: 1, c: 5, v: 1 });
});

test('history stays bounded; earlier bars of the minute come without the bar itself', () => {
  const tracker = makeTracker('1h', true, historySize);
  const bars = Array.from({ length: 24 * 60 }, (_, i) => bar(at('2024-06-03T00:00Z') + i * 60 * minute, i));
  for (const source of bars) tracker.add(source, minute);
  // Of 1440 hourly bars the last is still forming; the cap drops the oldest of the 1439 closed
  // ones.
  expect(tracker.closed).toHaveLength(601);
  const last = tracker.closed.at(-1)!;
  expect(tracker.slotReference).toHaveLength(50);
  expect(tracker.slotReference?.at(-1)?.time).toBe(last.time - 24 * 60 * minute);
  expect(tracker.currentSlotReference?.at(-1)?.time).toBe(tracker.current!.time - 24 * 60 * minute);
});
