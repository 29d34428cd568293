/*
 * Checks how positions and working orders become a count of exposure and, where stops cover all of
 * it, a risk in dollars.
 */
import { expect, test } from 'vitest';
import { heldPosition, type InventoryOrder, inventory } from './inventory';

const now = 1_000_000;
const contract = { id: 'NQ', name: 'NQH6', tickSize: 0.25, tickValue: 5 };
const market = { contract, feedReady: true, last: { price: 18_000, time: now } };
/**
 * The quantity is signed, so a negative one makes a short.
 */
const long = (quantity: number, contractId = 'NQ') => [{ contractId, quantity }];
const sell = (quantity: number, stopPrice?: number): InventoryOrder => ({
  contractId: 'NQ',
  side: 'sell',
  quantity,
  stopPrice,
});
const buy = (quantity: number, stopPrice?: number): InventoryOrder => ({
  ...sell(quantity, stopPrice),
  side: 'buy',
});

// One point is worth 5 / 0.25 = 20 dollars. The bracketed long risks 20 points to its stop plus
// two ticks, 0.5 points, so 20.5 × 2 × 20 = 820. An undefined risk means that it can't be
// verified, though the quantity may still count.
test.each([
  ['flat', [], [], 0, 0],
  ['a bracketed long', long(2), [sell(2, 17_980), sell(2)], 2, 820],
  ['the farthest stop of a short', long(-2), [buy(1, 18_010), buy(1, 18_020)], 2, 820],
  ['a stop for half of it', long(2), [sell(1, 17_980)], 2, undefined],
  ['a resting entry', [], [buy(1)], 1, undefined],
  ['an entry beside the stop', long(1), [buy(1), sell(1, 17_980)], 2, undefined],
  ['another contract', long(1, 'ES'), [{ ...sell(1, 17_980), contractId: 'ES' }], 1, undefined],
  ['an unreadable row', long(Number.NaN), [], undefined, undefined],
])('counts exposure and verified risk: %s', (_, positions, orders, quantity, risk) => {
  const { existingQuantity, existingRisk } = inventory({ positions, orders }, 'NQ', market, now);
  expect([existingQuantity, existingRisk]).toEqual([quantity, risk]);
});

test('an old price tells no risk, and unknown lists no position', () => {
  const held = { positions: long(2), orders: [sell(2, 17_980)] };
  // The quantity doesn't depend on the price, so it survives when the risk is dropped.
  expect(inventory(held, 'NQ', market, now + 30_001)).toEqual({ existingQuantity: 2 });
  expect(heldPosition(held)).toMatchObject({ quantity: 2, stop: 17_980 });
  expect(heldPosition(undefined).quantity).toBeUndefined();
});
