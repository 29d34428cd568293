/*
 * Checks which candles `chartBars` picks from the archive, the closed list and the forming bar,
 * and which names and prices the level functions give. The bars are told apart by small start
 * times, and they share one price range so that the expected levels can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { frames, multiDayFrames, rollingFrames } from '../market-time/time/frames';
import type { Bar, ChartLevel } from '../market-time/types';
import { chartBars, dayLevels, defaultDayKinds, unitLevels } from './chart-data';

const bar = (time: number, more: Partial<Bar> = {}): Bar => ({
  time,
  o: 100,
  h: 110,
  l: 90,
  c: 105,
  ...more,
});
const bars = (...times: number[]) => times.map(time => bar(time));
/**
 * Bar 3 stands in both the archive and the closed list, bar 5 in both the closed list and
 * `current`; neither may appear twice.
 */
const live = { closed: bars(3, 4, 5), current: bar(5, { c: 101 }), chartArchive: bars(1, 2, 3) };
const replay = { closed: bars(3, 4, 5), current: bar(6), chartArchive: bars(1, 2), replay: true };

// The columns are name, series, count, end time and expected starts. With count 3 and end 3, the
// forming bar 5 falls away, the closed list gives only 3, and the archive adds 1 and 2.
test.each([
  ['all, the forming bar once', live, undefined, undefined, [1, 2, 3, 4, 5]],
  ['the last three', live, 3, undefined, [3, 4, 5]],
  ['a look back into the archive', live, 3, 3, [1, 2, 3]],
  ['before everything', live, 3, 0, []],
  ['a replay, without the archive', replay, 10, undefined, [3, 4, 5, 6]],
  ['a replay up to its forming bar', replay, 3, 6, [4, 5, 6]],
  ['a replay, looking back', replay, 2, 5, [4, 5]],
  ['no series', undefined, 3, undefined, []],
])('%s', (_, series, count, endTime, times) => {
  expect(chartBars(series, count, endTime).map(({ time }) => time)).toEqual(times);
});

test('the forming bar replaces its older state, but two 100-tick candles of one millisecond both stay', () => {
  expect(chartBars(live).at(-1)).toBe(live.current);
  const ticks = { closed: bars(3, 5), current: bar(5, { tradeValue: 10 }) };
  // A `tradeValue` on the forming bar marks a 100-tick candle, so the closed bar at 5 is not taken
  // for its older state.
  expect(chartBars(ticks)).toEqual([...ticks.closed, ticks.current]);
});

test('the levels of the day and the units carry the names of the price axis', () => {
  const noMode = () => undefined;
  const tags = (levels: ChartLevel[]) =>
    levels.map(({ tag, price }) => `${tag} ${price}`.replaceAll('\u00a0', ' '));
  expect(tags(dayLevels(bar(0), defaultDayKinds, noMode))).toEqual([
    'HOD 110',
    'LOD 90',
    '23,6 % 105.28',
    '38,2 % 102.36',
    '50 % 100',
    '61,8 % 97.64',
    '78,6 % 94.28',
  ]);
  expect(dayLevels(bar(0), [], noMode)).toEqual([]);
  // Open and close are equal, so the candle has no direction to measure from and yields no
  // Fibonacci level.
  const doji = bar(0, { c: 100 });
  expect(tags(dayLevels(doji, ['Fibo', 'Open'], noMode))).toEqual(['O 1j 100']);

  const unit = (key: string) =>
    [...frames, ...rollingFrames, ...multiDayFrames].find(frame => frame.key === key)!;
  const source = (key: string) => ({ frame: unit(key), bar: bar(0), kinds: ['High / Low'] });
  // No source chooses a POC among its kinds: the first one shows it just because it carries one.
  const levelSources = [
    { ...source('last-30m'), poc: { price: 101, estimated: true } },
    source('tick'),
    source('last-3d'),
    source('week'),
  ];
  expect(tags(unitLevels(levelSources, noMode))).toEqual([
    'POC≈ 0.5hg 101',
    ...['0.5hg', '100t', '3Jg', '1S'].flatMap(short => [`H ${short} 110`, `L ${short} 90`]),
  ]);
});
