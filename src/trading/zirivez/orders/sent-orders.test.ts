import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AnswerFault } from '../../../../desk/faults';
import { first, openBroker, openWindow, pass, settled } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
let t: Awaited<ReturnType<typeof openWindow>>;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
afterEach(() => desk.close());

const texts = () => t.warnings().map(({ text }) => text);

test.each<[string, () => void]>([
  [
    'the hub is cut while the order is out',
    () => desk.faults.set({ hubs: { refuseHandshake: true }, now: 'cut' }),
  ],
  ['the hub tells nothing', () => desk.faults.set({ broker: { loseEvents: true } })],
  ['the lists are late as well', () => desk.faults.set({ broker: { loseEvents: true, listLag: 2500 } })],
])('an order that the browser repeats is told, and rings, though %s', async (_, fail) => {
  desk.network.repeats = 1;
  fail();
  await t.enter();
  await pass(6000);
  expect(desk.broker.quantity(first)).toBe(2);
  expect(texts()).toEqual([expect.stringContaining('Ordre reçu en double')]);
  expect(t.page.alarms).toEqual(texts());
});

test('a Market order that is rejected after all isn’t taken for filled when another one moves the position', async () => {
  desk.faults.set({
    broker: { loseEvents: true },
    answers: [{ path: '/Order/place', times: 1, answer: 'rejected' }],
  });
  const { orderId } = await t.enter();
  await t.enter();
  await pass(3000);
  expect(texts()).toEqual([expect.stringContaining(`#${orderId} introuvable`)]);
});

test('a repeat that the page could no longer tell of is told by the next', async () => {
  desk.network.repeats = 1;
  void t.chart().place(t.draft({ sl: 40, tp: 40 }) as never);
  await pass(300);
  Object.assign(t.page, { token: undefined });
  const next = await openWindow(desk);
  await pass(3000);
  expect(next.page.alarms).toEqual([expect.stringContaining('Ordre reçu en double')]);
});

const searches = () => desk.broker.reads.filter(({ path }) => path === '/Order/search').length;

test('an order whose hub tells of it is never searched for', async () => {
  await pass(7000);
  const before = searches();
  await t.enter({ tp: 40, sl: 40 });
  await t.close();
  await pass(10_000);
  expect(searches()).toBe(before);
});

test('an order that late lists don’t show yet isn’t searched for without a pause', async () => {
  desk.broker.place(first, {});
  await pass(8000);
  desk.faults.set({ broker: { orderLag: 4000, loseEvents: true } });
  const before = searches();
  desk.broker.place(first, { side: 'sell', size: 2 });
  await pass(8000);
  expect(searches() - before).toBeLessThan(8);
});

test('under a cap the lists alone count what they have shown', async () => {
  await t.setRisk({ contracts: 1 });
  const limit = { type: 'limit', limit: 19_980 };
  for (const order of [{}, limit, { ...limit, limit: 19_980.25 }, { type: 'stop-market', stop: 20_020 }]) {
    expect(await t.enter(order)).toMatchObject({ outcome: 'accepted' });
    if (order.type)
      await t.finish(t.chart().send(t.chart().prepareAction('cancel', t.view().orders![0]) as never));
    else await t.close();
  }
  expect([desk.broker.quantity(first), desk.broker.openOrders(first)]).toEqual([0, []]);
});

test('a resting order on the other side is counted as if the close that has just left was filled', async () => {
  await t.setRisk({ contracts: 2 });
  await t.enter({ quantity: 2 });
  await pass(5000);
  desk.faults.set({ broker: { listLag: 4000 } });
  await t.close();
  const sale = { type: 'limit', side: 'sell', quantity: 2, limit: 20_010 } as const;
  await t.enter(sale);
  expect((await t.enter(sale)).text).toContain('Maximum de 2 contrat(s)');
  desk.broker.moveTo(20_011);
  await pass(1000);
  expect(desk.broker.quantity(first)).toBe(-2);
});

test('an automation doesn’t add to what another window has just opened by hand', async () => {
  const other = await openWindow(desk);
  desk.faults.set({ broker: { listLag: 1400, loseEvents: true } });
  await settled(other.chart().place(other.draft({ side: 'sell' }) as never));
  await pass(500);
  const draft = t.draft({ side: 'sell' }) as never;
  expect(await settled(t.chart().place(draft, () => true))).toMatchObject({ outcome: 'refused' });
  expect(desk.broker.quantity(first)).toBe(-1);
});

test.each<[string, Partial<AnswerFault>, number, boolean]>([
  ['told beside a close that left before it was filled', { delay: 7000 }, 1000, true],
  ['not told beside a close that left after it was found', { answer: 'silence', done: true }, 14_000, false],
])('an entry without an answer is %s', async (_, fault, at, isTold) => {
  await t.enter();
  desk.faults.set({ answers: [{ path: '/Order/place', times: 1, ...fault }] });
  void t.chart().place(t.draft() as never);
  await pass(at);
  await t.close();
  await pass(6000);
  expect(texts().some(text => text.includes('Sans réponse'))).toBe(isTold);
});
