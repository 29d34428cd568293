/*
 * Checks what the ticket functions say and permit for an account that is long 2 at 100 with three
 * working orders. The tests spread small changes over that one view, so a case shows which flag
 * decides. In the fixture's contract, one point on one contract is worth 20.
 */
import { expect, test } from 'vitest';
import type { ZirivezOrder } from '../../types';
import type { BrokerView } from '../../zirivez/types';
import { ladderMarket, now } from '../market.fixture';
import { maySendMarket, openPnl, orderLines, ticketActions, ticketStatus } from './zirivez-texts';

const owner = { accountId: 1, contractId: 'NQ' };
const limit = (id: number, side: number, size: number, limitPrice: number): ZirivezOrder => ({
  ...owner,
  id,
  type: 1,
  side,
  size,
  limitPrice,
});
const long: BrokerView = {
  token: 't',
  contract: ladderMarket().contract!,
  account: { id: 1, name: 'EVAL', canTrade: true },
  position: { ...owner, id: 5, type: 1, size: 2, averagePrice: 100 },
  orders: [limit(1, 1, 1, 110), limit(2, 0, 1, 90), limit(3, 1, 3, 120)],
  tradePrice: 99,
  tradeTime: now,
  maybeOpen: false,
  hasPlaced: false,
  localExitRequested: false,
  stale: false,
  pending: false,
  closing: false,
  positionClosed: false,
  canSend: true,
  canProtect: true,
  canClose: true,
};

// Order 1 sells 1 of the 2 held at 110: (110 - 100) × 1 × 20 = 200. Order 2 buys, which is no exit
// from a long, and order 3 would sell 3 where 2 are held.
test('only an exit that the position covers shows a result, and the open result needs a fresh price', () => {
  expect(orderLines(long).map(({ text }) => text.match(/exécuté (\S+)/)?.[1])).toEqual([
    '200,00',
    undefined,
    undefined,
  ]);
  // Two contracts one point under the entry give -40. An age of exactly 30,000 ms still counts.
  expect([openPnl(long, now + 30_000), openPnl(long, now + 30_001)]).toEqual([-40, undefined]);
});

test('a live account may move its protections and nothing else', () => {
  const live = {
    ...long,
    account: { ...long.account, simulated: false },
    orders: long.orders!.slice(0, 2),
    canSend: false,
    canClose: false,
  };
  expect(ticketStatus(live)).toBe('VevozudU · EVAL · NQH6 · Long 2 @ 100,00 · Modification des TP/SL actifs');
  // Without canSend, only an order found among the position's protections can be modified, and
  // none can be cancelled.
  expect(orderLines(live).map(line => [line.canModify, line.canCancel])).toEqual([
    [true, false],
    [false, false],
  ]);
});

test.each([
  ['an order under way', { canSend: false }, ['sell 1', 'sell 2']],
  ['no right to close', { canSend: false, canClose: false }, []],
  ['a quiet account', {}, ['buy 1', 'buy 2', 'buy 3', 'sell 1', 'sell 2', 'sell 3']],
])('Market orders from a long 2: %s', (_, change, allowed) => {
  const orders = (['buy', 'sell'] as const).flatMap(side => [1, 2, 3].map(size => ({ side, size })));
  // A group would be answered with true at once, so none is passed here.
  const free = orders.filter(({ side, size }) =>
    maySendMarket({ ...long, ...change }, { side, size, group: undefined }),
  );
  expect(free.map(({ side, size }) => `${side} ${size}`)).toEqual(allowed);
});

test.each([
  [
    'a stale view can still be closed',
    { stale: true, canSend: false, canProtect: false },
    undefined,
    false,
    'close flatten',
  ],
  ['flat with orders', { position: undefined }, undefined, false, 'cancel-all flatten'],
  ['a busy group', {}, { busy: true }, false, 'break-even close flatten'],
  ['the embedded page', {}, undefined, true, 'close flatten'],
])('position buttons: %s', (_, change, group, embedded, allowed) => {
  // The names follow the key order of the object that ticketActions returns, and the expected
  // strings depend on it.
  const actions = Object.entries(ticketActions({ ...long, ...change }, group, embedded));
  expect(actions.flatMap(([name, isAllowed]) => (isAllowed ? name : [])).join(' ')).toBe(allowed);
});
