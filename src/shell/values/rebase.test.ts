/*
 * Checks the three-way merge: each case changes one field, while the stored value already differs
 * from `before` by `4h`, `macro` and `sort`.
 */
import { expect, test } from 'vitest';
import { rebase } from './rebase';

const before = { units: ['1m', '5m'], weights: { news: 35, macro: 20 }, scope: 'all' };

test.each([
  ['a field', { ...before, scope: 'top' }],
  ['a row that goes and one that comes', { ...before, units: ['5m', '1h'] }],
  ['a field of a record in it', { ...before, weights: { news: 40, macro: 20 } }],
])('%s changes over what another window has stored', (_, after) => {
  const stored = { units: ['1m', '5m', '4h'], weights: { news: 35, macro: 10 }, scope: 'all', sort: 'time' };
  // Kept rows hold their order and new ones go last: without `1m` and with `1h`, the stored list
  // becomes `5m, 4h, 1h`.
  const both = {
    units: after.units === before.units ? stored.units : ['5m', '4h', '1h'],
    weights: { news: after.weights.news, macro: 10 },
    scope: after.scope,
    sort: 'time',
  };
  expect(rebase<object>(stored, before, after)).toEqual(both);
});
