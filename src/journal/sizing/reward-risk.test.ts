/*
 * Checks the reward-to-risk test with its fallback for unknown choices, and the conversion of
 * chart units into minutes, including units that give undefined.
 */
import { expect, test } from 'vitest';
import { meetsRewardRisk, minimumRewardRisk, riskHorizonForUnit } from './reward-risk';

test('a trade meets the asked reward at the tick, for both sides, never without a risk', () => {
  expect(meetsRewardRisk({ entry: 100, stop: 99, target: 101.5 }, '1.5')).toBe(true);
  expect(meetsRewardRisk({ entry: 100, stop: 99.75, target: 100.25 }, 1.5)).toBe(false);
  expect(meetsRewardRisk({ entry: 100, stop: 100.3, target: 99.4 }, 2)).toBe(true);
  expect(meetsRewardRisk({ entry: 100, stop: 100, target: 110 }, 1)).toBe(false);
  // A comma makes "2,5" no number for JavaScript, so like undefined it falls back to 1.5.
  expect(['2', 3, '2,5', undefined].map(minimumRewardRisk)).toEqual([2, 3, 1.5, 1.5]);
});

test('only units of a known length look ahead', () => {
  const units = ['30s', 'last-30m', '4h', '1d', 'week', 'tick', 'last-2d', 'month'];
  expect(units.map(riskHorizonForUnit)).toEqual([
    0.5,
    30,
    240,
    1440,
    10_080,
    undefined,
    undefined,
    undefined,
  ]);
});
