import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { zirivezLiveTotals } from '../../loss-limits/live-totals';
import {
  first,
  made,
  openTrading,
  openWindow,
  pass,
  second,
  settled,
  type Trading,
} from '../trading.fixture';
import type { ProtectionTag } from '../types';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

const texts = () => t.warnings().map(({ text }) => text);
const limitNextRead = () =>
  t.faults.set({ answers: [{ path: '/Position/searchOpen', times: 1, status: 429 }] });

test('a 429 just after the entry doesn’t cost a local bracket its stop', async () => {
  await settled(t.chart().place(made(t.draft({ localBracket: true, tp: 40, sl: 20 }))));
  t.faults.set({ answers: [{ path: '/Position/searchOpen', times: 2, status: 429 }] });
  await pass(10_000);
  expect(t.view().localTargets).toEqual({ TP1: 20_010, SL1: 19_995 });
});

test.each<[string, () => unknown]>([
  [
    'its own entry, with a silent hub',
    () => {
      t.faults.set({ broker: { loseEvents: true } });
      limitNextRead();
      return t.enter();
    },
  ],
  [
    'its own entry, on lists that are late',
    async () => {
      t.faults.set({ broker: { loseEvents: true, listLag: 4000 } });
      await t.enter();
      await pass(2500);
      limitNextRead();
    },
  ],
  [
    'a fill that the hub tells of',
    () => {
      limitNextRead();
      t.broker.place(first, {});
    },
  ],
  [
    'a renewed session',
    async () => {
      await t.enter();
      await pass(5000);
      limitNextRead();
      t.page.token = t.world.tokens.issue('demo');
      t.controllers.sync();
    },
  ],
])('a position hidden by a 429 after %s can be closed within seconds', async (_, open) => {
  await open();
  await pass(7000);
  await t.close();
  expect(t.broker.quantity(first)).toBe(0);
});

test('a close takes an entry along that is yet to show, and never says "flat" before', async () => {
  t.faults.set({ broker: { listLag: 4000, fillDelay: 1000 } });
  await t.enter();
  const early = await settled(t.chart().manageGrouped(() => true, 'flatten'));
  expect([t.broker.quantity(first), early.outcome]).toEqual([0, 'unknown']);
  await pass(1000);
  const filled = await settled(t.chart().manageGrouped(() => true, 'flatten'));
  expect(filled.text).toContain('Fermeture acceptée');
  await pass(10_000);
  expect(t.broker.quantity(first)).toBe(0);
  expect((await settled(t.chart().manageGrouped(() => true, 'flatten'))).text).toContain('Position à plat');
});

test('a reversal that is accepted and then rejected doesn’t take the local stop in silence', async () => {
  await t.enter();
  await t.arm('SL1', 19_990);
  t.faults.set({ answers: [{ path: '/Order/place', times: 1, answer: 'rejected' }] });
  await t.finish(t.chart().send(made(t.chart().prepareContractAction('reverse'))));
  await pass(5000);
  expect([t.broker.quantity(first), texts()]).toEqual([
    1,
    expect.arrayContaining([expect.stringContaining('Long 1 SANS STOP')]),
  ]);
});

test('a reversal that stands leaves no warning, and says that the local stop is gone', async () => {
  await t.enter();
  await t.arm('SL1', 19_990);
  const { text } = await t.finish(t.chart().send(made(t.chart().prepareContractAction('reverse'))));
  expect(text).toContain('TP/SL locaux désarmés');
  await pass(5000);
  expect([t.broker.quantity(first), texts(), t.page.alarms]).toEqual([-1, [], []]);
});

test('a read whose body never ends doesn’t hold a touched stop', async () => {
  await t.enter();
  await t.arm('SL1', 19_990);
  const working = fetch;
  vi.stubGlobal('fetch', async () => ({ ok: true, status: 200, json: () => new Promise(() => {}) }));
  t.broker.moveTo(19_990);
  await pass(100);
  vi.stubGlobal('fetch', working);
  await pass(14_000);
  expect(t.broker.quantity(first)).toBe(0);
});

test('a local stop that stays unwatched rings once, but not for a short break', async () => {
  await t.enter();
  await t.arm('SL1', 19_990);
  const { token } = t.page;
  for (const [away, alarms] of [
    [3000, 0],
    [30_000, 1],
  ]) {
    t.page.token = undefined;
    await pass(away);
    t.page.token = token;
    await pass(20_000);
    expect(t.page.alarms).toHaveLength(alarms);
  }
});

test('a 429 doesn’t blind the limits of an open position for half a minute', async () => {
  await t.setRisk({ daily: { value: 200, unit: 'usd' } });
  await t.enter();
  await pass(5000);
  limitNextRead();
  await settled(t.chart().refresh());
  t.broker.lose(first, 210);
  await pass(6500);
  expect(t.broker.quantity(first)).toBe(0);
});

test('a touched stop waits for lists that are a moment late, not for its next attempt', async () => {
  await t.enter({ tp: 400 });
  await t.arm('SL1', 19_990);
  t.faults.set({ broker: { listLag: 300 } });
  t.broker.moveTo(19_990);
  await pass(1000);
  expect(t.broker.quantity(first)).toBe(0);
});

const failCancels = (times: number) =>
  t.faults.set({ answers: [{ path: '/Order/cancel', times, status: 500 }] });

test('a cancellation that keeps failing holds a touched stop for one attempt, and its order is told', async () => {
  await t.enter({ tp: 400 });
  await t.arm('SL1', 19_990);
  const [{ id }] = t.broker.openOrders(first);
  failCancels(99);
  t.broker.moveTo(19_990);
  await pass(2500);
  expect(t.broker.quantity(first)).toBe(1);
  await pass(2500);
  expect([t.broker.quantity(first), t.writes('closeContract').length]).toEqual([0, 1]);
  t.page.account = second;
  await pass(60_000);
  expect(texts()).toEqual([expect.stringContaining(`#${id} NON annulé`)]);
  expect(t.page.alarms.at(-1)).toBe(texts()[0]);
  t.broker.book.cancel(String(first), id);
  await pass(4000);
  expect(texts()).toEqual([]);
});

test.each<[string, () => unknown, () => unknown, (() => unknown)?]>([
  ['a close by hand', () => {}, () => t.close(), () => t.close()],
  ['the longest duration', () => t.setRisk({ duration: 10_000 }), () => pass(9500)],
  [
    'the limit of one trade',
    () => t.setRisk({ trade: { value: 100, unit: 'usd' }, tradeAction: 'liquidate' }),
    () => t.broker.lose(first, 110),
  ],
])('a cancellation that keeps failing holds %s once only', async (_, prepare, close, again = () => {}) => {
  await prepare();
  await t.enter({ tp: 400 });
  const [{ id }] = t.broker.openOrders(first);
  failCancels(99);
  await close();
  await pass(1500);
  expect(t.broker.quantity(first)).toBe(1);
  await again();
  await pass(4000);
  expect([t.broker.quantity(first), texts()]).toEqual([0, [expect.stringContaining(`#${id} NON annulé`)]]);
});

test.each(['/Position/searchOpen', '/Order/searchOpen'])(
  'a lost %s holds a close for 3 s only',
  async path => {
    await t.enter();
    await pass(5000);
    t.faults.set({ answers: [{ path, answer: 'silence', times: 1 }] });
    void t.chart().send(made(t.chart().prepareManagement('close')));
    await pass(3500);
    expect(t.broker.quantity(first)).toBe(0);
  },
);

test('a change that VevozudU never answers holds a close for 5 s at most', async () => {
  await t.enter({ sl: 40 });
  await pass(1000);
  t.faults.set({ answers: [{ path: '/Order/modify', answer: 'silence', times: 1 }] });
  const moving = t.chart().send(made(t.chart().prepareAction('modify', t.view().orders![0], 19_985)));
  await pass(100);
  const closing = t.chart().send(made(t.chart().prepareManagement('close')));
  await pass(5500);
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toEqual([0, []]);
  expect([(await moving).outcome, (await closing).outcome]).toEqual(['unknown', 'accepted']);
});

test.each([
  ['can’t be cancelled', { times: 99 }, 2],
  ['is cancelled without an answer', { times: 2, done: true }, 0],
])('a second click closes a position whose stop %s', async (_, fault, left) => {
  await t.enter({ tp: 40, sl: 40 });
  await pass(9000);
  t.faults.set({ broker: { listLag: 8000 }, answers: [{ path: '/Order/cancel', status: 500, ...fault }] });
  await t.close();
  expect(t.broker.quantity(first)).toBe(1);
  await t.close();
  expect([t.broker.quantity(first), t.broker.openOrders(first).length]).toEqual([0, left]);
  await pass(10_000);
  expect(texts().length).toBe(left ? 1 : 0);
});

test('a stop that VevozudU no longer knows doesn’t keep an overdue position open', async () => {
  await t.setRisk({ duration: 10_000 });
  await t.enter({ sl: 40 });
  await pass(8500);
  const lost = { path: '/Order/cancel', times: 1, status: 500, done: true };
  t.faults.set({ broker: { listLag: 8000 }, answers: [lost] });
  await pass(6000);
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toEqual([0, []]);
});

test.each<[string, ProtectionTag, number]>([
  ['a stop at VevozudU still covers it', 'SL1', 19_990],
  ['it is only the target', 'TP1', 20_010],
])('a touched level doesn’t close over an order that stays when %s', async (_, tag, price) => {
  await t.enter();
  await t.arm(tag, price);
  const stays =
    tag === 'SL1' ? ({ kind: 'stop', stop: 19_900 } as const) : ({ kind: 'limit', limit: 20_100 } as const);
  t.broker.place(first, { side: 'sell', ...stays });
  failCancels(4);
  t.broker.moveTo(price);
  await pass(9000);
  expect(t.broker.quantity(first)).toBe(1);
  await pass(12_000);
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toEqual([0, []]);
});

test.each([45_000, -45_000])('a clock that is %d ms ahead blinds neither stop nor limit', async clockLead => {
  await t.setRisk({ daily: { value: 200, unit: 'usd' } });
  t.page.clockLead = clockLead;
  await t.enter();
  t.broker.moveTo(19_999);
  await pass(200);
  expect(zirivezLiveTotals(t.view(), 0).freshEquity).toBeDefined();
  await t.arm('SL1', 19_990);
  t.broker.moveTo(19_990);
  await pass(500);
  expect(t.broker.quantity(first)).toBe(0);
  await pass(5000);
  await t.enter();
  t.broker.lose(first, 210);
  await pass(500);
  expect([t.writes('/Order/place').length, t.broker.quantity(first)]).toEqual([2, 0]);
});

test('prints that come a second time don’t touch a level that was armed after them', async () => {
  await t.enter();
  const replay = (price: number, age: number) => t.controllers.observe(price, Date.now() - age, t.broker.mnq);
  replay(20_000, 0);
  replay(19_995, 20_000);
  await t.arm('SL1', 19_990);
  replay(19_985, 19_000);
  await pass(1000);
  expect(t.broker.quantity(first)).toBe(1);
  t.broker.moveTo(19_990);
  await pass(1000);
  expect(t.broker.quantity(first)).toBe(0);
});

test('a position that the hub tells of just after the click isn’t taken for the one that was closed before', async () => {
  // Without its hub, this window counts its close as under way for seconds.
  const other = await openWindow(t, { connectAccount: () => ({ close() {} }) });
  await t.enter();
  await settled(other.chart().send(made(other.chart().prepareManagement('close'))));
  await pass(3000);
  t.faults.set({ broker: { listLag: 2500, eventDelay: 80, eventSpread: 0 } });
  await settled(t.chart().place(made(t.draft())));
  await settled(t.chart().manageGrouped(() => true, 'flatten'));
  expect(t.broker.quantity(first)).toBe(0);
});

test('a close beside another window’s doesn’t take a position for gone that its own order has just opened', async () => {
  const other = await openWindow(t);
  await t.enter();
  await pass(3000);
  t.faults.set({ broker: { listLag: 3000, eventDelay: 1000, eventSpread: 0 } });
  await settled(other.chart().send(made(other.chart().prepareManagement('close'))));
  await pass(300);
  await settled(t.chart().place(made(t.draft())));
  await pass(300);
  const { text } = await settled(t.chart().manageGrouped(() => true, 'flatten'));
  await pass(5000);
  expect([t.broker.quantity(first), text]).toEqual([0, expect.stringContaining('Fermeture acceptée')]);
});

test('a close that the hub’s late word leads to an ended position takes the next one, not only its stops', async () => {
  const other = await openWindow(t);
  await t.enter();
  await pass(3000);
  t.faults.set({ broker: { eventDelay: 150, eventSpread: 0 } });
  await settled(other.chart().send(made(other.chart().prepareManagement('close'))));
  t.faults.set({ broker: { fillDelay: 600 } });
  await settled(t.chart().place(made(t.draft({ tp: 400, sl: 400 }))));
  await settled(t.chart().manageGrouped(() => true, 'flatten'));
  await pass(5000);
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toEqual([0, []]);
});

test('a close that VevozudU refuses, since it knows no such position, tells of the entry that has yet to fill', async () => {
  await t.enter();
  await pass(3000);
  t.faults.set({ broker: { listLag: 3000, eventDelay: 150, eventSpread: 0 } });
  t.broker.place(first, { side: 'sell' });
  t.faults.set({ broker: { fillDelay: 600 } });
  await settled(t.chart().place(made(t.draft())));
  const { text } = await settled(t.chart().manageGrouped(() => true, 'flatten'));
  expect(text).toContain('Un ordre vient de partir');
});

test.each([
  ['whose entry late lists still show as working', 1200, false],
  ['of which another window’s hub and lists don’t tell yet', 700, true],
])('a close doesn’t call a position flat %s', async (_, after, isOther) => {
  const closer = isOther ? await openWindow(t) : t;
  await pass(20_000);
  t.faults.set({ broker: { fillDelay: 500, eventDelay: 1000, eventSpread: 0, listLag: 1000 } });
  const placing = t.chart().place(made(t.draft({ tp: 80, sl: 40 })));
  await pass(after);
  await placing;
  const { text } = await settled(closer.chart().send(made(closer.chart().prepareManagement('close'))));
  await pass(8000);
  expect([t.broker.quantity(first), text]).toEqual([0, expect.stringContaining('Fermeture acceptée')]);
});

test('a cancellation without a clear answer leaves a touched position its stop until the next attempt', async () => {
  await t.enter({ tp: 400 });
  await t.arm('SL1', 19_990);
  t.broker.place(first, { side: 'sell', kind: 'stop', stop: 19_900 });
  await pass(3000);
  t.faults.set({ answers: [{ path: '/Order/cancel', times: 1, errorCode: 4 }] });
  t.broker.moveTo(19_990);
  await pass(2000);
  expect([t.broker.quantity(first), t.broker.openOrders(first).length]).toEqual([1, 2]);
});

test('a window that opens right after a trade calls its contract flat, and clears its orders without a close', async () => {
  await t.enter();
  await t.close();
  const other = await openWindow(t);
  t.broker.place(first, { side: 'buy', kind: 'limit', limit: 19_900 });
  await pass(1000);
  const { text } = await settled(other.chart().manageGrouped(() => true, 'flatten'));
  expect([text, t.writes('closeContract').length]).toEqual([expect.stringContaining('Position à plat'), 1]);
});

test('a close without a read that comes after the stop leaves no doubt about the entry', async () => {
  await pass(16_000);
  await t.enter({ sl: 40 });
  await pass(2000);
  t.faults.set({ answers: [{ path: '/Position/searchOpen', times: 3, status: 500 }] });
  const closing = t.chart().send(made(t.chart().prepareManagement('close')));
  t.broker.moveTo(19_980);
  await settled(closing);
  t.faults.clear();
  await pass(3000);
  expect([t.broker.quantity(first), t.view().maybeOpen]).toEqual([0, false]);
});
