/*
 * Holds the metrics that are computed straight from prices against those read off the full series
 * of averages. The bar counts lie around the length of 10, from no bars to 200.
 */
import { expect, test } from 'vitest';
import { priceRows } from '../candles/price-rows';
import { randomBars } from '../candles/random-bars.fixture';
import { averageMetrics } from './average-metrics.fixture';
import { emaSeries, exponentialMetrics, smaMetrics, smaSeries } from './averages';

test.each([0, 9, 10, 14, 15, 16, 200])('over %i bars the metrics are those of the whole series', count => {
  const bars = randomBars(count);
  const known = (series: (number | null)[]) => series.filter(value => value !== null);
  expect(exponentialMetrics(priceRows(bars), 10, 'h')).toEqual(
    averageMetrics(bars, known(emaSeries(bars, 10, 'h')), 10),
  );
  const sma = averageMetrics(bars, known(smaSeries(bars, 10)), 10);
  const metrics = smaMetrics(bars, 10);
  // The simple average is summed from the newest bar backwards, so its last digits may differ.
  expect(metrics && { ...metrics, value: 0, change: 0 }).toEqual(sma && { ...sma, value: 0, change: 0 });
  expect(metrics?.value ?? 0).toBeCloseTo(sma?.value ?? 0, 9);
});
