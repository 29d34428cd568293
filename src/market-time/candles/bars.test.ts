/*
 * Pins down how bars are cleaned, merged and built from trades, and which units the indicator rows
 * list. Much of it concerns ties: equal start times, equal highs and lows, and equally traded
 * prices each have a fixed winner. The expected values depend on the order in which bars or trades
 * are fed in, so reordering the inputs can change what a test proves.
 */
import { expect, test } from 'vitest';
import { minute } from '../time/clock';
import { frames, indicatorFrames, isMultiDay } from '../time/frames';
import type { Bar, BarSeries } from '../types';
import {
  addTick,
  displayPriceMode,
  mergeBars,
  mergeLiveExtremes,
  normalizeBars,
  recordPriceMode,
  trackExtremes,
} from './bars';
import { appendReplayBar } from './replay-bars';

/**
 * Flat bar with all four prices equal, so a test names only the field it is about.
 */
const bar = (time: number, c = 10, more: Partial<Bar> = {}): Bar => ({
  time,
  o: c,
  h: c,
  l: c,
  c,
  v: 1,
  ...more,
});

test('history rows: bad ones dropped, the last of equal starts kept, in order', () => {
  const row = { o: 2, h: 3, l: 1, c: 2, v: 5 };
  // The second and third rows name the same instant in two notations, so equality must be judged
  // on the parsed time. The later rows fail in turn through a high below the low, a negative
  // volume, a price given as text and an unreadable date.
  const rows = [
    { ...row, t: '2024-03-08T15:01:00Z' },
    { ...row, t: '2024-03-08T15:00:00Z' },
    { ...row, t: '2024-03-08T15:00:00+00:00', c: 3 },
    { ...row, t: '2024-03-08T15:02:00Z', h: 0.5 },
    { ...row, t: '2024-03-08T15:03:00Z', v: -1 },
    { ...row, t: '2024-03-08T15:04:00Z', o: '2' as unknown as number },
    { ...row, t: 'yesterday' },
  ];
  const first = Date.parse('2024-03-08T15:00Z');
  expect(normalizeBars(rows)).toEqual([
    { ...row, t: undefined, time: first, c: 3 },
    { ...row, t: undefined, time: first + minute },
  ]);
});

test('a merge keeps the known time of an unchanged extreme, and the newest bars', () => {
  const stored = [bar(1, 10, { hTime: 1.5 }), bar(2, 10, { hTime: 2.5 })];
  // Bar 1 comes back with the same high but no time for it, so 1.5 is kept while the new volume 9
  // is taken. Bar 2 has a higher high, and its time 2.7 replaces 2.5.
  const merged = mergeBars(stored, [bar(3), bar(2, 10, { h: 11, hTime: 2.7 }), bar(1, 10, { v: 9 })]);
  expect(merged.map(({ time, hTime, v }) => [time, hTime, v])).toEqual([
    [1, 1.5, 9],
    [2, 2.7, 1],
    [3, undefined, 1],
  ]);
  expect(mergeBars([bar(5), bar(3)], [bar(4)]).map(({ time }) => time)).toEqual([3, 4, 5]);
  // 430 stored bars and a new one make 431; the oldest 11 go, which leaves 420.
  const long = Array.from({ length: 430 }, (_, time) => bar(time));
  expect(mergeBars(long, [bar(430)]).map(({ time }) => time)).toEqual(
    long
      .slice(11)
      .map(b => b.time)
      .concat(430),
  );
});

test('extremes of live trades survive a refresh and keep their earliest time', () => {
  const refreshed = bar(1, 100);
  // The live high 101 beats the refreshed 100 and brings its time along. The lows are equal, so
  // only the missing time 4 is filled in.
  mergeLiveExtremes(refreshed, bar(1, 100, { h: 101, hTime: 5, lTime: 4 }));
  expect(refreshed).toMatchObject({ h: 101, hTime: 5, l: 100, lTime: 4 });
  trackExtremes(refreshed, 101, 3);
  trackExtremes(refreshed, 101, 9);
  expect(refreshed.hTime).toBe(3);
});

test('the 100th trade closes a tick bar, whose mode takes the lower of equally traded prices', () => {
  const series: Pick<BarSeries, 'current'> = {};
  const full = Array.from({ length: 100 }, (_, index) =>
    addTick(series, { price: index % 2 ? 10 : 11, volume: 2, time: index }),
  );
  // `indexOf` also proves that no earlier trade reported a full bar.
  expect(full.indexOf(true)).toBe(99);
  // Each price is traded 50 times with volume 2, so the value is 50 × 11 × 2 + 50 × 10 × 2 = 2100.
  // The mode counts trades, not volume.
  expect(series.current).toMatchObject({
    o: 11,
    v: 200,
    count: 100,
    endTime: 99,
    tradeValue: 2100,
    priceMode: { price: 10, count: 50 },
  });
  const scratch: Pick<Bar, 'priceMode'> = {};
  // After three trades 11 leads with 2; the fourth brings 10 level, and the lower price must take
  // the lead back.
  for (const price of [10, 11, 11, 10]) recordPriceMode(scratch, price);
  expect(scratch.priceMode).toEqual({ price: 10, count: 2 });
});

test('a bar without trades has its mode estimated from minute closes, the forming minute counted once', () => {
  const closed = [10, 11, 11, 12].map((c, index) => bar(index * minute, c));
  const fiveMinutes = frames.find(({ key }) => key === '5m')!;
  // Minute 4 is present both closed at 11 and forming at 10. With the forming one alone, 10 and 11
  // stand at two each and the lower wins; counting both would give 11 three closes.
  const series = { closed: [...closed, bar(4 * minute, 11)], current: bar(4 * minute, 10) };
  expect(displayPriceMode(bar(0), fiveMinutes, series)).toEqual({ price: 10, count: 2, estimated: true });
});

test('replayed bars fold into their bucket; an equal extreme keeps the earlier time', () => {
  const candles: Bar[] = [];
  const bars = [bar(61, 10), bar(62, 12), bar(63, 12), bar(64, 9), bar(120, 9)];
  // Times 61 to 64 fall into bucket 60, while 120 opens its own. The high 12 is reached at 62 and
  // again at 63, and the first time stays.
  for (const next of bars) appendReplayBar(candles, next, time => Math.floor(time / 60) * 60);
  expect(candles).toEqual([
    { time: 60, o: 10, h: 12, l: 9, c: 9, v: 4, hTime: 62, lTime: 64 },
    { time: 120, o: 9, h: 9, l: 9, c: 9, v: 1, hTime: 120, lTime: 120 },
  ]);
});

test('the indicator rows put each rolling unit after its twin; a replay unit is no multi-day one', () => {
  expect(indicatorFrames.map(({ key }) => key).join(' ')).toBe(
    'tick 5s 10s 15s 30s 1m 5m 15m 30m last-30m 1h last-1h 2h last-2h 4h last-4h 1d ' +
      'last-2d last-3d last-5d week two-weeks last-2-weeks month last-month',
  );
  // These are the eight units listed after `1d`; the single day itself is not among them.
  expect(indicatorFrames.filter(isMultiDay)).toHaveLength(8);
  // A numeric `period` marks a replay unit, unlike the named periods of calendar units.
  expect(isMultiDay({ period: minute })).toBe(false);
});
