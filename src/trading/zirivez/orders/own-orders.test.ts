import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, made, openTrading, openWindow, pass, type Trading } from '../trading.fixture';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
  t.faults.broker.listLag = 300;
  await t.enter();
  await pass(1000);
});
afterEach(() => t.end());

const actions = {
  'Fermer + annuler': () => t.chart().prepareManagement('close'),
  'Tout liquider': () => t.chart().prepareContractAction('flatten'),
};
const orders = {
  'a resting order': { type: 'limit', limit: 19_990, tp: 40, sl: 40 },
  'an addition with its TP and SL': { tp: 40, sl: 40 },
} as const;
const cases = Object.keys(actions).flatMap(action =>
  Object.keys(orders).flatMap(order => [
    [action, order, 'this window'],
    [action, order, 'another window'],
  ]),
) as [keyof typeof actions, keyof typeof orders, string][];

test.each(cases)(
  'the first click on "%s" takes %s along that %s has just sent',
  async (action, order, from) => {
    const sender = from === 'this window' ? t : await openWindow(t);
    await pass(1000);
    void sender.chart().place(made(sender.draft(orders[order])));
    // Another window's order shows here only in a read of the close itself.
    await pass(sender === t ? 400 : 800);
    const { outcome } = await t.finish(t.chart().send(made(actions[action]())));
    await pass(1000);
    expect([outcome, t.broker.quantity(first), t.broker.openOrders(first)]).toEqual(['accepted', 0, []]);
    expect(t.page.alarms).toEqual([]);
  },
);

test('an order from before the clock was set back doesn’t stop the first click', async () => {
  void t.chart().place(made(t.draft(orders['a resting order'])));
  await pass(400);
  const { zirivezOwnOrders } = await t.storage.get('zirivezOwnOrders');
  const ahead = (zirivezOwnOrders as { at: number }[]).map(order => ({ ...order, at: order.at + 3_600_000 }));
  await t.storage.set({ zirivezOwnOrders: ahead });
  await pass(10);
  const { outcome } = await t.finish(t.chart().send(made(actions['Fermer + annuler']())));
  expect([outcome, t.broker.openOrders(first)]).toEqual(['accepted', []]);
});

test('an order from elsewhere stops the first click, also beside an own one that looks alike', async () => {
  void t.chart().place(made(t.draft({ tp: 40, sl: 40 })));
  await pass(50);
  t.broker.place(first, { side: 'sell', kind: 'limit', limit: 20_030 });
  await pass(320);
  const { text } = await t.finish(t.chart().send(made(actions['Fermer + annuler']())));
  expect(text).toContain('De nouveaux ordres sont ouverts');
  expect(t.broker.quantity(first)).toBe(2);
});
