/*
 * Checks how daily and maximum limits reduce the cushion, and that an unknown figure gives
 * undefined instead of a number.
 */
import { expect, test } from 'vitest';
import type { FullRiskState } from '../risk/types';
import { limitedIdeaCushion } from './idea-cushion';

// With a daily limit of 100 and a result of -40, 60 is left, which is less than the cushion of
// 98,400.
test.each<[string, Partial<FullRiskState>, number | undefined]>([
  ['no limit', { dailyPnl: undefined }, 98_400],
  ['a daily limit', { daily: 100, dailyPnl: -40 }, 60],
  ['a daily limit behind an absent relay', { daily: 100, dailyPnl: -40, ready: false }, 60],
  ['a daily limit without a result', { daily: 100, dailyPnl: undefined, ready: false }, undefined],
  ['a limit in percent of an unknown balance', { maximum: Number.NaN, ready: false }, undefined],
])('what may still be lost under %s', (_, change, left) => {
  const risk = { ready: true, daily: 0, maximum: 0, totalPnl: 0, ...change } as FullRiskState;
  expect(limitedIdeaCushion(98_400, risk)).toBe(left);
});
