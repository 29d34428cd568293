import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ZirivezPosition } from '../../types';
import { first, made, openTrading, openWindow, pass, settled, type Trading } from '../trading.fixture';
import { type ContractGuard, unprotectedPosition } from './guard';
import { leftOrderFilled } from './left-orders';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

const texts = () => t.warnings().map(({ text }) => text);
const sale = { side: 'sell', kind: 'limit' } as const;
const bracket = { tp: 80, sl: 40 };

test.each([
  ['an old exit fills, then its stop', { ...sale, limit: 20_005 }, 20_006, 19_989, 'Short 1 SANS STOP'],
  [
    'an old exit and the target fill at once',
    { ...sale, limit: 20_020 },
    20_021,
    20_021,
    'Short 1 SANS STOP',
  ],
  [
    'an exit brings a bracket of its own',
    { ...sale, limit: 20_005, stopLoss: { ticks: 20 } },
    ...([20_006, 20_011, 'Long 1 ouverte par un ordre resté'] as const),
  ],
  ['another window closes', { side: 'sell' } as const, 20_000, 19_989, 'Short 1 SANS STOP'],
])(
  'what an ended position leaves behind opens none in silence: %s',
  async (_, leaving, through, to, danger) => {
    await t.enter(bracket);
    t.broker.place(first, leaving);
    t.broker.moveTo(through);
    await pass(4000);
    t.broker.moveTo(to);
    await pass(5000);
    expect(texts()).toEqual([expect.stringContaining(danger)]);
    expect(t.page.alarms).toEqual(texts());
    for (const { actions } of t.warnings()) for (const { run } of actions) run();
    await t.close();
    expect(texts()).toEqual([]);
  },
);

test('neither an entry beside left orders nor one after a bracket that has done its work is taken for theirs', async () => {
  await t.enter(bracket);
  t.broker.place(first, { side: 'sell' });
  await pass(1000);
  await t.enter({ side: 'sell' });
  await pass(5000);
  await settled(t.chart().send(made(t.chart().prepareManagement('close'))));
  await pass(3000);
  await t.enter({ tp: 20, sl: 40 });
  t.broker.moveTo(20_006);
  await pass(1000);
  t.broker.place(first, { side: 'sell' });
  await pass(20_000);
  expect([t.broker.quantity(first), texts(), t.page.alarms]).toEqual([-1, [], []]);
});

test('a resting order that only reduces the position leaves without its bracket, and only beside it', async () => {
  await t.enter(bracket);
  const exit = { type: 'limit', side: 'sell', limit: 20_005, ...bracket } as const;
  const [draft, late] = [made(t.draft(exit)), made(t.draft(exit))];
  expect(draft.summary).toMatch(/Vente 1 · Limit @ .* · Sortie sans bracket$/);
  await t.finish(t.chart().place(draft));
  t.broker.moveTo(20_006);
  await pass(1000);
  expect([t.broker.quantity(first), t.broker.openOrders(first).length]).toEqual([0, 2]);
  expect((await t.finish(t.chart().place(late))).text).toContain('La position a changé');
});

test('the line on an ended position doesn’t hide the next one, which an old order has opened', () => {
  const position = { id: 2, contractId: 'NQ', type: 1, size: 1 } as ZirivezPosition;
  const guard: ContractGuard = { contractId: 'NQ', label: '' };
  for (const id of [1, 2]) leftOrderFilled(guard, { ...position, id });
  expect(unprotectedPosition(guard)).toEqual(position);
});

const opened = expect.stringContaining('un ordre resté ouvert a pu l’ouvrir');

test.each([
  ['an order that its position has left, before a page starts,', 0, true, [opened]],
  ['an order that its position has left, after a page starts,', 3000, true, [opened]],
  ['a new order', 3000, false, []],
])('%s fills, and the page tells it: %i ms', async (_, openFor, isLeft, alarms) => {
  const limit = { type: 'limit', side: 'sell', limit: 20_020 } as const;
  if (isLeft) await t.enter(limit);
  await t.enter();
  await t.enter({ side: 'sell' });
  if (!isLeft) await t.enter(limit);
  await pass(1000);
  if (!openFor) t.broker.moveTo(20_020);
  const { page } = await openWindow(t);
  await pass(openFor);
  t.broker.moveTo(20_020);
  await pass(5000);
  expect([t.broker.quantity(first), page.alarms]).toEqual([-1, alarms]);
});

test.each([
  ['hub and lists', { eventDelay: 1000, listLag: 3000 }],
  ['the list of orders', { eventDelay: 100, orderLag: 2000 }],
])(
  'a bracket that %s tell of only after the close of its entry is told, a new order is not',
  async (_, late) => {
    t.faults.set({ broker: { eventSpread: 0, ...late } });
    await settled(t.chart().place(made(t.draft(bracket))));
    await settled(t.chart().send(made(t.chart().prepareManagement('close'))));
    t.broker.place(first, { side: 'buy', kind: 'limit', limit: 19_900 });
    await pass(8000);
    const [target, stop, own] = t.broker.openOrders(first);
    const line = expect.stringContaining(`Ordres #${target.id}, #${stop.id} NON annulés à la fermeture`);
    expect([t.broker.quantity(first), texts(), t.page.alarms]).toEqual([0, [line], [line]]);
    t.broker.book.cancel(String(first), target.id);
    t.broker.book.cancel(String(first), stop.id);
    await pass(10_000);
    expect([texts(), t.broker.openOrders(first)]).toEqual([[], [own]]);
  },
);

test('a line on the orders of an earlier position hides neither the next one nor that its close has failed', async () => {
  t.faults.set({ broker: { eventDelay: 1000, eventSpread: 0, listLag: 3000 } });
  const close = () => settled(t.chart().send(made(t.chart().prepareManagement('close'))));
  await settled(t.chart().place(made(t.draft(bracket))));
  await close();
  await t.enter(bracket);
  await pass(12_000);
  expect(texts()).toEqual([expect.stringContaining('NON annulés à la fermeture')]);
  t.faults.set({ broker: { listLag: 0 }, answers: [{ path: '/Order/cancel', status: 500 }] });
  await close();
  await pass(4000);
  expect(texts()[1]).toContain('Long 1 TOUJOURS OUVERTE');
});
