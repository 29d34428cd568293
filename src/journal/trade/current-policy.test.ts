/*
 * Checks that a quote's age is measured on the market's clock, with `ownRule` in place of the
 * order policy.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { currentJournalEntryPolicy } from './current-policy';
import type { EntryOrder } from './types';

const clock = 1_000_000;

// A quote may lead by 1000 ms and be 15 000 ms old. The last is 16 000 ms old to the market,
// though 11 000 to `clock`.
test.each([
  [0, 20, true],
  [0, 1500, false],
  [5000, 5200, true],
  [-5000, -4800, true],
  [5000, -11_000, false],
])('with the market %d ms ahead, a quote dated %d ms ahead is fresh: %s', (skew, lead, allowed) => {
  const state = {
    last: { price: 101, time: clock + lead },
    clockReadings: { leads: Array(5).fill(skew) },
  } as unknown as MarketState;
  const snapshot = { state, asOf: clock, live: true, supports: [], resistances: [], wicks: [] };
  const ownRule = () => ({ allowed: true, entry: 100 }) as EntryOrder;
  const policy = currentJournalEntryPolicy(snapshot, { side: 1, durationMs: 60_000 }, state, clock, ownRule);
  expect(policy.allowed).toBe(allowed);
});
