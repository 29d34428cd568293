/*
 * Checks how a neutral plan is placed within the range of a unit and what the latest bar says
 * about its bounds. The cases share one five-minute bar after fifty quiet ones, and change a
 * single trait at a time to reach another breakout status. Others cover how long a bar stays
 * current, which events let a side into the middle of a range, and when levels form a confluence
 * zone.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { rangePriceLocation } from '../range-location';
import type { RegimeShift } from '../readings/regime';
import type { JournalLevel, JournalRow } from '../types';
import { rangeEntryContext } from './entry-range';
import { commentaryConfluence } from './level-confluence';
import { commentaryRangePosition, currentRangeBar } from './range-position';

const interval = 300_000;
const start = Date.UTC(2025, 2, 4, 15);
const end = start + interval;
/**
 * The last of these bars ends exactly at start, and the steady volume of 100 makes the volume
 * ratios easy to read.
 */
const history: Bar[] = Array.from({ length: 50 }, (_, place) => ({
  time: start - (50 - place) * interval,
  o: 95,
  h: 96,
  l: 94,
  c: 95,
  v: 100,
}));

/** A unit whose last closed bar is the given one; the range runs from 90 to 100. */
function unit(bar: Partial<Bar>, fields: Partial<JournalRow> = {}): JournalRow {
  // By default the bar trades on both sides of the bound at 100 and closes two ticks beyond it on
  // high volume, which is a confirmed breakout.
  const last: Bar = { time: start, o: 99, h: 101, l: 98, c: 100.5, v: 250, ...bar };
  return {
    key: '5m',
    label: '5 min',
    levels: [],
    direction: 0,
    bar: last,
    rangeBounds: { high: 100, low: 90 },
    averageSource: { closed: [...history, last] },
    volumeRatio: 2.5,
    baseline: 50,
    ...fields,
  };
}

const neutral = { direction: 0 };
const options = { now: end + 1, tickSize: 0.25 };
/**
 * Moves the bar out of the closed ones, so that it is read as unfinished.
 */
const forming = (row: JournalRow): JournalRow => ({
  ...row,
  averageSource: { closed: history, current: row.bar },
});

test('divides a range into three equal zones', () => {
  // The thirds of 90 to 99 meet at 93 and 96, and both of these prices belong to the outer zones.
  // A range without height has no zones at all.
  const zones = [89.99, 90, 93, 93.01, 95.99, 96, 99, 99.01].map(
    price => rangePriceLocation(price, 90, 99)?.zone,
  );
  expect(zones).toEqual(['below', 'low', 'low', 'middle', 'middle', 'high', 'high', 'above']);
  expect(rangePriceLocation(95, 99, 99)).toBeUndefined();
});

test.each<[string, JournalRow, number, string | undefined, number?]>([
  ['closed beyond it', unit({}), 100.5, 'confirmed', 1],
  ['on twice the volume less a little', unit({}, { volumeRatio: 1.99 }), 100.5, 'weak-volume', 1],
  ['without volume', unit({}, { volumeRatio: undefined }), 100.5, 'missing-volume', 1],
  ['less than a tick beyond it', unit({}), 100.1, undefined],
  ['opened beyond it', unit({ o: 100.5, l: 100.25 }), 100.5, 'unconfirmed', 1],
  ['still forming', forming(unit({})), 100.5, 'forming', 1],
  ['back from one wick', unit({ c: 99 }), 99, 'reentered', 1],
  ['back from two wicks', unit({ l: 89, c: 99 }), 99, 'reentered', 0],
  ['with a trade from later', unit({ hTime: end + 5 }), 100.5, undefined],
])('a breakout: %s', (_, row, price, status, direction) => {
  // An unfinished bar has to be read before its end, the closed ones just after it.
  const now = row.averageSource?.current ? end - 1 : options.now;
  const reading = commentaryRangePosition(neutral, row, price, { ...options, now });
  expect(reading?.breakout?.status).toBe(status);
  expect(reading?.breakout?.direction).toBe(direction);
});

test('a closed bar speaks for one interval, a sliding one up to now', () => {
  // The bar counts from its end, inclusive, to one interval later, exclusive. Before that its
  // close isn't known yet, and afterwards a newer bar should have replaced it.
  expect(currentRangeBar(unit({}), end - 1)).toBeUndefined();
  expect(currentRangeBar(unit({}), end)).toMatchObject({ forming: false, end });
  expect(currentRangeBar(unit({}), end + interval)).toBeUndefined();
  const sliding = forming(unit({ endTime: start + 1000 }, { key: 'last-1h' }));
  expect(currentRangeBar(sliding, start + 1000)).toMatchObject({ forming: true });
});

test('only a neutral plan has a place in a range', () => {
  const row = unit({});
  expect(commentaryRangePosition({ direction: 1 }, row, 95, options)).toBeUndefined();
  // An undefined direction means too little history, not a neutral bias, so it gets no place
  // either.
  expect(commentaryRangePosition({}, row, 95, options)).toBeUndefined();
  const range = { high: 110, low: 80, key: '15m', label: '15 min' };
  // The range of the plan takes precedence over the row's own bounds of 90 to 100, and brings its
  // label along.
  expect(commentaryRangePosition({ direction: 0, range }, row, 95, options)).toMatchObject({
    low: 80,
    unit: '15 min',
    breakout: undefined,
  });
});

test('a retest on high volume lets its side into the middle of the range', () => {
  const breakout = { direction: 1, level: 95, breakIndex: 40, retestIndex: 50, time: 1, retestTime: start };
  const setups = {
    structure: {},
    orderBlocks: [],
    orderBlockReactions: [],
    breakout: { ...breakout, direction: 1 as const },
  };
  const read = (bar: Partial<Bar>, plan = {}) =>
    rangeEntryContext(neutral, { ...neutral, ...plan }, unit(bar, { setups }), 95, options.now, 0.25)!;
  // A volume of 200 is exactly twice the usual 100 and passes, while 199 doesn't. The row's
  // volumeRatio stays at 2.5 throughout, so the volume of the retest bar itself decides.
  expect(read({ v: 200 })).toMatchObject({
    low: 90,
    high: 100,
    confirmations: [{ side: 1, level: 95, confirmedAt: end, expiresAt: end + interval }],
  });
  expect(read({ v: 199 }).confirmations).toEqual([]);
  expect(read({ v: 200, partial: true }).confirmations).toEqual([]);

  const regimeShift = { active: true, phase: 'confirmed', direction: -1, level: 90, volumeRatio: 2 };
  const shift = { ...regimeShift, key: '1m', confirmedAt: end, expiresAt: end + 1 } as RegimeShift;
  // Zero volume rules out the retest, which leaves the regime break as the sole source of a side.
  // It expires at the very moment of reading and still counts; a conflict flagged on the plan
  // removes it.
  expect(read({ v: 0 }, { regimeShift: shift }).confirmations).toMatchObject([{ side: -1, level: 90 }]);
  expect(read({ v: 0 }, { regimeShift: shift, regimeConflict: true }).confirmations).toEqual([]);
});

test('a zone needs levels of several kinds close to the price', () => {
  const level = (price: number, family: string, key: string): JournalLevel => ({
    price,
    family,
    key,
    label: `${family} ${price}`,
  });
  // With these values the radius is 1 point, so 101 still belongs to the zone and 101.25 doesn't.
  const find = (...levels: JournalLevel[]) => commentaryConfluence(levels, 100, 0.25, 5);
  const averages = [level(100, 'SMA', '5m'), level(100.25, 'SMA', '15m')];
  expect(find(...averages, level(100.5, 'SMA', '1m'))).toBeUndefined();
  expect(find(...averages, level(101, 'Fibo', '5m'))).toMatchObject({ low: 100, high: 101, families: 2 });
  expect(find(...averages, level(101.25, 'Fibo', '5m'))).toBeUndefined();
  // Two families suffice only if they come from at least two units. Within a single unit a third
  // family is needed, which the last line adds.
  const sameUnit = [level(100, 'SMA', '5m'), level(100.25, 'SMA', '5m'), level(100.5, 'Fibo', '5m')];
  expect(find(...sameUnit)).toBeUndefined();
  expect(find(...sameUnit, level(100.5, 'Extrême', '5m'))).toMatchObject({ families: 3 });
});
