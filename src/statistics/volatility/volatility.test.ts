/*
 * Checks hourly volatility end to end through `historyVolatility`, with three sessions given out
 * of order. Each case names a selection and the expected side, bucket, count and points, covering
 * sessions, months, hours, trailing windows and wider candles.
 */
import { expect, test } from 'vitest';
import type { HourlyStatisticsRow } from '../../market-time/minute-file/globex-hours';
import { choose } from '../selection/selection.fixture';
import { historyVolatility } from './stored-volatility';

// Newest first, as daily bars may leave them.
const rows: HourlyStatisticsRow[] = [
  ['2024-02-01', 18, 110, 112, 90, 110],
  ['2024-01-30', 18, 100, 104, 99, 102, 19, 102, 108, 101, 105],
  ['2024-01-31', 18, 105, 106, 100, 101, 9, 101, 103, 95, 96],
];
const hour = (...values: number[]) => ({ filters: { hour: new Set(values) } });

// The January case joins two sessions: open 100, high 108, low 95, close 96, hence bear with 13
// points. With hours 9 and 19, February 1 has no prices left, so the window ending there is
// dropped and one remains.
test.each([
  ['sessions', choose(''), ['bull - 1 9', 'bear - 1 11', 'neutral - 1 22']],
  ['months', choose('', { group: 'month' }), ['bear 1 1 13', 'neutral 2 1 22']],
  ['hours', choose('', { group: 'hour', end: '2024-01-30' }), ['bull 18 1 5', 'bull 19 1 7']],
  ['windows by their last day', choose('2d', { group: 'weekday' }), ['bull 4 1 22', 'bear 3 1 13']],
  ['windows without an empty edge', choose('2d', hour(9, 19)), ['bear - 1 13']],
  ['candles by their start', choose('2h', { group: 'slot', ...hour(8) }), ['bear 840 1 8']],
])('side, bucket, count and points of %s', async (_, selection, expected) => {
  const { bySide, total, distribution } = await historyVolatility({ rows }, selection, () => {});
  const found = Object.entries(bySide).flatMap(([side, tallies]) =>
    [...tallies].map(([bucket, { count, points }]) => `${side} ${bucket ?? '-'} ${count} ${points}`),
  );
  expect(found).toEqual(expected);
  // Comparing totals with the number of lines works because every expected line counts a single
  // period.
  expect([total, distribution.total]).toEqual([expected.length, expected.length]);
});
