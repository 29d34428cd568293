/*
 * Checks when closed bars are enough to rebuild the reasons of a past moment, and how the next
 * stock opening is found. The cases share one Friday afternoon of five-minute bars; each changes
 * either the moment of asking or one detail of the bars, and mostly looks at whether any reasons
 * come back.
 */
import { expect, test } from 'vitest';
import { aggregateBars } from '../../market-time/candles/aggregation';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { testMinutes } from '../session/minutes.fixture';
import { nextHistoricalEquityOpen } from './past-openings';
import { reconstructConsensusArguments } from './reconstruct';

/**
 * A swing of 40 points either way on a slow rise of a tenth of a point a minute, so that prices
 * vary without chance.
 */
const wave = (index: number) => 21_000 + 40 * Math.sin(index / 17) + index / 10;

/** Bars of five minutes up to the close of a Friday. */
const minutes = testMinutes('2026-03-06T12:00-05:00', '2026-03-06T17:00-05:00', wave);
/**
 * 300 minutes make 60 bars: the last one takes minutes 295 to 299 and starts at 16:55.
 */
const friday: readonly Bar[] = Array.from({ length: 60 }, (_, index) => ({
  ...aggregateBars(minutes, 5 * index, 5 * index + 5)!,
  time: minutes[5 * index].time,
}));
/**
 * The fixed offset is winter time, so moments from Sunday's reopening on are written out with
 * their own.
 */
const at = (text: string) => Date.parse(`2026-03-${text}-05:00`);
const close = at('06T17:00');

const read = (asOf: number, bars = friday) =>
  reconstructConsensusArguments('5m', bars, { asOf, tickSize: 0.25 });
const change = (place: number, change: Partial<Bar>) =>
  friday.map((bar, index) => (index === place ? { ...bar, ...change } : bar));

test('reads only what had closed by then', () => {
  // The bar that began at 15:00 is still open at 15:02, so the newest one that counts ended at
  // 15:00.
  const asOf = at('06T15:02');
  const past = read(asOf);
  expect(past.length).toBeGreaterThan(10);
  expect(past).toEqual(
    read(
      asOf,
      friday.filter(({ time }) => time + 5 * minute <= asOf),
    ),
  );
});

// The Sunday opening is already on daylight time.
test.each([
  ['at the close', close, true],
  ['five minutes after it', close + 5 * minute, false],
  ['on Saturday', at('07T12:00'), false],
  ['just after the reopening', Date.parse('2026-03-08T18:02-04:00'), true],
  ['once a bar of Sunday is missing', Date.parse('2026-03-08T18:05-04:00'), false],
])('a Friday’s history %s', (_, asOf, isCurrent) => {
  // At 17:05 the age of the last bar equals the width of one, which is no longer below it, so a
  // bar would be missing.
  expect(read(asOf).length > 0).toBe(isCurrent);
});

test.each([
  ['twenty bars', friday.slice(-20), false],
  ['one more', friday.slice(-21), true],
  ['a hole near the end', friday.toSpliced(50, 1), false],
  ['a damaged bar near the end', change(50, { partial: true }), false],
  ['its whole copy beside it', [...change(50, { partial: true }), friday[50]], true],
  [
    'another contract before',
    friday.map((bar, i) => ({ ...bar, contractCode: i < 45 ? 'H6' : 'M6' })),
    false,
  ],
])('with %s', (_, bars, isEnough) => {
  expect(read(close, bars).length > 0).toBe(isEnough);
});

test('finds the next regular opening of a stock', () => {
  const monday = Date.parse('2026-03-09T09:30-04:00');
  expect(nextHistoricalEquityOpen(at('07T12:00'))).toBe(monday);
  // Monday is closed and Tuesday opens at minute 600, which is 10:00: one day and 30 minutes after
  // Monday's 09:30.
  const hours = { 20260309: 'closed' as never, 20260310: [[600, 960]] };
  expect(nextHistoricalEquityOpen(at('07T12:00'), hours)).toBe(monday + (1440 + 30) * minute);
});
