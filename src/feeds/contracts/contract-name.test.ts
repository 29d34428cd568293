/*
 * Covers a listed id, an expired sibling, a product with no listed expiry and an id without a
 * date.
 */
import { expect, test } from 'vitest';
import { contractNameOf } from './contract-name';

test.each([
  ['CON.F.US.ENQ.M26', 'NQM6'],
  ['CON.F.US.ENQ.Z25', 'NQZ5'],
  ['CON.F.US.MNQ.H26', 'MNQH6'],
  ['other', 'other'],
])('%s is called %s', (id, name) => {
  expect(contractNameOf(id, [{ id: 'CON.F.US.ENQ.M26', name: 'NQM6' }])).toBe(name);
});
