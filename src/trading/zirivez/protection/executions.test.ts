/*
 * Checks by the alarms whether a page tells a fill of an order left behind by an earlier position
 * from a fill of a new order.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, openBroker, openWindow, pass } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
beforeEach(() => {
  desk = openBroker();
});
afterEach(() => desk.close());

const opened = expect.stringContaining('un ordre resté ouvert a pu l’ouvrir');

test.each([
  ['an order that its position has left, before a page starts,', 0, true, [opened]],
  ['an order that its position has left, after a page starts,', 3000, true, [opened]],
  ['a new order', 3000, false, []],
])('%s fills, and the page tells it: %i ms', async (_, openFor, isLeft, alarms) => {
  const earlier = await openWindow(desk);
  const limit = { type: 'limit', side: 'sell', limit: 20_020 } as const;
  // Placed before the position ends, the order has a lower number than the closing one, which
  // marks it as left behind.
  if (isLeft) await earlier.enter(limit);
  await earlier.enter();
  await earlier.enter({ side: 'sell' });
  if (!isLeft) await earlier.enter(limit);
  await pass(1000);
  // The fill precedes the page here, so only the day's executions can explain the short.
  if (!openFor) desk.broker.moveTo(20_020);
  const page = await openWindow(desk);
  await pass(openFor);
  desk.broker.moveTo(20_020);
  await pass(5000);
  expect([desk.broker.quantity(first), page.page.alarms]).toEqual([-1, alarms]);
});
