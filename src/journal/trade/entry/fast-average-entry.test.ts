/*
 * Checks the pullback reading on sixty synthetic one-minute bars whose averages can be worked out
 * by hand, then the length of a day trade around the futures close. One helper reads the rise or
 * its mirror image at the moment the last bar closes, and the tests vary prices, bars and settings
 * from there.
 */
import { expect, test } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { dailyTradeSelection, journalTradeDurationMs } from '../durations';
import { type FastAverageRequest, fastAverageEntry } from './fast-average-entry';

/** A calm rise whose bars all dip into their fast averages and close above them. */
const rising: Bar[] = Array.from({ length: 60 }, (_, place) => {
  const o = 100 + place / 10;
  return { time: place * minute, o, h: o + 0.2, l: o - 0.6, c: o + 0.1 };
});
/**
 * Mirroring around 200 swaps the extremes, so the old low has to feed the new high.
 */
const falling = rising.map(({ time, o, h, l, c }) => ({
  time,
  o: 200 - o,
  h: 200 - l,
  l: 200 - h,
  c: 200 - c,
}));
const asOf = 60 * minute;
const read = (bars: Bar[], change: Partial<FastAverageRequest> = {}) =>
  fastAverageEntry(bars, {
    side: 1,
    strong: true,
    price: 106,
    tickSize: 0.01,
    frameMs: minute,
    asOf,
    ...change,
  });

test('a rejected pullback gives a trigger beyond its bar, and never an order by itself', () => {
  const waiting = read(rising);
  expect(waiting).toMatchObject({
    state: 'confirmed',
    confirmedAt: asOf,
    count: 60,
    aligned20: true,
    priorAligned: true,
    candidate: { triggerPrice: 106.11, triggerReached: false, entry: 106.11 },
  });
  expect(read(rising, { price: 106.11 }).candidate).toMatchObject({ triggerReached: true, entry: 106.11 });
  expect(read(falling, { side: -1, price: 94 })).toMatchObject({
    state: 'confirmed',
    candidate: { triggerPrice: 93.89, triggerReached: false },
  });
  // The bar before the last closes at 105.9, and a nine-bar average of a steady 0.1 rise lags by
  // four bars, which puts the zone's high at 105.5.
  const tested = waiting.available && waiting.testedZone.high;
  expect(tested).toBeCloseTo(105.5);
});

test('the state follows the price', () => {
  // The current zone is about 105.55 to 105.6 and the ATR 0.8. So 106.5 lies 0.9 past the zone
  // where 0.6 is allowed, and 105.4 lies 0.15 under it where 0.08 is.
  const states = [106.5, 105.5, 105.4, 104.5].map(price => read(rising, { price }).state);
  expect(states).toEqual(['extended', 'confirmed', 'waiting', 'misaligned']);
  const last = rising[59];
  const lost = [...rising.slice(0, 59), { ...last, l: 103, c: 103.5 }];
  expect(read(lost, { price: 103.5 }).state).toBe('broken');
  const untouched = [...rising.slice(0, 59), { ...last, l: 105.9 }];
  expect(read(untouched).state).toBe('waiting');
  expect(read(untouched, { price: 105.7 }).state).toBe('approach');
});

test('only continuous closed bars known at the time are read', () => {
  const before = read(rising);
  expect(read([...rising, { ...rising[0], time: asOf }])).toEqual(before);
  const forming = { ...rising[59], time: asOf - 1000, endTime: asOf + 59_000, forming: true };
  expect(read([...rising, forming])).toEqual(before);

  // The first case drops 11 bars; the others break the run between places 12 and 13 and leave 47.
  const counts = [
    rising.slice(11),
    rising.filter((_, place) => place !== 12),
    rising.map((bar, place) => (place === 12 ? { ...bar, endTime: bar.time + 30_000 } : bar)),
    rising.map((bar, place) => ({ ...bar, contractCode: place < 13 ? 'U5' : 'Z5' })),
  ].map(bars => read(bars).text.match(/(\d+)\/50/)?.[1]);
  expect(counts).toEqual(['49', '47', '47', '47']);
  expect(read(rising, { asOf: asOf + 2 * minute + 1 }).text).toMatch('trop anciennes');
  expect(read(rising, { strong: false })).toMatchObject({ available: false, active: false });
});

test('a trade of the day lasts until the futures close', () => {
  const durationAt = (clock: string) =>
    journalTradeDurationMs(dailyTradeSelection, Date.parse(`2025-03-04T${clock}-05:00`)) / minute;
  // Whole minutes up to 17:00 count: 110 seconds give 1 and 30 give 0. At 18:00 the next close is
  // 23 hours away.
  expect(['16:58:10', '16:59:30', '17:30:00', '18:00:00'].map(durationAt)).toEqual([1, 0, 0, 1380]);
});
