/*
 * Checks the names, prices and order of the levels that journalVolumeLevels gives for one small
 * market. Its 1m, 5m and 1d series describe the same ten minutes with the same total volume of 59,
 * so the expected values can be worked out by hand. The cases then vary the live profile, the
 * replay clock and the bar's own mode.
 */
import { expect, test } from 'vitest';
import { minute } from '../time/clock';
import type { Bar, BarSeries } from '../types';
import { createSessionVolume } from './session-volume';
import { journalVolumeLevels } from './unit-volume-levels';

const open = Date.parse('2026-03-05T18:00-05:00');
const now = open + 10 * minute + 5000;
const series = (closed: Bar[], current?: Bar): BarSeries => ({ closed, current, revision: 0 });
const flat = (time: number, price: number, v: number, more: Partial<Bar> = {}): Bar => {
  return { time, o: price, h: price, l: price, c: price, v, ...more };
};
/**
 * The minute at 103 holds 50 of the 59, so an estimate over the whole session lands there.
 */
const minutes = Array.from({ length: 10 }, (_, i) => flat(open + i * minute, 100 + i, i === 3 ? 50 : 1));
const day = flat(open, 109, 59);
const market = {
  contract: { tickSize: 1 },
  series: new Map([
    ['1m', series(minutes)],
    ['5m', series([flat(open, 104, 54)], flat(open + 5 * minute, 109, 5))],
    ['1d', series([], day)],
  ]),
};
const read = (state: Parameters<typeof journalVolumeLevels>[0], key: string, includeMode = false) =>
  journalVolumeLevels(state, key, state?.series.get(key), now, includeMode).map(({ name, price }) => [
    name,
    price,
  ]);

test('the day trusts its live profile, and only while it is live', () => {
  const sessionVolume = createSessionVolume(1);
  // 107 differs from the 103 that the minutes give, so the price shows which source answered.
  sessionVolume.add(107, 5, now - 1000);
  const live = { ...market, sessionVolume };
  // The ten prices add up to 1045 (109 + 936) and 103 counts 49 more times: 6092 / 59 is about
  // 103.25.
  const average = (109 + 49 * 103 + 936) / 59;
  expect(read(live, '1d')[0]).toEqual(['POC', 107]);
  expect(read({ ...live, replayTime: now }, '1d')[0]).toEqual(['POC estimé', 103]);
  expect(read(market, '1d')).toEqual([
    ['POC estimé', 103],
    ['VWAP Globex', expect.closeTo(average, 1)],
  ]);
});

test('a unit reads only its own minutes, and says what it estimates', () => {
  // Minutes 105 to 109 tie at volume 1, so the lowest wins; the heavy 103 belongs to the bar
  // before.
  expect(read(market, '5m', true)).toEqual([
    ['POC estimé', 105],
    ['VWAP', 107],
    ['Mode estimé', 105],
  ]);
  const counted = flat(open + 5 * minute, 109, 5, { priceMode: { price: 108, count: 4 } });
  const source = { ...market, series: new Map(market.series).set('5m', series([], counted)) };
  expect(read(source, '5m', true).at(-1)).toEqual(['Mode', 108]);
});

test('nothing without a market, a bar or a known unit', () => {
  for (const [state, key] of [
    [undefined, '5m'],
    [market, '15m'],
  ] as const)
    expect(read(state, key)).toEqual([]);
  // A bar exists here, so only the unknown key empties the result.
  expect(journalVolumeLevels(market, 'nope', series(minutes), now)).toEqual([]);
});
