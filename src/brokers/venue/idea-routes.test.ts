/*
 * Checks when isQuoted lets an automatic order rest on a price: each case fills five clock
 * readings with one lead and stamps the last price `age` milliseconds before a fixed now, so the
 * real clock plays no part.
 */
import { expect, test } from 'vitest';
import { isQuoted } from './idea-routes';
import type { RelayScope } from './types';

test.each([
  ['a price of now under a slow clock', 60_000, 0, true],
  ['an old price under a slow clock', 60_000, 45_000, false],
  ['a price of now under a fast clock', -60_000, 60_000, true],
  ['an old price under a fast clock', -60_000, 105_000, false],
  ['a feed that is ten minutes late', -600_000, 600_000, false],
])('an automatic order and %s', (_, lead, age, mayRest) => {
  const now = 1_000_000;
  const clockReadings = { second: 0, leads: Array(5).fill(lead) };
  const state = { last: { price: 100, time: now - age }, clockReadings };
  expect(isQuoted({ state } as RelayScope, now)).toBe(mayRest);
});
