import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, openBroker, openWindow, pass } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
let t: Awaited<ReturnType<typeof openWindow>>;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
afterEach(() => desk.close());

const texts = () => t.warnings().map(({ text }) => text);
const exit = { side: 'sell', tp: 40, sl: 20 } as const;

test('an order that a touched stop couldn’t cancel doesn’t open a position in silence', async () => {
  await t.enter();
  await t.arm('SL1', 19_990);
  desk.broker.place(first, { side: 'sell', kind: 'limit', limit: 20_005 });
  desk.faults.set({ answers: [{ path: '/Order/cancel', times: 99, status: 500 }] });
  desk.broker.moveTo(19_990);
  await pass(10_000);
  desk.broker.moveTo(20_006);
  await pass(60_000);
  expect([desk.broker.quantity(first), texts()]).toEqual([
    -1,
    [expect.stringContaining('Short 1 SANS STOP')],
  ]);
  await t.close();
  expect(texts()).toEqual([]);
});

test('an exit that another window was quicker with rings for the position that it opens', async () => {
  const other = await openWindow(desk);
  await t.enter();
  await pass(20_000);
  desk.faults.set({ broker: { listLag: 4000, eventDelay: 4000 } });
  await other.enter(exit);
  await t.enter(exit);
  await pass(60_000);
  expect([desk.broker.quantity(first), desk.broker.openOrders(first)]).toEqual([-1, []]);
  expect(texts()).toEqual([expect.stringContaining('Short 1 SANS STOP')]);
  expect(t.page.alarms).toEqual(texts());
});

test('neither what an exit leaves nor the trader’s next entry is taken for its doing', async () => {
  await t.enter({ quantity: 2 });
  await t.enter(exit);
  await pass(5000);
  await t.enter(exit);
  await t.enter({ side: 'sell' });
  await pass(5000);
  expect([desk.broker.quantity(first), texts(), t.page.alarms]).toEqual([-1, [], []]);
});
