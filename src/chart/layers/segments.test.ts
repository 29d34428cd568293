/*
 * Checks that a line cut at the edge of the view counts candle time, not the closed weekend: 30 of
 * its 40 trading minutes pass before Sunday, so it enters at 100 + 0.75 × 40 = 130.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { candles } from './drawn-layers.fixture';
import { timeSegment } from './segments';

test('a line that began before the weekend enters the view where its candles had come', () => {
  const friday = Date.parse('2026-03-06T17:00-05:00');
  const sunday = Date.parse('2026-03-08T18:00-04:00');
  const from = { time: friday - 30 * minute, price: 100 };
  const to = { time: sunday + 10 * minute, price: 140 };
  expect(timeSegment(candles(sunday, Array(20).fill(120)), from, to)).toEqual([0, 130, 10, 140]);
});
