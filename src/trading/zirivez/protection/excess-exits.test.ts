import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, openTrading, pass, type Trading } from '../trading.fixture';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

const texts = () => t.warnings().map(({ text }) => text);

test.each([
  ['its orders are cancelled', () => t.broker.openOrders(first).map(({ id }) => id), []],
  ['the stop fills', () => [], [expect.stringContaining('Short 2')]],
])('exits for more than a partial exit has left are told until %s', async (_, cancelled, after) => {
  await t.enter({ quantity: 3, tp: 80, sl: 40 });
  await t.enter({ side: 'sell', quantity: 2 });
  await pass(5000);
  const told = [expect.stringContaining('dépassent la position')];
  expect([texts(), t.page.alarms]).toEqual([told, told]);
  await pass(60_000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);

  for (const id of cancelled()) t.broker.book.cancel(String(first), id);
  t.broker.moveTo(19_985);
  await pass(5000);
  expect(texts()).toEqual(after);
});

test('a target that takes its stop along leaves no word', async () => {
  await t.enter({ quantity: 1, tp: 20, sl: 40 });
  await t.enter({ quantity: 1, tp: 80, sl: 40 });
  t.broker.moveTo(20_006);
  await pass(10_000);
  expect([t.broker.quantity(first), texts(), t.page.alarms]).toEqual([1, [], []]);
});
