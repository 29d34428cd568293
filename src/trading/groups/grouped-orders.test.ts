import { afterEach, expect, test, vi } from 'vitest';
import type { LiveMarketState } from '../../feeds/types';
import { pause } from '../../shell/abortable';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { Broker } from '../accounts/account-key';
import { type ActionResult, accepted, refused, unknown } from '../action-result';
import type { CheckTime } from '../check-time';
import { placeGroupedOrder } from './grouped-entry';
import { createGroupedLinks, type GroupedLinks } from './grouped-links';
import { manageChartGroup } from './grouped-management';
import { createGroupState, isBroken, suspendedText } from './linked-group';
import { createOperations } from './operations';
import { scaledGroupQuantity } from './ratios';
import type { GroupBroker, GroupContext, GroupLeg, GroupOrder, GroupResult } from './types';

afterEach(() => vi.useRealTimers());

/** A group of two VevozudU accounts and one at IBKR, whose brokers write down what they are asked. */
function world() {
  const log: string[] = [];
  const area = createMemoryArea();
  const connections: Partial<Record<Broker, string>> = { zirivez: 'token', ibkr: 'paper' };
  const hooks = {
    prepare: async (_key: string, _aside: CheckTime['aside']): Promise<ActionResult | undefined> => undefined,
    recheck: (_key: string): ActionResult | undefined => undefined,
    /** The order waits for its account's turn. */
    turn: async (_key: string): Promise<unknown> => undefined,
    send: (key: string): ActionResult | Promise<ActionResult> => accepted('reçu', { orderId: key.length }),
  };
  const broker = (name: Broker, keys: string[]): GroupBroker => ({
    broker: name,
    endsWithConnection: name === 'ibkr',
    connection: () => connections[name],
    accounts: () => keys.map(key => ({ key, label: `Compte ${key}`, available: true })),
    exit: async () => undefined,
    async prepareGroup(lines, order, active, time) {
      const legs: GroupLeg[] = [];
      for (const line of lines) {
        const checkedAt = Date.now();
        log.push(`check ${line.key}`);
        const refusal = await hooks.prepare(line.key, time.aside);
        if (refusal) return refusal;
        const leg: GroupLeg = {
          ...line,
          checkedAt,
          async recheck() {
            leg.checkedAt = Date.now();
            return hooks.recheck(line.key);
          },
          async send() {
            await hooks.turn(line.key);
            if (!active()) return refused('trop tard');
            log.push(`send ${line.key} ${line.quantity} ${order.type} ${order.limit ?? ''}`.trim());
            return hooks.send(line.key);
          },
        };
        legs.push(leg);
      }
      return legs;
    },
    manage: async ({ action, accounts, contract, active }) =>
      accounts.map(({ key, label }) => {
        if (active()) log.push(`${action} ${key} ${contract.name}`);
        return { label, result: accepted('fait') };
      }),
    chartRow: () => undefined,
  });
  const brokers = [broker('zirivez', ['1', '22']), broker('ibkr', ['ibkr:DU3'])];
  const market = {
    contract: { id: 'mnq', name: 'MNQH6', tickSize: 0.25 },
    feedReady: true,
    depth: { best: { bid: { tick: 401, size: 1 } } },
    bestDepthAt: { bid: Date.now() },
  } as LiveMarketState;
  const context: GroupContext = {
    brokers,
    state: createGroupState(),
    operations: createOperations(() => {}),
    links: createGroupedLinks(area),
    accounts: () => brokers.flatMap(({ accounts }) => accounts()),
    chartAccount: () => '1',
    market: () => market,
    contracts: () => [],
    isReplay: () => false,
    visualBracket: () => false,
    progress() {},
  };
  const ratios = new Map(Object.entries({ 1: 100, 22: 50, 'ibkr:DU3': 150 }));
  context.state.arm({ keys: [...ratios.keys()], leader: '1', ratios, connections: { ...connections } });
  const place = (order?: Partial<GroupOrder>) =>
    placeGroupedOrder(context, { side: 'buy', type: 'market', quantity: 3, ...order }, () => true);
  const sent = () => log.filter(line => line.startsWith('send'));
  return { context, area, connections, hooks, log, sent, place };
}

test.each([
  [3, 50, 1],
  [1, 50, undefined],
  [100, 29, 29],
  [2, 225, 4],
  [Number.MAX_SAFE_INTEGER, 200, undefined],
])('a leader of %d at a ratio of %d gives %s', (quantity, ratio, scaled) => {
  expect(scaledGroupQuantity(quantity, ratio)).toBe(scaled);
});

test('every account is checked, IBKR first, before any sends its own quantity at one price', async () => {
  const { place, log } = world();
  expect(await place({ type: 'join-bid' })).toMatchObject({ outcome: 'accepted', partial: false });
  expect(log).toEqual([
    'check ibkr:DU3',
    'check 1',
    'check 22',
    'send ibkr:DU3 4 limit 100.25',
    'send 1 3 limit 100.25',
    'send 22 1 limit 100.25',
  ]);
});

/** Links the orders of an entry that all accounts have accepted. */
function remember(links: GroupedLinks, orders: Iterable<readonly [string, number]>): void {
  const entry = links.begin({ contract: 'mnq' });
  for (const order of orders) entry.join(...order);
  entry.end();
}

type World = ReturnType<typeof world>;
test.each<[Partial<GroupOrder>, (given: World) => unknown, RegExp]>([
  [{ quantity: 1 }, () => {}, /^Compte 22 · Le ratio donne/],
  [{ type: 'join-ask' }, () => {}, /^Attends un meilleur prix/],
  [{ requireOco: true }, () => {}, /sans bracket graphique/],
  [{ type: 'limit' }, () => {}, /^Vérifie le sens/],
  [{ type: 'trailing', trail: 99 }, () => {}, /^Attends une cotation récente/],
  [
    {},
    ({ connections }) => Object.assign(connections, { zirivez: 'renewed' }),
    /^Vérifie les comptes du groupe\./,
  ],
  [{}, ({ context }) => context.state.suspend(), /^Groupe suspendu/],
  [
    {},
    ({ hooks }) =>
      Object.assign(hooks, { prepare: async (key: string) => (key === '22' ? refused('Pause') : undefined) }),
    /^Pause$/,
  ],
  [
    {},
    ({ hooks, context }) => Object.assign(hooks, { prepare: async () => context.state.leave() }),
    /^La sélection des comptes a changé/,
  ],
])('one refusal stops the whole entry and says why (%#)', async (order, prepare, text) => {
  const given = world();
  prepare(given);
  expect((await given.place(order)).text).toMatch(text);
  expect(given.sent()).toEqual([]);
});

test.each([
  [45_000, 'accepted'],
  [80_000, 'refused'],
])('with a clock 45 s fast, a trailing stop on a price dated %d ms ago is %s', async (age, outcome) => {
  const { place, context } = world();
  const clockReadings = { second: 0, leads: Array(5).fill(-45_000) };
  Object.assign(context.market()!, { clockReadings, last: { price: 100, time: Date.now() - age } });
  expect((await place({ type: 'trailing', trail: 101 })).outcome).toBe(outcome);
});

test('checks that aged behind a question are made again before anything leaves', async () => {
  vi.useFakeTimers();
  const { place, hooks, sent } = world();
  hooks.prepare = (key, aside) => aside(async () => void (key === '22' && vi.advanceTimersByTime(60_000)));
  hooks.recheck = key => (key === '1' ? refused('Plafond atteint') : undefined);
  expect((await place()).text).toBe('Plafond atteint');
  expect(sent()).toEqual([]);
});

test.each([
  [4900, 300, 3],
  [4900, 3000, 2],
  [5100, 0, 0],
])(
  'after checks of %d ms, with one account’s turn %d ms later, %d orders leave',
  async (checks, turn, leaving) => {
    vi.useFakeTimers();
    const { place, hooks, sent } = world();
    hooks.prepare = async key => (key === '22' ? pause(checks).then(() => undefined) : undefined);
    hooks.turn = async key => key === '22' && pause(turn);
    const placing = place();
    await vi.advanceTimersByTimeAsync(checks + turn);
    await placing;
    expect(sent()).toHaveLength(leaving);
  },
);

test('a leg with an unknown result is named first, leaves the others linked, and asks to stop', async () => {
  const { place, hooks, context } = world();
  hooks.send = key =>
    key === '22' ? unknown('à vérifier', { orderId: 9 }) : accepted('reçu', { orderId: 7 });
  expect(await place()).toMatchObject({
    outcome: 'unknown',
    disarm: true,
    text: 'Compte 22 · 1 ct · à vérifier | Compte ibkr:DU3 · 4 ct · reçu | Compte 1 · 3 ct · reçu',
  });
  expect([...context.links.find('1', 7)!.orders.keys()]).toEqual(['ibkr:DU3', '1']);
});

test.each([
  ['1', 'an order whose account has answered'],
  ['22', 'the order of an account whose answer is late'],
])('“×” on %s, %s, takes every order of the entry along', async clicked => {
  const { place, hooks, context, log, area } = world();
  const answers = new Map<string, () => void>();
  hooks.send = key =>
    new Promise(resolve => answers.set(key, () => resolve(accepted('reçu', { orderId: 7 }))));
  const entry = place({ type: 'limit', limit: 100 });
  await vi.waitFor(() => expect(answers.size).toBe(3));
  answers.get('1')!();
  await vi.waitFor(() => expect(context.links.find('1', 7)).toBeDefined());

  // From another window.
  const links = createGroupedLinks(area);
  await links.restore();
  const link = links.cancel(clicked, 7);
  expect(link && [...link.orders.keys()]).toEqual(clicked === '1' ? ['1'] : undefined);
  await vi.waitFor(async () =>
    expect(JSON.stringify(await area.get('linkedTradingOrders'))).toContain(`"${clicked}:7"`),
  );

  expect(log.filter(line => line.startsWith('cancel-all'))).toEqual([]);
  answers.get('22')!();
  answers.get('ibkr:DU3')!();
  const { answers: told = [] } = await entry;
  const cancelled = ['1', '22', 'ibkr:DU3'].filter(key => key !== clicked);
  expect(log.filter(line => line.startsWith('cancel-all')).sort()).toEqual(
    cancelled.map(key => `cancel-all ${key} MNQH6`),
  );
  expect(
    told
      .filter(({ result }) => result.text === 'fait')
      .map(({ label }) => label)
      .sort(),
  ).toEqual(cancelled.map(key => `Compte ${key}`));
});

test('an exit does not wait for an entry: it withdraws it', async () => {
  const { place, hooks, context, log, sent } = world();
  let answer = () => {};
  hooks.prepare = () =>
    new Promise(resolve => {
      answer = () => resolve(undefined);
    });
  const entry = place();
  expect((await place()).outcome).toBe('refused');
  await manageChartGroup(context, 'flatten');
  expect(log).toContain('flatten 22 MNQH6');
  answer();
  expect((await entry).outcome).toBe('unsent');
  expect(sent()).toEqual([]);
});

test('a cancellation that hangs on one account does not hold back the close of all', async () => {
  const { context, log } = world();
  const [ibkr] = context.brokers.slice(-1);
  const { manage } = ibkr;
  ibkr.manage = task => (task.action === 'cancel-all' ? new Promise(() => {}) : manage(task));
  void manageChartGroup(context, 'cancel-all');
  expect((await manageChartGroup(context, 'flatten')).outcome).toBe('accepted');
  expect(log).toContain('flatten 22 MNQH6');
});

test('a close that hangs at one broker holds back none of the next', async () => {
  const { context, log } = world();
  const [ibkr] = context.brokers.slice(-1);
  ibkr.manage = () => new Promise(() => {});
  void manageChartGroup(context, 'flatten');
  void manageChartGroup(context, 'flatten');
  await vi.waitFor(() => expect(log.filter(line => line === 'flatten 22 MNQH6')).toHaveLength(2));
});

test.each<[string, (given: World) => Promise<GroupResult>, boolean]>([
  ['a close', ({ context }) => manageChartGroup(context, 'flatten'), true],
  ['a reversal', ({ context }) => manageChartGroup(context, 'reverse'), true],
  ['a cancellation', ({ context }) => manageChartGroup(context, 'cancel-all'), false],
  ['a Market order against it', ({ place }) => place({ side: 'sell' }), true],
  ['a Market order on its side', ({ place }) => place(), false],
  ['a limit order against it', ({ place }) => place({ side: 'sell', type: 'limit', limit: 101 }), false],
  [
    'a refused Market order',
    ({ place, hooks }) => {
      hooks.send = () => refused('Marge insuffisante');
      return place({ side: 'sell' });
    },
    false,
  ],
])(
  'a shown position outside the group is named first where it stays open: after %s',
  async (_, run, isTold) => {
    const given = world();
    const { context } = given;
    context.state.arm({ ...context.state.current()!, keys: ['22', 'ibkr:DU3'] });
    const position = { quantity: 1, average: 100 };
    context.brokers[0].chartRow = account => ({ ...account, position, orders: [] });
    const { text } = await run(given);
    expect(text.indexOf('Compte 1 · Hors du groupe')).toBe(isTold ? 0 : -1);
  },
);

test('a suspended group is still flattened whole, but not reversed, nor in another IBKR mode', async () => {
  const { context, connections, log } = world();
  connections.ibkr = 'live';
  expect(isBroken(context.state.armed()!, context.accounts(), context.brokers)).toBe(true);
  context.state.suspend();
  expect((await manageChartGroup(context, 'reverse')).text).toBe(suspendedText);
  await manageChartGroup(context, 'flatten');
  expect(log).toEqual(['flatten 1 MNQH6', 'flatten 22 MNQH6']);
});

test('a link is cancelled in its own contract, and names the account that is gone', async () => {
  const { context, log } = world();
  const orders = new Map(Object.entries({ 1: 5, 404: 6 }));
  const result = await manageChartGroup(context, 'cancel-all', { contract: 'nq', symbol: 'NQH6', orders });
  expect(log).toEqual(['cancel-all 1 NQH6']);
  expect(result.partial).toBe(true);
  expect(result.text).toMatch(/^Compte #404 · Compte indisponible.* \| Compte 1 · fait$/);
});

test('links outlive the window, each whole, without the broken and the oldest ones', async () => {
  const orders = (id: number) => ['1', '2', '3'].map(key => [key, id] as const);
  const broken = {
    contract: 'mnq',
    orders: [
      ['1', 999],
      ['2', 'text'],
    ],
  };
  const stored = Array.from({ length: 166 }, (_, id) => ({ contract: 'mnq', orders: orders(id) }));
  const area = createMemoryArea({ linkedTradingOrders: [...stored, broken, null] });
  const links = createGroupedLinks(area);
  await links.restore();
  expect([links.find('1', 0)?.orders.size, links.find('1', 999)]).toEqual([3, undefined]);
  remember(links, orders(166));
  for (const window of [links, createGroupedLinks(area)]) {
    await window.restore();
    expect(orders(0).map(([key, id]) => window.find(key, id))).toEqual([undefined, undefined, undefined]);
    expect([1, 166].map(id => window.find('2', id)?.orders.size)).toEqual([3, 3]);
  }
});

test('every window knows the links of all, whichever has entered last', async () => {
  const area = createMemoryArea();
  const [here, there] = [createGroupedLinks(area), createGroupedLinks(area)];
  await Promise.all([here.restore(), there.restore()]);
  const orders = (id: number) => ['1', '2'].map(key => [key, id] as const);
  remember(here, orders(5));
  remember(there, orders(6));
  for (const links of [here, there])
    await vi.waitFor(() => expect([5, 6].map(id => links.find('1', id)?.orders.get('2'))).toEqual([5, 6]));
});
