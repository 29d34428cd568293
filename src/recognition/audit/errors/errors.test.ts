/*
 * Tests the error metrics, the empirical bands and the comparison of windows on short lists of
 * errors whose results can be worked out by hand. withErrors turns each list into records, which
 * then go through the exported functions.
 */
import { expect, test } from 'vitest';
import { forecastAt, withErrors } from '../audit.fixture';
import { empiricalErrorBand, withBand } from './band';
import { errorMetrics } from './metrics';
import { forecastStability, rollingErrorSeries } from './windows';

const near = (value: number) => expect.closeTo(value, 9);
const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

test('the metrics are those of the textbook, over the outcomes known at the time', () => {
  const records = withErrors([3, -4, 1, 8, 500], { anchor: 9990 });
  // The asOf of the fourth target leaves 500 out, and the repeated first record counts once. The
  // squares 9, 16, 1 and 64 average 22.5.
  expect(errorMetrics([...records, records[0]], { asOf: records[3].targetTime })).toMatchObject({
    n: 4,
    mse: near(22.5),
    rmse: near(Math.sqrt(22.5)),
    mae: near(4),
    meanBias: near(2),
    sd: near(Math.sqrt(74 / 3)),
    median: 2,
    q05: near(-3.25),
    iqr: near(4.5),
    mad: near(3.5),
    baseline: { mse: near(162.5), skill: near(1 - 22.5 / 162.5) },
  });
  expect(rollingErrorSeries(records, 2)[1].rmse).toEqual(near(Math.sqrt(12.5)));
  // A record of another frame makes a second group; the two are not pooled, so n falls to 0.
  expect(errorMetrics([...records, forecastAt(90, 1, { frame: '5m' })])).toMatchObject({
    n: 0,
    groupCount: 2,
    eligibleN: 6,
  });
  expect(errorMetrics(withErrors(upTo(30))).meanBiasCI.upper).toBeCloseTo(
    15.5 + 2.04523 * Math.sqrt(77.5 / 30),
    3,
  );
});

test('a band needs thirty errors and follows the price', () => {
  expect(empiricalErrorBand(withErrors(upTo(29))).reason).toBe('30 observations passées complètes minimum.');
  // The 2.5 % quantile of 1 to 30 is 1.725; at a price of 20 000 it comes out doubled, as 3.45
  // points.
  expect(empiricalErrorBand(withErrors(upTo(30)), { anchor: 20_000, predicted: 20_000 })).toMatchObject({
    lower: near(20_003.45),
    upper: near(20_058.55),
  });
});

test('bands of 95 % cover about 95 % of independent errors', () => {
  let seed = 1;
  const records = withErrors(upTo(1500).map(() => ((seed = (seed * 48_271) % 2_147_483_647) % 1000) / 10));
  const { coverage } = errorMetrics(records.map(record => withBand(record, records)));
  // The first thirty records have too few errors before them for a band.
  expect(coverage.n).toBe(1470);
  expect(Math.abs(coverage.empirical! - 0.95)).toBeLessThan(0.02);
});

test.each([
  [[1, 1, 1], 'insufficient'],
  [[0, 0, 0, 0], 'stable'],
  [[0, 0, 1, 1], 'deteriorating'],
  [[10, 10, 12, 12], 'deteriorating'],
  [[10, 10, 11, 11], 'stable'],
  [[99, 10, 10, 8, 8], 'improving'],
])('errors %j are %s', (errors, status) => {
  // In the last case 99 lies before both windows, and 8 after 10 is a fall of exactly 20 %.
  expect(forecastStability(withErrors(errors), { window: 2 }).status).toBe(status);
});
