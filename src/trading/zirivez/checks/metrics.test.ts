/*
 * Checks that a position which has closed isn't still counted as open while the lists lag behind.
 * The first test plays this through the fixture's broker, with late, shuffled or lost events; the
 * second gives contractsOpen a listed position and executions directly.
 */
import { expect, test } from 'vitest';
import type { ZirivezPosition, ZirivezTrade } from '../../types';
import { first, openTrading, pass } from '../trading.fixture';
import { contractsOpen } from './metrics';

const limits = {
  daily: { daily: { value: 60, unit: 'usd' } },
  maximum: { maximum: { value: 60, unit: 'usd' }, reference: 50_000, referenceSource: 'account' },
} as const;

test.each([
  ['daily', {}],
  ['maximum', {}],
  ['daily', { eventSpread: 500, shuffleEvents: true }],
  ['maximum', { eventSpread: 500, shuffleEvents: true }],
  ['maximum', { loseEvents: true }],
] as const)(
  'late lists don’t let a stopped position reach the %s limit twice, with %o',
  async (limit, fault) => {
    const t = await openTrading();
    t.broker.setAccount(first, { balance: 50_000 });
    await pass(5000);
    await t.setRisk(limits[limit]);
    await t.enter({ sl: 80 });
    t.faults.set({ broker: { listLag: 1500, ...fault } });
    // The stop takes the position off at once, but the lists go on showing it for 1500 ms. Its
    // loss must not count both as booked and as still open.
    t.broker.moveBy(-20, true);
    await pass(15_000);
    // No closeContract was written and no reason is given, so the limit was never taken as
    // reached.
    expect([t.broker.quantity(first), t.writes('closeContract'), t.view().risk?.reason]).toEqual([0, [], '']);
    t.end();
  },
);

const second = 1000;
const position = { contractId: 'MNQ', type: 1, size: 2, creationTimestamp: new Date(0).toISOString() };
/** Executions of so many contracts, one after the other each second from the position's first on. */
const fills = (...sizes: number[]) =>
  sizes.map((size, index) => ({
    id: index,
    contractId: 'MNQ',
    side: size > 0 ? 0 : 1,
    size: Math.abs(size),
    creationTimestamp: new Date(index * second).toISOString(),
  }));

// The list says 2 in each row; the numbers are the seconds at which it is asked and the contracts
// expected. The fill of 0 only moves the sale to second 1: at 5 it is recent and leaves 2 - 1 = 1,
// at 50 the list counts as knowing it and 2 stands.
test.each<[string, ReturnType<typeof fills>, number, number]>([
  ['none of them closed', fills(2), 5, 2],
  ['one is closed', fills(2, -1), 5, 1],
  ['one of three was closed and the list knows it', fills(3, -1), 5, 2],
  ['all are closed', fills(1, 1, -2), 5, 0],
  ['all are closed and as many bought again', fills(2, -2, 2), 5, 0],
  ['an entry isn’t known yet', fills(1), 5, 2],
  ['the position is of the day before and one was closed a moment ago', fills(0, -1), 5, 1],
  ['the position is of the day before and one was closed long ago', fills(0, -1), 50, 2],
])('of two listed contracts, when %s', (_, executions, seconds, open) => {
  const held = contractsOpen(position as ZirivezPosition, executions as ZirivezTrade[], seconds * second);
  expect(held).toBe(open);
});
