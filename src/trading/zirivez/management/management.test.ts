import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  askingFilter,
  first,
  made,
  openTrading,
  pass,
  second,
  settled,
  type Trading,
} from '../trading.fixture';
import type { ContractAction, Refusal, ZirivezDraft } from '../types';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

const usd = (value: number) => ({ value, unit: 'usd' as const });
const send = (draft: ZirivezDraft | Refusal) => t.finish(t.chart().send(made(draft)));
const act = (action: ContractAction) => send(t.chart().prepareContractAction(action));
const stop = () => t.view().orders!.find(({ type }) => type === 4)!;
const stops = (id = first) => t.broker.openOrders(id).flatMap(order => order.stop ?? []);
const paths = () => t.broker.sent.map(({ path }) => path.split('/')[2]);
const texts = () => t.warnings().map(({ text }) => text);
async function moveTo(price: number): Promise<void> {
  t.broker.moveTo(price);
  await pass(500);
}

test('an order is moved as it was seen, then cancelled', async () => {
  await t.enter({ type: 'limit', limit: 19_990 });
  const [seen] = t.view().orders!;
  expect(t.chart().prepareAction('modify', seen, 19_980.1).error).toContain('aligné sur le tick');
  expect(t.chart().prepareAction('modify', seen, 19_990)).toMatchObject({ quiet: true });
  await send(t.chart().prepareAction('modify', seen, 19_980));
  expect(t.broker.openOrders(first)).toMatchObject([{ limit: 19_980 }]);
  expect(t.chart().prepareAction('modify', seen, 19_970).error).toContain('L’ordre a changé');
  const { text } = await send(t.chart().prepareAction('cancel', seen));
  expect(text).toBe(`Demande acceptée · #${seen.id}.`);
  expect(t.broker.openOrders(first)).toEqual([]);
});

test('a stop is moved, taken to break-even, and closes when dragged across the market', async () => {
  await t.enter({ quantity: 2, tp: 400, sl: 40 });
  await send(t.chart().prepareAction('modify', stop(), 19_995));
  expect((await send(t.chart().prepareProtection(stop(), 20_001))).text).toContain('SL doit être au-dessous');
  await moveTo(20_010);
  const result = await t.finish(t.chart().moveToBreakEven({ position: t.view().position! }, 2));
  expect([result.text, stops()]).toEqual([
    'Break-even appliqué à 1 stop(s) · 2/2 contrat(s) couvert(s).',
    [20_000.5],
  ]);
  await send(t.chart().prepareProtection(stop(), 20_011, { closeOnCross: true }));
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toEqual([0, []]);
});

test('break-even without a stop at the broker is held by the page', async () => {
  await t.enter({ side: 'sell', tp: 400 });
  await moveTo(19_990);
  await t.finish(t.chart().moveToBreakEven({ position: t.view().position! }, 1));
  expect(t.view().localTargets).toEqual({ SL1: 19_999.75 });
});

test('a live account may move its stop and nothing else', async () => {
  t.page.account = 4104;
  t.broker.place(4104, { stopLoss: { ticks: -40 } });
  await t.finish(t.chart().refresh());
  expect(t.view()).toMatchObject({ canProtect: true, canSend: false, canClose: false });
  await send(t.chart().prepareAction('modify', stop(), 19_995));
  expect(stops(4104)).toEqual([19_995]);
});

test('a close cancels six at a time, passes a pause, and is verified', async () => {
  await t.enter();
  for (let i = 0; i < 14; i++) t.broker.place(first, { kind: 'limit', limit: 19_900 - i });
  await settled(t.profiles.lock(first, 'pauseUntil', Date.now() + 60_000));
  await pass(500);
  expect((await t.close()).text).toMatch(/^Fermeture acceptée · Vérifications/);
  expect(new Set(t.writes('cancel').map(({ time }) => time)).size).toBe(3);
  expect(t.page.messages.at(-1)).toMatch(/Position à plat, aucun ordre ouvert.*Confirmation \d+ ms$/);
  expect([t.broker.quantity(first), t.view().closing, t.page.alarms]).toEqual([0, false, []]);
});

test('a close that was read ahead leaves without another read', async () => {
  await t.enter();
  await pass(1500);
  t.chart().primeClose();
  await pass(100);
  const clickedAt = Date.now();
  await t.close();
  expect(t.writes('closeContract')[0].time - clickedAt).toBeLessThan(20);
});

test.each([
  [{ kind: 'limit' as const, limit: 19_900 }, 'De nouveaux ordres sont ouverts'],
  [{}, 'La position a changé sur VevozudU'],
])('a close stops before any write when %o has come since it was confirmed', async (order, text) => {
  await t.enter({ sl: 40 });
  const draft = t.chart().prepareManagement('close');
  t.broker.place(first, order);
  expect((await send(draft)).text).toContain(text);
  expect(paths()).toEqual(['place']);
});

test.each([
  ['came to nothing', false, 2],
  ['was carried out', true, 1],
])('a second close waits for one that may stand, and learns that it %s', async (_, done, sent) => {
  await t.enter();
  t.faults.set({ answers: [{ path: '/Position/closeContract', times: 1, status: 500, done }] });
  const draft = made(t.chart().prepareManagement('close'));
  expect((await settled(t.chart().send(draft))).outcome).toBe('unknown');
  expect((await settled(t.chart().send(draft))).outcome).toBe('accepted');
  expect([t.broker.quantity(first), t.writes('closeContract').length]).toEqual([0, sent]);
});

test('a close that fails after its cancels warns until the position is protected or gone', async () => {
  await t.enter({ tp: 40, sl: 40 });
  t.faults.set({ answers: [{ path: '/Position/closeContract', times: 1, errorCode: 3 }] });
  await t.close();
  await pass(40_000);
  expect([texts(), t.page.alarms.length]).toEqual([[expect.stringContaining('Long 1 SANS STOP')], 1]);
  t.broker.place(first, { side: 'sell', kind: 'stop', stop: 19_990 });
  await pass(500);
  expect(texts()).toEqual([]);
});

test('a reversal asks before it costs the target, then is one order of twice the size', async () => {
  await t.enter({ side: 'sell', quantity: 2, tp: 40 });
  await t.setRisk({ ...askingFilter, contracts: 2 });
  await t.arm('SL1', 20_020);
  for (const yes of [false, true]) {
    const reversing = t.chart().send(made(t.chart().prepareContractAction('reverse')));
    await pass(500);
    expect(paths()).toEqual(['place']);
    t.page.question!.answer(yes);
    await t.finish(reversing);
  }
  expect(paths()).toEqual(['place', 'cancel', 'place']);
  expect([t.broker.quantity(first), t.chart().hasLocalTargets()]).toEqual([2, false]);
});

test('a position with a stop isn’t reversed; its orders can be cancelled and it can be flattened', async () => {
  await t.enter({ sl: 40 });
  expect(t.chart().prepareContractAction('reverse').error).toContain('autres que des TP Limit');
  await act('cancel-all');
  expect((await act('flatten')).text).toBe('Position à plat et aucun ordre ouvert sur ce contrat.');
});

/** Moves the stop up from where its line stands. */
const raiseStop = () => send(t.chart().prepareAction('modify', stop(), stop().stopPrice! + 5));

/** One contract of the target fills, and the hub tells of it too late. */
async function fillTarget(): Promise<void> {
  t.faults.set({ broker: { partialFills: 1, fillDelay: 500, eventDelay: 500 } });
  t.broker.moveTo(20_011);
  await pass(250);
}

/** One contract of a Limit entry fills. The hub tells of it, but late of what follows. */
async function fillEntry(): Promise<void> {
  t.faults.set({ broker: { partialFills: 1, fillDelay: 500 } });
  t.broker.moveTo(19_989);
  await pass(250);
  t.faults.set({ broker: { eventDelay: 500 } });
}

const refusesBracket = async () =>
  expect(t.draft({ tp: 40, sl: 40, localBracket: true }).error).toContain('déjà des ordres ouverts');

test.each<[string, object, (() => Promise<unknown>)[], held: number, stops: number[]]>([
  ['moves a stop twice', { tp: 400, sl: 80 }, [raiseStop, raiseStop], 2, [19_990]],
  [
    'moves a stop, then drags it across the market',
    { tp: 400, sl: 80 },
    [raiseStop, () => send(t.chart().prepareProtection(stop(), 20_001, { closeOnCross: true }))],
    0,
    [],
  ],
  ['cancels a stop, then reverses', { sl: 80 }, [() => act('cancel-all'), () => act('reverse')], -2, []],
  ['reverses with a target', { tp: 400 }, [() => act('reverse')], -2, []],
  [
    'reverses while its target fills',
    { tp: 40 },
    [fillTarget, () => act('reverse'), () => pass(3000)],
    1,
    [],
  ],
  ['adds a contract, then reverses too early', {}, [() => t.enter(), () => act('reverse')], 3, []],
  [
    'cancels the rest of an entry, and can’t enter as if nothing had filled',
    { type: 'limit', limit: 19_990 },
    [fillEntry, () => act('cancel-all'), refusesBracket],
    1,
    [],
  ],
])('on lists that are a second late the trader %s', async (_, exits, clicks, held, left) => {
  t.faults.set({ broker: { listLag: 1000 } });
  await t.enter({ quantity: 2, ...exits });
  await pass(4000);
  for (const click of clicks) await click();
  expect([t.broker.quantity(first), stops()]).toEqual([held, left]);
});

test('a group’s cancellation is confirmed by the lists alone', async () => {
  await t.enter({ tp: 400 });
  t.faults.set({ broker: { listLag: 1000 } });
  await pass(2000);
  const cancel = () => t.finish(t.chart().manageGrouped(() => true, 'cancel-all'));
  expect((await cancel()).text).toContain('ordres encore visibles');
  await pass(2000);
  expect((await cancel()).text).toContain('Annulations confirmées');
});

test.each([
  ['alone', () => act('cancel-all')],
  ['in a group', () => t.finish(t.chart().manageGrouped(() => true, 'cancel-all'))],
])(
  'on late lists the cancellation %s takes what this window has placed, and no stop from elsewhere',
  async (_, cancel) => {
    await t.enter({ type: 'limit', limit: 19_990 });
    t.faults.set({ broker: { listLag: 1000 } });
    await pass(2000);
    await t.enter({ type: 'limit', limit: 19_980 });
    t.broker.place(first, { side: 'sell', kind: 'stop', stop: 19_900 });
    await pass(50);
    expect((await cancel()).outcome).toBe('accepted');
    expect(t.broker.openOrders(first)).toMatchObject([{ stop: 19_900 }]);
  },
);

test('a cancellation that finds its order filled leaves the stops', async () => {
  await t.enter({ type: 'limit', limit: 19_990 });
  t.broker.place(first, { side: 'sell', kind: 'stop', stop: 19_900 });
  t.faults.set({ broker: { listLag: 1000 } });
  await pass(4000);
  t.broker.moveTo(19_989);
  await pass(100);
  expect((await act('cancel-all')).text).toBe('Cet ordre n’existe plus chez VevozudU.');
  expect([t.broker.quantity(first), stops()]).toEqual([1, [19_900]]);
});

test('an order that no list shows yet can be cancelled', async () => {
  t.faults.set({ broker: { listLag: 1000 } });
  await t.enter({ type: 'limit', limit: 19_990 });
  expect(t.view().orders).toEqual([]);
  await act('cancel-all');
  expect(t.broker.openOrders(first)).toEqual([]);
});

test('a linked account cancels, reverses and closes without a word on the chart’s line', async () => {
  t.page.linked = [second];
  t.broker.place(second, { takeProfit: { ticks: 40 } });
  const linked = t.controllers.controller(second);
  for (const [action, quantity] of [
    ['cancel-all', 1],
    ['reverse', -1],
    ['flatten', 0],
  ] as const) {
    expect((await t.finish(linked.manageGrouped(() => true, action))).outcome).toBe('accepted');
    expect([t.broker.quantity(second), t.broker.openOrders(second)]).toEqual([quantity, []]);
  }
  expect(t.page.messages).toEqual([]);
});

test.each(['group', 'strategy'])(
  'a close of the %s that has cancelled stops goes on, wherever the chart goes',
  async who => {
    await t.enter({ tp: 40, sl: 40 });
    let isSame = true;
    const still = () => isSame;
    const closing =
      who === 'group'
        ? t.chart().manageGrouped(still, 'flatten')
        : t.chart().closeStrategyPosition(t.chart().prepareManagement('close'), still);
    await pass(45);
    expect(t.writes('/Order/cancel')).toHaveLength(1);
    isSame = false;
    await t.finish(closing);
    expect([t.broker.quantity(first), t.page.alarms]).toEqual([0, []]);
  },
);

test('the daily limit liquidates past an open question, and blocks entries', async () => {
  await t.enter({ quantity: 2, tp: 400, sl: 800 });
  await t.setRisk({ ...askingFilter, daily: usd(200) });
  const asking = t.chart().place(made(t.draft()));
  await pass(500);
  t.broker.lose(first, 210);
  await pass(500);
  expect((await asking).outcome).toBe('unsent');
  expect([t.broker.quantity(first), t.broker.openOrders(first), t.page.alarms]).toEqual([0, [], []]);
  expect(t.page.messages.at(-1)).toContain(
    'Positions à zéro et ordres annulés · Compte bloqué dans l’extension.',
  );
  expect(t.draft().error).toContain('La fermeture et l’annulation restent disponibles.');
});

test('the limit of one trade closes that contract only, and is recorded as done', async () => {
  await t.setRisk({ trade: usd(100), tradeAction: 'liquidate' });
  await t.enter({ sl: 800 });
  t.broker.place(first, { symbol: t.broker.nq, kind: 'limit', limit: 19_000 });
  t.broker.lose(first, 110);
  await pass(1000);
  expect([t.broker.quantity(first), t.broker.openOrders(first).length]).toEqual([0, 1]);
  expect(t.draft().error).toBeUndefined();
});

test('a 429 after the stops are gone warns and is tried again after 3 s', async () => {
  await t.setRisk({ daily: usd(200) });
  await t.enter({ sl: 800 });
  t.faults.set({ answers: [{ path: '/Position/closeContract', times: 1, status: 429 }] });
  t.broker.lose(first, 210);
  await pass(1000);
  expect(texts()).toEqual([expect.stringContaining('SANS STOP')]);
  await pass(3500);
  expect([t.broker.quantity(first), texts()]).toEqual([0, []]);
});

test('a liquidation that fails leaves the local stop armed', async () => {
  await t.setRisk({ daily: usd(200) });
  await t.enter();
  await t.arm('SL1', 19_850);
  t.faults.set({ answers: [{ path: '/Position/closeContract', times: 1, status: 429 }] });
  t.broker.lose(first, 210);
  await pass(4000);
  expect(t.broker.quantity(first)).toBe(1);
  await moveTo(19_850);
  expect(t.broker.quantity(first)).toBe(0);
});

test('a position is closed at its longest duration', async () => {
  await t.setRisk({ duration: 10_000 });
  await t.enter({ tp: 400, sl: 400 });
  await pass(9000);
  expect(t.broker.quantity(first)).toBe(1);
  await pass(2000);
  expect(paths()).toEqual(['place', 'cancel', 'cancel', 'closeContract']);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([0, []]);
});
