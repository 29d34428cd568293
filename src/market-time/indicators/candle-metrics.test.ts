/*
 * Pins the numbers behind the candle readings with small hand-made bars: ratios to the usual
 * candle, the place of the close, streaks and the rolling window. Expected values are worked out
 * by hand, and the edge cases are those where a reading gives null, clamps or meets a tie.
 */
import { expect, test } from 'vitest';
import { minute } from '../time/clock';
import type { Bar } from '../types';
import { candleMetrics, candleStreak, rangePosition, rollingWindow, trendConsensus } from './candle-metrics';

/**
 * High and low default to the ends of the body, so the range is the distance from open to close
 * unless `more` overrides it.
 */
const bar = (time: number, o: number, c: number, more: Partial<Bar> = {}): Bar => ({
  time,
  o,
  h: Math.max(o, c),
  l: Math.min(o, c),
  c,
  v: 10,
  ...more,
});

test('a candle is compared with the 50 closed ones before it', () => {
  const closed = Array.from({ length: 50 }, (_, i) => bar(i, 100, 102));
  const last = bar(50, 200, 196, { v: 15 });
  // The closed bars have a range of 2 and a volume of 10: 4 / 2 = 2 and 15 / 10 = 1.5. The change
  // is -4 on an open of 200, or -2 %.
  const expected = { range: 4, change: -4, rangePct: 2, changePct: -2, rangeRatio: 2, volumeRatio: 1.5 };
  expect(candleMetrics(closed, last, true)).toMatchObject(expected);
  expect(candleMetrics([...closed, last], last, false)).toMatchObject(expected);
  // The last closed bar has 49 bars before it, one short of the minimum.
  expect(candleMetrics(closed, closed[49], false)).toMatchObject({ rangeRatio: null, volumeRatio: null });
  const still = closed.map(({ time }) => bar(time, 100, 100));
  expect(candleMetrics(still, last, true)).toMatchObject({ rangeRatio: null, volumeRatio: 1.5 });
});

test('the place of the close in its range tells a trend', () => {
  expect([50, 100, 120, 30].map(c => rangePosition({ h: 100, l: 50, c }))).toEqual([0, 100, 100, 0]);
  expect(rangePosition({ h: 50, l: 50, c: 50 })).toBeNull();
  // The distance from 50 decides: 10 is still a range, 10.5 is weak, 25 is plain and 40 is strong.
  expect([60, 60.5, 25, 10, 95].map(position => trendConsensus(position)?.label)).toEqual([
    'Range',
    'Weak Bull',
    'Bear',
    'Strong Bear',
    'Strong Bull',
  ]);
  expect(trendConsensus(60)?.detail).toBe(
    'Clôture à 60.00 % du range H–L · 0 % = plus bas · 100 % = plus haut',
  );
});

test('a streak counts the forming candle and ends at the first other one', () => {
  const closed = [bar(0, 1, 2), bar(1, 2, 1), bar(2, 1, 2), bar(3, 2, 3)];
  expect(candleStreak(closed)).toEqual({ direction: 1, count: 2, capped: false });
  expect(candleStreak(closed, bar(4, 3, 4))).toEqual({ direction: 1, count: 3, capped: false });
  expect(candleStreak(closed, bar(4, 3, 3))).toEqual({ direction: 0, count: 0, capped: false });
  // Both closed bars rose, so the streak uses up the list: 2 + 1 forming = 3, and capped.
  expect(candleStreak(closed.slice(2), bar(4, 3, 4))).toEqual({ direction: 1, count: 3, capped: true });
  expect(candleStreak([])).toBeNull();
});

test('a rolling window holds the current minute and those before it', () => {
  const sessionMinutes = Array.from({ length: 10 }, (_, i) => bar(i * minute, 10 + i, 10 + i, { hTime: i }));
  // Equal highs in minutes 5 and 6: the earlier one must be reported.
  sessionMinutes[5].h = 30;
  sessionMinutes[6].h = 30;
  // Takes the place of session minute 9, so the volume is 5 × 10 + 1 = 51.
  const current = bar(9 * minute, 19, 5, { v: 1 });
  expect(rollingWindow({ sessionMinutes, current }, 5, 9.5 * minute)).toEqual({
    start: 4 * minute,
    endMinute: 9 * minute,
    bar: { time: 4 * minute, o: 14, h: 30, l: 5, c: 5, v: 51, hTime: 5, lTime: undefined },
    extremeMinutes: { hMinute: 5 * minute, lMinute: 9 * minute },
  });
  expect(rollingWindow({ sessionMinutes }, 5, 60 * minute)).toEqual({
    start: 55 * minute,
    endMinute: 60 * minute,
  });
});
