import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AnswerFault } from '../../../desk/faults';
import type { LiveMarketState } from '../../feeds/types';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { zirivezKey } from '../accounts/account-key';
import {
  askingFilter,
  first,
  openTrading,
  pass,
  second,
  settled,
  type Trading,
} from '../zirivez/trading.fixture';
import { placeGroupedOrder } from './grouped-entry';
import { createGroupedLinks } from './grouped-links';
import { manageChartGroup } from './grouped-management';
import { createGroupState } from './linked-group';
import { createOperations } from './operations';
import type { GroupAction, GroupContext, GroupOrder } from './types';
import { zirivezGroupBroker } from './zirivez-group';

let t: Trading;
let context: GroupContext;
let rejected: string[];
/** How much later than others a read of the second account is answered, in ms, and whether it fails. */
const faults = { late: 0, isCut: false };

/** Two real accounts in a group, the first on the chart. */
beforeEach(async () => {
  t = await openTrading();
  Object.assign(faults, { late: 0, isCut: false });
  rejected = [];
  const { fetch } = globalThis;
  globalThis.fetch = async (address, init) => {
    const isRead = String(address).includes('/searchOpen');
    if (isRead && JSON.parse(String(init?.body)).accountId === second) {
      if (faults.isCut) throw new TypeError('Failed to fetch');
      if (faults.late) await new Promise(resolve => setTimeout(resolve, faults.late));
    }
    return fetch(address, init);
  };
  t.page.linked = [second];
  const broker = zirivezGroupBroker({
    token: () => t.page.token,
    accounts: () => t.broker.accounts,
    contractId: () => t.page.contract.id,
    controller: t.controllers.controller,
    profile: t.profiles.profile,
    wantsBracket: () => false,
    rejectSession: token => void rejected.push(token),
  });
  const market = { contract: t.page.contract, feedReady: true } as LiveMarketState;
  const state = createGroupState();
  context = {
    state,
    brokers: [broker],
    operations: createOperations(() => {}),
    links: createGroupedLinks(createMemoryArea()),
    accounts: broker.accounts,
    chartAccount: () => zirivezKey(first),
    market: () => market,
    contracts: () => [],
    isReplay: () => false,
    visualBracket: () => false,
    progress() {},
  };
  const keys = [first, second].map(zirivezKey);
  const ratios = new Map(keys.map(key => [key, 100]));
  state.arm({ keys, leader: keys[0], ratios, connections: { zirivez: t.page.token } });
  t.controllers.sync();
  await pass(500);
});
afterEach(() => {
  vi.restoreAllMocks();
  t.end();
});

const place = (side: GroupOrder['side'], quantity = 1) =>
  placeGroupedOrder(context, { side, type: 'market', quantity }, () => true);
const held = () => [first, second].map(id => t.broker.quantity(id));

test.each<[string, () => unknown]>([
  ['a pause', () => settled(t.profiles.lock(second, 'pauseUntil', Date.now() + 60_000))],
  ['a cap', () => t.setRisk({ contracts: 1 }, second)],
  ['a question', () => t.setRisk({ ...askingFilter, biasHorizon: '5m' }, second)],
  ['silence', () => Object.assign(faults, { late: 60_000 })],
  ['a ratio', () => context.state.arm({ ...context.state.current()!, ratios: new Map([['4101', 100]]) })],
  ['a TP/SL on the chart', () => Object.assign(context, { visualBracket: () => true })],
  ['a suspended group', () => context.state.suspend()],
  [
    'a renewed session',
    async () => {
      t.page.token = t.world.tokens.issue('demo');
      t.controllers.sync();
      await pass(500);
    },
  ],
])('%s keeps no other account of a group in its position', async (_, hold) => {
  t.page.bias = { ...t.page.bias, direction: 1 };
  t.broker.place(first, { size: 2 });
  await pass(3500);
  await hold();
  void place('sell', 2);
  await pass(500);
  expect(held()).toEqual([0, 0]);
});

test('each account says whether it is out, refused or still holds something', async () => {
  t.broker.place(first, { size: 2 });
  t.broker.place(second);
  await pass(3500);
  await settled(t.profiles.lock(second, 'pauseUntil', Date.now() + 60_000));
  const { text, partial } = await settled(place('sell', 2));
  expect(text).toMatch(
    /^\S+ · PRACTICE-4102 · Pas d’entrée · .+ · Long · 1 ct \| .+4101 · 2 ct · Fermeture acceptée/,
  );
  expect([partial, held()]).toEqual([true, [0, 1]]);
});

test.each<[string, Partial<AnswerFault> | undefined, RegExp, number]>([
  ['accepted', undefined, /^\S+ · PRACTICE-4102 · 2 ct · ENTRÉE · Demande acceptée.+ \| .+4101 · 2 ct/, -2],
  ['in doubt', { status: 500, done: true }, /^\S+ · PRACTICE-4102 · 2 ct · ENTRÉE · Résultat à vérifier/, -2],
  ['refused', { errorCode: 2 }, /^\S+ · PRACTICE-4102 · 2 ct · Pas d’entrée · .+ · À plat \| /, 0],
])(
  'where a click takes one account out, the entry on a flat one comes first: %s',
  async (_, fault, text, left) => {
    t.broker.place(first, { size: 2 });
    await pass(3500);
    if (fault) t.faults.set({ answers: [{ path: '/Order/place', times: 1, ...fault }] });
    expect((await settled(place('sell', 2))).text).toMatch(text);
    expect(held()).toEqual([0, left]);
  },
);

test('an entry beside an exit is called one also while its answer is late', async () => {
  const told = vi.spyOn(context, 'progress');
  t.broker.place(first, { size: 2 });
  await pass(3500);
  t.faults.set({ answers: [{ path: '/Order/place', delay: 6000 }] });
  await settled(place('sell', 2));
  expect(told.mock.lastCall).toEqual([
    expect.stringContaining('4102 · 2 ct · ENTRÉE · Pas encore de réponse'),
  ]);
});

const entry = { kind: 'limit', limit: 19_900 } as const;
const target = { side: 'sell', kind: 'limit', limit: 20_100 } as const;
test.each<[string, GroupAction, object[], number[], RegExp]>([
  [
    'an entry beside its position',
    'reverse',
    [{}, entry],
    [1, 1],
    /^Aucun compte inversé · VevozudU · PRACTICE-4102 · Des ordres autres que des TP/,
  ],
  ['a take-profit', 'reverse', [{}, target], [-1, -1], /Inversion transmise/],
  ['an entry and no position', 'reverse', [entry], [-1, 0], /Inversion transmise/],
  ['an entry beside its position', 'flatten', [{}, entry], [0, 0], /Position à plat/],
])(
  'while one account has %s, %s does the same for all that are in',
  async (_, action, orders, left, text) => {
    t.broker.place(first);
    for (const order of orders) t.broker.place(second, order);
    await pass(3500);
    expect((await settled(manageChartGroup(context, action))).text).toMatch(text);
    expect(held()).toEqual(left);
  },
);

test('an order that was cancelled an instant ago keeps no group from being reversed', async () => {
  for (const id of [first, second]) t.broker.place(id);
  const order = { side: 'buy', type: 'limit', quantity: 1, limit: 19_900 } as const;
  await settled(placeGroupedOrder(context, order, () => true));
  await pass(3500);
  const [{ id }] = t.broker.openOrders(first);
  await settled(manageChartGroup(context, 'cancel-all', context.links.cancel(zirivezKey(first), id)));
  await settled(manageChartGroup(context, 'reverse'));
  expect(held()).toEqual([-1, -1]);
});

test.each<[string, () => unknown]>([
  ['a silent', () => Object.assign(faults, { late: 60_000 })],
  [
    'an unreadable',
    () => {
      faults.isCut = true;
      return pass(4000);
    },
  ],
  [
    'a busy',
    () => {
      t.faults.set({ answers: [{ path: '/Order/cancel', delay: 3000 }] });
      void t.controllers.controller(second).manageGrouped(() => true, 'cancel-all');
      return pass(100);
    },
  ],
])('%s account whose orders forbid its reversal keeps the others from turning', async (_, hold) => {
  for (const order of [{}, entry]) t.broker.place(second, order);
  t.broker.place(first);
  await pass(3500);
  await hold();
  expect((await settled(manageChartGroup(context, 'reverse'))).text).toMatch(/^Aucun compte inversé/);
  await pass(20_000);
  expect(held()).toEqual([1, 1]);
});

test('a position that no read has shown yet leaves as an exit, too', async () => {
  t.broker.place(first);
  await pass(3500);
  await settled(t.profiles.lock(second, 'pauseUntil', Date.now() + 60_000));
  t.faults.set({ hubs: { silent: true } });
  t.broker.place(second);
  expect((await settled(place('sell'))).partial).toBe(false);
  expect(held()).toEqual([0, 0]);
});

test('a silent account keeps no other from leaving a second time', async () => {
  for (const id of [first, second]) t.broker.place(id, { size: 2 });
  await pass(3500);
  faults.late = 60_000;
  void place('sell');
  await pass(1000);
  void place('sell');
  await pass(1000);
  expect(held()).toEqual([0, 2]);
});

test.each([
  [2000, 'accepted', [1, 1]],
  [6000, 'refused', [0, 0]],
])('an entry whose reads take %d ms is %s, and nothing leaves later', async (late, outcome, left) => {
  await t.setRisk({ contracts: 5 }, second);
  faults.late = late;
  const answer = place('buy');
  await pass(5100);
  const result = await settled(answer);
  expect(result.outcome).toBe(outcome);
  if (outcome === 'refused') expect(result.text).toBe('VevozudU répond trop lentement : ordre non envoyé.');
  await pass(20_000);
  expect(held()).toEqual(left);
});

test('an entry whose page was held up says that it took too long', async () => {
  const answer = place('buy');
  const { now } = performance;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + 6000);
  expect((await settled(answer)).text).toContain('répond trop lentement');
  expect(held()).toEqual([0, 0]);
});

test('the time that the trader takes for a question is none of the checks', async () => {
  t.page.bias = { ...t.page.bias, direction: -1 };
  for (const id of [first, second]) await t.setRisk(askingFilter, id);
  const answer = place('buy');
  for (const id of [first, second]) {
    await pass(20_000);
    expect(t.page.question?.account).toBe(id);
    t.page.question!.answer(true);
  }
  expect((await settled(answer)).outcome).toBe('accepted');
  expect(held()).toEqual([1, 1]);
});

test('what has changed on one account behind a question about another stops the entry for both', async () => {
  t.page.bias = { ...t.page.bias, direction: -1 };
  await t.setRisk(askingFilter, first);
  await t.setRisk({ contracts: 1 }, second);
  const answer = place('buy');
  await pass(1000);
  t.broker.place(second);
  await pass(15_000);
  t.page.question!.answer(true);
  expect((await settled(answer)).text).toMatch(/PRACTICE-4102 · Maximum de 1/);
  expect(held()).toEqual([0, 1]);
});

test('a cancellation that meets the end of the session asks for a new one, and says so', async () => {
  const order = { side: 'buy', type: 'limit', quantity: 1, limit: 19_900 } as const;
  await settled(placeGroupedOrder(context, order, () => true));
  const [{ id }] = t.broker.openOrders(first);
  t.world.tokens.endAll();
  const { outcome, text } = await settled(
    manageChartGroup(context, 'cancel-all', context.links.cancel(zirivezKey(first), id)),
  );
  await pass(10);
  expect([outcome, text]).toEqual(['refused', expect.stringContaining('La session VevozudU a pris fin')]);
  expect(rejected).toContain(t.page.token);
});
