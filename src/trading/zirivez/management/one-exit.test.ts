import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AnswerFault } from '../../../../desk/faults';
import { withLock } from '../../../shell/locks';
import { guardsKey } from '../../risk/limits/profiles';
import { first, made, openBroker, openWindow, pass, second, settled } from '../trading.fixture';

type Window = Awaited<ReturnType<typeof openWindow>>;
let desk: ReturnType<typeof openBroker>;
let t: Window;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
afterEach(() => desk.close());

const held = () => desk.broker.quantity(first);
const close = ({ chart }: Window) => chart().send(made(chart().prepareManagement('close')));
const sell = ({ chart, draft }: Window, quantity: number) =>
  settled(chart().place(made(draft({ side: 'sell', quantity }))));
const unreadable = ['/Order/searchOpen', '/Position/searchOpen'].map(path => ({ path, status: 500 }));

test('exits that wait for their fill take off no more than the position', async () => {
  const other = await openWindow(desk);
  await t.enter({ quantity: 2 });
  desk.faults.set({ broker: { fillDelay: 8000 } });
  for (const [window, quantity] of [
    [t, 1],
    [other, 2],
    [t, 1],
  ] as const)
    await sell(window, quantity);
  await pass(10_000);
  expect([held(), desk.writes('place').length]).toEqual([0, 3]);
});

test.each([
  ['are filled at once', {}, ['accepted', 'accepted', 'accepted']],
  ['have yet to fill and to show', { fillDelay: 3000, listLag: 4000 }, ['accepted', 'accepted', 'unsent']],
])('exits that are clicked together leave one after another when they %s', async (_, broker, outcomes) => {
  await t.enter({ quantity: 2 });
  await pass(5000);
  desk.faults.set({ broker });
  const clicks = [1, 1].map(quantity => t.chart().place(made(t.draft({ side: 'sell', quantity }))));
  const results = await settled(Promise.all([...clicks, close(t)]));
  await pass(8000);
  expect([results.map(({ outcome }) => outcome), held()]).toEqual([outcomes, 0]);
});

test.each(['this window', 'another'])(
  'a close from %s sends nothing beside a reversal that late lists don’t show yet',
  async where => {
    const other = await openWindow(desk);
    await t.enter({ quantity: 2 });
    await pass(5000);
    desk.faults.set({ broker: { fillDelay: 1000, listLag: 1000 } });
    await settled(t.chart().send(made(t.chart().prepareContractAction('reverse'))));
    await pass(100);
    const window = where === 'another' ? other : t;
    await settled(close(window));
    await pass(9000);
    const told = expect.stringContaining('Position Short 2 TOUJOURS OUVERTE');
    expect([held(), window.page.alarms]).toEqual([-2, [told]]);
  },
);

test('a click closes what a target has left of the position', async () => {
  await t.enter({ quantity: 2 });
  const seen = made(t.chart().prepareManagement('close'));
  desk.broker.place(first, { side: 'sell' });
  expect([(await settled(t.chart().send(seen))).outcome, held()]).toEqual(['accepted', 0]);
});

test.each(['before', 'after'])(
  'a window that doesn’t know the position closes it once, %s another',
  async when => {
    await t.enter();
    desk.faults.set({ broker: { fillDelay: 3000, loseEvents: true }, answers: unreadable });
    const other = await openWindow(desk);
    await settled(Promise.all((when === 'before' ? [other, t] : [t, other]).map(close)));
    await pass(4000);
    expect([held(), desk.writes('closeContract').length]).toEqual([0, 1]);
  },
);

test('what the hub has left of a position leaves by a close: its target may be taking off the rest', async () => {
  await t.enter({ quantity: 2 });
  await pass(5000);
  desk.faults.set({ broker: { listLag: 4000 } });
  desk.broker.place(first, { side: 'sell' });
  await pass(100);
  await sell(t, 1);
  expect([held(), desk.writes('closeContract').length]).toEqual([0, 1]);
});

test('no part of a position leaves that can’t be read: a stop may have taken off the rest', async () => {
  await t.enter({ quantity: 2 });
  await pass(5000);
  desk.faults.set({ answers: unreadable });
  expect([(await sell(t, 1)).outcome, held()]).toEqual(['refused', 2]);
});

test('a position that only the hub has told of is closed though no order can be cancelled', async () => {
  await settled(t.chart().place(made(t.draft({ type: 'limit', limit: 19_900 }))));
  await pass(5000);
  desk.faults.set({ broker: { listLag: 6000 }, answers: [{ path: '/Order/cancel', status: 500 }] });
  desk.broker.place(first, { side: 'buy' });
  await pass(100);
  await settled(close(t));
  expect(held()).toBe(0);
});

test('a position is told to be bare 4.7 s after its stop went, though another close has begun since', async () => {
  await t.enter({ tp: 40, sl: 40 });
  const slow = { path: '/Order/cancel', delay: 1400 };
  desk.faults.set({ answers: [slow, { path: '/Position/closeContract', answer: 'silence' }] });
  void close(t);
  await pass(4300);
  void close(t);
  await pass(800);
  expect(t.warnings().map(({ text }) => text)).toEqual([expect.stringContaining('STOP')]);
});

test.each<[string, () => unknown]>([
  ['another account is shown', () => Object.assign(t.page, { account: second })],
  [
    'another contract is shown',
    () => Object.assign(t.page, { contract: { ...t.page.contract, id: 'next' } }),
  ],
  ['the session is renewed', () => Object.assign(t.page, { token: desk.world.tokens.issue('demo') })],
])('a close that has taken the stop away goes on when %s', async (_, change) => {
  await t.enter({ sl: 400 });
  desk.faults.set({ answers: [{ path: '/Order/cancel', delay: 500 }] });
  const closing = close(t);
  await pass(200);
  change();
  t.controllers.sync();
  expect([(await settled(closing)).outcome, held()]).toEqual(['accepted', 0]);
});

test('a loss limit gets out though VevozudU takes no cancellation', async () => {
  await t.setRisk({ daily: { value: 60, unit: 'usd' } });
  await t.enter({ sl: 4000 });
  desk.faults.set({ answers: [{ path: '/Order/cancel', status: 429 }] });
  desk.broker.moveTo(19_960);
  await pass(5000);
  expect(held()).toBe(0);
});

test('a close that failed is told for as long as its position is open', async () => {
  await t.enter({ sl: 4000 });
  const cancels = { path: '/Order/cancel', status: 429 };
  desk.faults.set({ answers: [{ ...cancels, delay: 100 }] });
  void close(t);
  await pass(60);
  desk.faults.set({ answers: [{ ...cancels, delay: 100 }, ...unreadable] });
  await pass(4000);
  expect(t.warnings().map(({ text }) => text)).toEqual([expect.stringContaining('STOP INCERTAIN')]);
  desk.faults.set({ answers: [cancels] });
  await pass(10_000);
  expect(t.warnings().map(({ text }) => text)).toEqual([expect.stringContaining('TOUJOURS OUVERTE')]);
});

test.each<[string, Partial<AnswerFault>, number, number, string]>([
  ['was filled', { done: true }, 0, 2, 'est bien passé'],
  ['was filled, on late lists', { done: true }, 4000, 2, 'est bien passé'],
  ['never arrived', {}, 0, 3, 'Long 3 TOUJOURS OUVERTE'],
])('the unclear answer to the sale of a part that %s', async (_, fault, listLag, left, warning) => {
  await t.enter({ quantity: 3 });
  await pass(5000);
  desk.faults.set({
    broker: { listLag },
    answers: [{ path: '/Order/place', status: 500, times: 1, ...fault }],
  });
  t.page.alarms.length = 0;
  await sell(t, 1);
  await pass(3000);
  const told = [expect.stringContaining(warning)];
  expect([held(), t.warnings().map(({ text }) => text), t.page.alarms]).toEqual([left, told, told]);
});

test.each<[string, object, () => unknown]>([
  ['a sale that has yet to fill', { fillDelay: 1000 }, () => sell(t, 1)],
  ['another window’s sale', {}, () => void setTimeout(() => desk.broker.place(first, { side: 'sell' }), 100)],
])('the failed sale of a part is told beside %s', async (_, broker, takeOneOff) => {
  await t.enter({ quantity: 3 });
  await pass(5000);
  desk.faults.set({ broker });
  await takeOneOff();
  desk.faults.set({ answers: [{ path: '/Order/place', status: 500, times: 1 }] });
  await sell(t, 1);
  await pass(3000);
  expect([held(), t.warnings().map(({ text }) => text)]).toEqual([
    2,
    [expect.stringContaining('Long 2 TOUJOURS OUVERTE')],
  ]);
});

test('a sale that leaves doesn’t hide that the one before it was lost', async () => {
  await t.enter({ quantity: 3 });
  desk.faults.set({ answers: [{ path: '/Order/place', status: 500, times: 1 }] });
  await sell(t, 1);
  await sell(t, 1);
  await pass(3000);
  expect(t.warnings().map(({ text }) => text)).toEqual([expect.stringContaining('Long 2 TOUJOURS OUVERTE')]);
});

test('a window that doesn’t see the position yet closes it no second time while the first close fills', async () => {
  desk.faults.set({ broker: { listLag: 6000 } });
  await t.enter();
  desk.faults.set({ broker: { fillDelay: 7000 } });
  await settled(close(t));
  await pass(4700);
  await settled(close(t));
  await pass(15_000);
  expect(held()).toBe(0);
});

test('a close notes the stop before it takes it away: its page may end at any moment', async () => {
  await t.enter({ sl: 400 });
  desk.faults.set({ answers: [{ path: '/Order/cancel', delay: 500 }] });
  const closing = close(t);
  await pass(200);
  expect(t.chart().watchedLevels()).toMatchObject([{ tag: 'SL1', position: { size: 1 } }]);
  await settled(closing);
  await pass(1000);
  expect(t.chart().watchedLevels()).toEqual([]);
});

test('a close that wakes up with its computer leaves what stands there by now', async () => {
  await t.enter({ sl: 400 });
  desk.faults.set({ answers: [{ path: '/Order/cancel', delay: 500 }] });
  const closing = close(t);
  await pass(200);
  vi.setSystemTime(Date.now() + 3_600_000);
  expect([(await settled(closing)).text, held()]).toEqual([expect.stringContaining('s’est arrêtée'), 1]);
});

test('an entry doesn’t wait long for a window that is stuck', async () => {
  void withLock(guardsKey(String(first)), () => new Promise(() => {}));
  const entry = t.chart().place(made(t.draft()));
  await pass(5500);
  expect([(await entry).text, held()]).toEqual([expect.stringContaining('Une autre fenêtre'), 0]);
});

test.each([
  ['before the hub has told of the first', 100],
  ['once the first has filled', 1500],
])('a close leaves again for what an entry has kept open, asked for %s', async (_, later) => {
  const other = await openWindow(desk);
  await t.enter();
  desk.faults.set({ broker: { fillDelay: 500, listLag: 1500 } });
  await pass(2000);
  void other.chart().place(made(other.draft()));
  await pass(100);
  void close(t);
  await pass(later);
  void close(t);
  await pass(6000);
  expect([held(), desk.writes('closeContract').length, t.page.alarms]).toEqual([0, 2, []]);
});

test('a late list of orders doesn’t have a filled entry count as filling for good', async () => {
  await t.enter();
  await settled(close(t));
  await pass(20_000);
  // The hub is silent, and the orders are later than the executions.
  desk.faults.set({ broker: { loseEvents: true, fillDelay: 3000, orderLag: 2500 } });
  desk.broker.place(first, { side: 'buy' });
  await pass(20_000);
  desk.faults.set({ broker: { fillDelay: 500, listLag: 1500 } });
  const other = await openWindow(desk);
  await pass(2000);
  void other.chart().place(made(other.draft()));
  await pass(100);
  void close(t);
  await pass(1500);
  void close(t);
  await pass(6000);
  expect([held(), t.page.alarms]).toEqual([0, []]);
});

test('a close takes along the TP and SL of an entry that no list shows yet', async () => {
  await t.enter();
  desk.faults.set({ broker: { listLag: 4000 } });
  await pass(5000);
  void t.chart().place(made(t.draft({ tp: 40, sl: 40 })));
  await pass(700);
  await settled(close(t));
  expect([held(), desk.broker.openOrders(first)]).toEqual([0, []]);
});

test('a close that finds nothing in its contract names the position in another, and is no success', async () => {
  await t.enter();
  const next = desk.world.contracts.available.find(({ name }) => name === 'MNQM6')!;
  Object.assign(t.page, { contract: { ...t.page.contract, ...next } });
  t.controllers.sync();
  await pass(500);
  const flatten = () => settled(t.chart().manageGrouped(() => true, 'flatten'));
  const open = expect.stringContaining('Toujours OUVERTE : Long 1 MNQH6');
  expect(await flatten()).toMatchObject({ outcome: 'unsent', text: open });
  await t.enter();
  expect(await flatten()).toMatchObject({ outcome: 'accepted', text: open });
  // The stop is quicker.
  await pass(5000);
  await t.enter({ sl: 40 });
  await pass(3000);
  setTimeout(() => desk.broker.moveTo(19_980), 25);
  expect(await flatten()).toMatchObject({ outcome: 'accepted', text: open });
});

test.each([
  [300, 300, 200, 100],
  [500, 600, 200, 350],
])(
  'late news of a closed position takes the next one off no second time (%#)',
  async (eventDelay, ...waits) => {
    desk.faults.set({ broker: { listLag: 1500, eventDelay, shuffleEvents: true, repeatEvents: true } });
    await t.enter();
    await pass(waits[0]);
    void close(t);
    await pass(600);
    void t.chart().place(made(t.draft()));
    await pass(60);
    desk.faults.set({ broker: { fillDelay: 1500 } });
    await pass(waits[1]);
    void close(t);
    await pass(waits[2]);
    void close(t);
    await pass(6000);
    expect(held()).toBe(0);
  },
);
