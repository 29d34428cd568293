/*
 * Lets a simulated broker and one trading window run through partial exits and checks which
 * warnings stand and which alarms ring once the resting exits outsize the position. Each test
 * shares `desk` and `t`, made afresh beforehand. Time advances only through `pass`, so each check
 * comes after the 3 s that the orders have to follow the position.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, openBroker, openWindow, pass, second } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
let t: Awaited<ReturnType<typeof openWindow>>;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
afterEach(() => desk.close());

const texts = () => t.warnings().map(({ text }) => text);
/**
 * Stands for the warning texts and for the alarms alike: exactly one of each.
 */
const told = [expect.stringContaining('dépassent la position')];

test.each([
  ['its orders are cancelled', () => desk.broker.openOrders(first).map(({ id }) => id), []],
  ['the stop fills', () => [], [expect.stringContaining('Short 2')]],
])('exits for more than a partial exit has left are told until %s', async (_, cancelled, after) => {
  await t.enter({ quantity: 3, tp: 80, sl: 40 });
  // Long 1 is left while target and stop still rest for 3 each. They cancel each other, so the
  // larger side counts: 3 > 1.
  await t.enter({ side: 'sell', quantity: 2 });
  await pass(5000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
  // A warning that stays for another minute must not ring again.
  await pass(60_000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);

  for (const id of cancelled()) desk.broker.book.cancel(String(first), id);
  // The stop rests 40 ticks of 0.25 below 20,000, at 19,990. If it still stands, it sells 3
  // against long 1 and leaves short 2.
  desk.broker.moveTo(19_985);
  await pass(5000);
  expect(texts()).toEqual(after);
});

test('a target that takes its stop along leaves no word', async () => {
  await t.enter({ quantity: 1, tp: 20, sl: 40 });
  await t.enter({ quantity: 1, tp: 80, sl: 40 });
  // Fills the first target at 20,005 but not the second at 20,020, which leaves long 1 with exits
  // for 1.
  desk.broker.moveTo(20_006);
  await pass(10_000);
  expect([desk.broker.quantity(first), texts(), t.page.alarms]).toEqual([1, [], []]);
});

// `seen` is how long the first window lives on after the sale. The last row sells 3 against an
// untouched long 1: no part has left, so its size alone raises nothing.
test.each<[what: string, account: number, quantity: number, sale: object, seen: number, lines: unknown[]]>([
  ['a partial exit that no window saw', first, 3, { quantity: 2 }, 0, told],
  ['a partial exit on another account', second, 3, { quantity: 2 }, 1000, told],
  [
    'an order that is to turn the position',
    first,
    1,
    { quantity: 3, kind: 'limit', limit: 20_050 },
    1000,
    [],
  ],
])('the next start knows what came of %s', async (_, account, quantity, sale, seen, lines) => {
  t.page.account = account;
  await pass(2000);
  await t.enter({ quantity, tp: 80, sl: 40 });
  desk.broker.place(account, { side: 'sell', ...sale });
  await pass(seen);
  t.page.token = undefined;
  await pass(60_000);

  // This window never saw the larger position: it can know of the reduction only from what was
  // stored.
  t = await openWindow(desk);
  await pass(4800);
  expect([texts(), t.page.alarms]).toEqual([lines, lines]);
  for (const { id } of desk.broker.openOrders(account)) desk.broker.book.cancel(String(account), id);
  await pass(5000);
  expect(texts()).toEqual([]);
});
