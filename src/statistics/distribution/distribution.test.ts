/*
 * Checks the measures, bins and extremes of both sides, with zeros alone, a single value and more
 * values than one chunk holds.
 */
import { expect, test } from 'vitest';
import { variationDistribution } from './distribution';

const of = (...values: number[]) =>
  variationDistribution(values.map((value, at) => ({ date: `${at}`, value })));

test('each side has its own measures, an area of 1 and its five first extremes', () => {
  // NaN is skipped and -0 counts as a zero: 6 values above, 2 below and 2 neutral make 10.
  const { groups, width, neutral, total } = of(1, 2, 3, 4, 10, 1, -0, Number.NaN, -1, -3, 0);
  expect([neutral, total]).toEqual([2, 10]);
  expect(groups.bull).toMatchObject({ count: 6, mean: 3.5, median: 2.5 });
  expect(groups.bear).toMatchObject({ mean: -2, sd: 1, extremes: [{ value: -3 }, { value: -1 }] });
  // The second 1 only equals the weakest of the five kept, so it doesn't replace the first.
  expect(groups.bull!.extremes.map(({ date }) => date)).toEqual(['4', '3', '2', '1', '0']);
  expect(groups.bear!.mode).toBeLessThan(0);
  for (const { bars } of Object.values(groups)) expect(bars.reduce((a, b) => a + b) * width).toBeCloseTo(1);
});

test('zeros alone draw nothing, and a single value lies in the last bin', () => {
  // Without a spread the range is taken as 2, with one bin on either side of zero.
  expect(of(0, 0)).toEqual({
    lower: -2 / 22,
    upper: 2 / 22,
    width: 2 / 22,
    neutral: 2,
    total: 2,
    groups: {},
  });
  const { bull } = of(11).groups;
  // The bins are 0.5 wide and 11 lies on the upper edge, so it is put back into the last bin, with
  // a height of 1 / 0.5 = 2.
  expect(bull!.bars.at(-1)).toBe(2);
  expect(bull!.mode).toBeCloseTo(11, 0);
});

test('values beyond one chunk are all counted', () => {
  const samples = Array.from({ length: 70_001 }, (_, at) => ({ value: at + 1 }));
  // The unused rest of the second chunk must stay out, or its zeros would pull the median down.
  expect(variationDistribution(samples).groups.bull).toMatchObject({ mean: 35_001, median: 35_001 });
});
