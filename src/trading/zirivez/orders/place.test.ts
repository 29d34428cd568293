import { afterEach, beforeEach, expect, test } from 'vitest';
import { startCheckTime } from '../../check-time';
import { biasCancellation, biasChanged } from '../../risk/orders/order-block';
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
import type { ZirivezOrderRequest } from '../types';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

const limit = { type: 'limit', limit: 19_990 };
const level = (tag: string, value: number) => ({ tag, value, unit: 'ticks' as const });
const slices = { quantity: 3, levels: [level('TP1', 8), level('TP2', 16), level('SL1', 10)] };
const answer = (fault: object, path = '/Order/place') =>
  t.faults.set({ answers: [{ path, times: 1, ...fault }] });

test('an entry leaves once, in the wire format, and the view follows', async () => {
  const draft = made(t.draft({ quantity: 2, tp: 40, sl: 20 }));
  const [result, again] = await t.finish(Promise.all([t.chart().place(draft), t.chart().place(draft)]));
  expect(result.text).toMatch(/^Demande acceptée · #\d+\. · Vérifications \d+ ms · Réponse VevozudU \d+ ms$/);
  expect([again.outcome, (await t.chart().place(draft)).outcome]).toEqual(['refused', 'refused']);
  expect(t.broker.sent.map(({ body }) => JSON.stringify(body).replace(/-[\da-f-]{36}/, ''))).toEqual([
    `{"accountId":4101,"contractId":"${t.broker.mnq}","type":2,"side":0,"size":2,"takeProfitBracket":{"ticks":40,"type":1},"stopLossBracket":{"ticks":-20,"type":4},"customTag":"extension"}`,
  ]);
  expect(t.view()).toMatchObject({ position: { size: 2 }, orders: { length: 2 }, canSend: true });
  expect(t.view().stats?.daily).toBeCloseTo(-1.24);
  expect(t.warnings()).toEqual([]);
});

test.each([
  [{ type: 'stop-limit' }, 'Vérifie le type d’ordre'],
  [{ quantity: 1.5 }, 'Vérifie le type d’ordre'],
  [{ type: 'join-bid', side: 'sell' as const }, 'Join Bid s’utilise'],
  [{ type: 'limit', limit: 100.13 }, 'Indique un prix aligné'],
  [{ type: 'limit' }, 'Indique un prix aligné'],
  [{ type: 'limit', limit: 0 }, 'Indique un prix aligné'],
  [{ sl: 2.5 }, 'SL1 doit représenter'],
  [{ ...limit, localBracket: true }, 'entrées Market'],
  [{ localBracket: true, sl: 10 }, 'Règle TP1 et SL1'],
])('%o makes no draft', (order, text) => expect(t.draft(order).error).toContain(text));

test('slices share a tag, and a failure names those that stand', async () => {
  expect(made(t.draft(slices)).summary).toContain(
    '2 ct · TP1 8 ticks / SL1 10 ticks | 1 ct · TP2 16 ticks / SL1 10 ticks',
  );
  expect((await t.enter(slices)).text).toMatch(/^2 entrées avec brackets acceptées · #\d+, #\d+\.$/);
  const [one, two] = t.broker.sent.map(({ body }) => String(body.customTag));
  expect(two).toBe(one.replace(/-1$/, '-2'));

  const sending = t.chart().place(made(t.draft(slices)));
  while (t.broker.sent.length < 3) await pass(1);
  answer({ errorCode: 2, errorMessage: 'Marge.' });
  const result = await settled(sending);
  expect(result.text).toMatch(/^Marge\. · Entrées déjà acceptées : #\d+\. Envoi arrêté\.$/);
  expect(result.disarm).toBe(true);
});

test.each([
  [{ errorCode: 2, errorMessage: 'Non.' }, 'refused'],
  [{ errorCode: 6 }, 'unknown'],
  [{ status: 408 }, 'unknown'],
  [{ status: 500 }, 'unknown'],
  [{ answer: 'malformed' }, 'unknown'],
  [{ answer: 'cut' }, 'unknown'],
  [{ answer: 'silence' }, 'unknown'],
])('the answer %o is %s', async (fault, outcome) => {
  answer(fault);
  expect((await t.enter(limit)).outcome).toBe(outcome);
  expect(t.broker.sent).toHaveLength(1);
});

test('an account with the platform’s brackets takes a bare entry and explains the refusal of another', async () => {
  t.broker.setAccount(first, { positionBrackets: { takeProfit: 40, stopLoss: 20 } });
  expect((await t.enter({ tp: 8, sl: 8 })).text).toContain('Active Auto OCO Brackets');
  await t.enter();
  expect(t.view().orders).toHaveLength(2);
});

test.each([[limit], [{}]])(
  'an order that stands after a lost answer is found by its tag (%o)',
  async order => {
    answer({ answer: 'malformed', done: true });
    expect((await settled(t.chart().place(made(t.draft(order))))).outcome).toBe('unknown');
    await pass(1000);
    expect(t.warnings()).toMatchObject([{ text: expect.stringContaining('est bien passé') }]);
    expect(t.page.alarms).toHaveLength(1);
    t.warnings()[0].actions[0].run();
    expect(t.warnings()).toEqual([]);
  },
);

test('after an unknown result entries wait for a read, and the order counts against the caps unseen', async () => {
  await t.setRisk({ contracts: 1 });
  t.faults.set({ broker: { listLag: 10_000 } });
  answer({ status: 500, done: true });
  const next = made(t.draft({ type: 'limit', limit: 19_980 }));
  await settled(t.chart().place(made(t.draft(limit))));
  await pass(600);
  expect(await settled(t.chart().place(next))).toMatchObject({ outcome: 'refused', reviewed: true });

  await t.setRisk({ contracts: 0 });
  answer({ status: 500 });
  const result = await settled(
    t
      .chart()
      .place(made(t.draft(limit)))
      .then(() => t.chart().place(next)),
  );
  expect(result.text).toContain('Attends la prochaine lecture');
  expect(t.broker.sent).toHaveLength(2);
});

test('a sure refusal frees the caps; the daily count is of entry orders', async () => {
  await t.setRisk({ contracts: 2, dailyTrades: 1 });
  answer({ errorCode: 2 });
  await t.enter();
  expect((await t.enter({ quantity: 2 })).outcome).toBe('accepted');
  await t.close();
  await pass(16_000);
  expect((await t.enter()).outcome).toBe('refused');
  expect(t.page.blocks).toHaveLength(1);
});

test.each([[limit], [{}]])(
  'a request that the browser repeats raises the staying warning (%o)',
  async order => {
    t.network.repeats = 1;
    await t.enter(order);
    expect(t.warnings()).toMatchObject([{ text: expect.stringContaining('en double'), urgent: true }]);
  },
);

test('an order accepted and then rejected is said to be missing; one that is only late is taken back', async () => {
  answer({ answer: 'rejected' });
  const { orderId } = await t.enter(limit);
  await pass(1500);
  expect(t.warnings()).toMatchObject([
    { text: expect.stringContaining(`#${orderId} introuvable, vérifie VevozudU`) },
  ]);

  t.faults.set({ broker: { listLag: 5000 } });
  await t.enter(limit);
  await pass(9000);
  expect(t.warnings()).toHaveLength(1);
});

test.each([
  ['confirmed', () => t.page.question!.answer(true), /^2 entrées/, 2],
  ['declined', () => t.page.question!.answer(false), biasCancellation, 0],
  [
    'overtaken by another bias',
    () => {
      t.page.bias = { ...t.page.bias, strength: 'weak' };
      t.page.question!.answer(true);
    },
    biasChanged,
    0,
  ],
  [
    'overtaken by another account',
    () => {
      t.page.account = second;
      t.controllers.sync();
    },
    'Le compte ou le contrat a changé.',
    0,
  ],
])('a bias warning %s is asked once, with the account free', async (_, react, text, sent) => {
  await t.setRisk(askingFilter);
  const sending = t.chart().place(made(t.draft(slices)));
  await pass(500);
  expect(t.view().pending).toBe(false);
  expect(await settled(t.profiles.runEntry(first, () => 'free'))).toBe('free');
  react();
  expect((await settled(sending)).text).toMatch(text);
  expect(t.broker.sent).toHaveLength(sent);
});

test('a draft doesn’t outlive its account or its session', async () => {
  const draft = made(t.draft());
  const controller = t.chart();
  t.page.account = second;
  expect((await settled(controller.place(draft))).outcome).toBe('refused');
  expect((await settled(t.chart().place(draft))).outcome).toBe('refused');
  t.page.account = first;
  t.page.token = t.world.tokens.issue('demo');
  await t.finish(t.chart().refresh());
  expect((await settled(t.chart().place(draft))).outcome).toBe('refused');
  expect(t.broker.sent).toEqual([]);
});

test('a group’s order is checked again when old, without a second question, and obeys a pause', async () => {
  t.page.linked = [second];
  await t.setRisk({ ...askingFilter, contracts: 2 }, second);
  const linked = () => t.controllers.controller(second);
  const time = startCheckTime();
  const askOthers = () => time.aside(() => pass(11_000));
  async function prepared() {
    const order = { type: 'market', side: 'buy', quantity: 1 } as const;
    const entry = made(await settled(linked().prepareGrouped(order, () => true, time)));
    const checking = entry.recheck();
    await pass(500);
    t.page.question!.answer(true);
    expect(await settled(checking)).toBeUndefined();
    return entry;
  }
  const leg = await prepared();
  await askOthers();
  expect((await t.finish(leg.send())).outcome).toBe('accepted');
  expect((await leg.send()).outcome).toBe('refused');

  const late = await prepared();
  const paused = await prepared();
  t.broker.place(second);
  await askOthers();
  expect((await settled(late.recheck()))?.error).toContain('Maximum de 2');
  await settled(t.profiles.lock(second, 'pauseUntil', Date.now() + 60_000));
  expect((await settled(paused.send())).text).toBe('Pause de trading active.');
  expect(t.broker.sent).toHaveLength(1);
});

test('an automation enters only a flat contract', async () => {
  const notFlat = 'Ce contrat a une position ou un ordre à vérifier.';
  const place = () => settled(t.chart().place(made(t.draft()), () => true));
  await t.enter(limit);
  expect((await place()).text).toBe(notFlat);
  await pass(20_000);
  // The order fills, and the lists don't show its position yet.
  t.faults.set({ broker: { listLag: 1000 } });
  t.broker.moveTo(19_989);
  await pass(150);
  expect([(await place()).text, t.broker.quantity(first)]).toEqual([notFlat, 1]);
});

test('a pause can’t start beside an order that may open a position', async () => {
  t.faults.set({ broker: { listLag: 5000 } });
  await t.enter();
  await expect(settled(t.chart().verifyPause())).rejects.toThrow('ordre récemment envoyé');
  await pass(7000);
  await settled(t.chart().verifyPause());
  t.faults.clear();
  await t.enter(limit);
  await expect(settled(t.chart().verifyPause())).rejects.toThrow('Annule d’abord');
});

test('inside a VevozudU page nothing leaves without its permit', async () => {
  t.end();
  t = await openTrading(undefined, {
    authorizeWrite() {
      throw new Error('Sans permis.');
    },
  });
  expect(await t.enter()).toMatchObject({ outcome: 'refused', text: 'Sans permis.' });
  expect(t.broker.sent).toEqual([]);
});

test('a Market exit leaves without the bracket, and opens nothing on lists that are late', async () => {
  const exit = { side: 'sell', tp: 40, sl: 20 } as const;
  await t.enter({ quantity: 2 });
  const late = made(t.draft({ ...exit, quantity: 2 }));
  expect(late.summary).toMatch(/Vente 2 · Market · Sortie sans bracket$/);
  expect(made(t.draft({ side: 'sell' })).summary).toMatch(/Vente 1 · Market$/);
  await t.enter(exit);
  expect((await t.finish(t.chart().place(late))).text).toContain('La position a changé');
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toEqual([1, []]);

  t.faults.set({ broker: { listLag: 4000 } });
  await t.enter(exit);
  await t.enter(exit);
  expect([t.broker.quantity(first), t.broker.openOrders(first)]).toEqual([0, []]);
});

test.each<[string, () => unknown, Partial<ZirivezOrderRequest>?]>([
  ['a pause', () => settled(t.profiles.lock(first, 'pauseUntil', Date.now() + 60_000))],
  ['a cap', () => t.setRisk({ contracts: 2 }), { tp: 40, sl: 20 }],
  ['a bias filter', () => t.setRisk({ ...askingFilter, biasProtectionAction: 'block' })],
  ['a local bracket', () => {}, { localBracket: true, tp: 40, sl: 20 }],
  ['an unreadable account', () => t.faults.set({ answers: [{ path: '/Order/searchOpen', status: 500 }] })],
])('%s doesn’t keep the opposite Market button from taking a position off', async (_, hold, order) => {
  t.page.bias = { ...t.page.bias, direction: 1 };
  await t.enter({ quantity: 2, sl: 400 });
  await hold();
  await pass(4000);
  await t.enter({ side: 'sell', quantity: 2, ...order });
  expect([t.broker.quantity(first), t.page.blocks]).toEqual([0, []]);
});

test('a group’s opposite Market button is an exit on each account, too', async () => {
  t.page.linked = [second];
  t.broker.place(second, { size: 2 });
  const linked = t.controllers.controller(second);
  await settled(t.profiles.lock(second, 'pauseUntil', Date.now() + 60_000));
  const exit = (quantity: number) => settled(linked.groupedExit({ type: 'market', side: 'sell', quantity }));
  expect(await exit(3)).toBeUndefined();
  const send = (await exit(2))!;
  expect((await t.finish(send())).outcome).toBe('accepted');
  expect([t.broker.quantity(second), await exit(2)]).toEqual([0, undefined]);
});
