/*
 * Plays two windows against one simulated broker to check when an entry must wait for the other
 * window's order. Each test puts a new broker in the shared `desk`, which `afterEach` closes.
 */
import { afterEach, expect, test } from 'vitest';
import { first, openBroker, openWindow, pass } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
afterEach(() => desk.close());

test('the cap on contracts counts the entry of another window before the lists show it', async () => {
  desk = openBroker();
  const [own, other] = [await openWindow(desk), await openWindow(desk)];
  await own.setRisk({ contracts: 3 });
  desk.faults.set({ broker: { listLag: 4000, loseEvents: true } });
  await own.enter({ quantity: 2 });
  expect((await other.enter({ quantity: 2 })).text).toContain('ordre récemment envoyé');
  // The sending window isn't held back by its own lock: `requireSeen` returns at once for a
  // holder, and `reserveRecentOrders` counts its pending contracts.
  expect((await own.enter()).outcome).toBe('accepted');
  await pass(10_000);
  expect((await other.enter()).text).toContain('Maximum de 3 contrat(s)');
  expect((await other.close()).outcome).toBe('accepted');
  expect(desk.broker.quantity(first)).toBe(0);
  // Outlasts the 4000 ms list lag, so the closed position can leave the lists.
  await pass(5000);
  expect((await other.enter()).outcome).toBe('accepted');
});

test('an entry waits for no order of another window that the lists have shown, whatever has become of it', async () => {
  desk = openBroker();
  const [own, other] = [await openWindow(desk), await openWindow(desk)];
  await own.setRisk({ contracts: 3 });
  await own.enter({ type: 'limit', limit: 19_900 });
  // Lets the sender see its order listed and mark it `isSeen`, before the cancel takes it off the
  // lists.
  await pass(1000);
  desk.broker.book.cancel(String(first), desk.broker.openOrders(first)[0].id);
  await pass(1000);
  expect((await other.enter()).outcome).toBe('accepted');
});
