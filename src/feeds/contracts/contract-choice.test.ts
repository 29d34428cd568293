/*
 * Pins down how a contract is listed, chosen and named, using a handful of invented expiries. The
 * cases compare by identity, so a function has to return the very contract it was given and not a
 * copy.
 */
import { expect, test } from 'vitest';
import type { Contract } from '../types';
import { availableContracts, contractDisplayName, heldExpiry, selectContract } from './contract-choice';

const contract = (name: string, symbolId?: string, activeContract = false): Contract => ({
  id: `CON.${name}`,
  name,
  symbolId,
  activeContract,
  tickSize: 0.25,
  tickValue: 0.5,
});
const oldMicro = contract('MNQH6', 'F.US.MNQ');
/**
 * The active expiry of the same product as `oldMicro`; the mini below has no active expiry at all,
 * which several cases depend on.
 */
const micro = contract('MNQM6', 'F.US.MNQ', true);
const oldMini = contract('NQH6', 'F.US.ENQ');
const gold = contract('GCQ6', 'F.US.GC', true);

test('favourites of a product come first, then names in numeric order', () => {
  // The null entry and the one without a name must vanish, and A9 comes before A10 although plain
  // text order would reverse them.
  const catalogue = [contract('A10'), contract('A9'), null, contract(''), oldMicro, micro];
  expect(availableContracts(catalogue, new Set(['F.US.MNQ'])).map(({ name }) => name)).toEqual([
    'MNQH6',
    'MNQM6',
    'A9',
    'A10',
  ]);
});

// A product, by short name or symbol id, leads to its single open expiry. Two open expiries are
// ambiguous, and a choice of one exact contract is left alone.
test.each([
  ['MNQ', [oldMicro], oldMicro],
  ['F.US.MNQ', [oldMicro], oldMicro],
  ['MNQ', [oldMicro, micro], undefined],
  ['MNQ', [oldMini], undefined],
  [micro.id, [oldMicro], undefined],
])('the choice %s goes back to the expiry of an open position', (preference, open, expected) => {
  const contracts = [oldMicro, micro, oldMini];
  const ids = open.map(({ id }) => id);
  expect(heldExpiry(contracts, preference, micro, ids)).toBe(expected);
});

// A known product without an active expiry gives nothing rather than another product. Only a
// choice that matches nothing falls back, first to an active contract, then to the first of the
// list.
test.each([
  ['MNQ', [oldMicro, micro], micro],
  ['NQ', [oldMini, micro], undefined],
  ['F.US.ENQ', [oldMini, micro], undefined],
  [gold.id, [micro, gold], gold],
  ['F.US.GC', [micro, gold], gold],
  ['gone', [oldMini, micro], micro],
  ['gone', [oldMini, oldMicro], oldMini],
  ['gone', [], undefined],
])('the choice %s', (preference, contracts, expected) => {
  expect(selectContract(contracts, preference)).toBe(expected);
});

test('a product is named as the trader knows it', () => {
  expect(contractDisplayName(oldMini)).toBe('E-mini Nasdaq-100');
  expect(contractDisplayName({ description: ' Or ' })).toBe('Or');
  expect(contractDisplayName()).toBe('');
});
