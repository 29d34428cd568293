import { expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import type { AlertCondition } from '../../tables-alerts/conditions/types';
import { type ActionResult, accepted, refused, unknown, unsent } from '../../trading/action-result';
import { directionOf } from '../../trading/sides';
import type { Still, StrategyOrder, StrategyScope } from '../accounts/types';
import { createDangers } from './dangers';
import { type ChartStrategy, storedStrategy } from './definition';
import { createStrategyRunner } from './runner';
import type { ObserveOptions } from './types';

const level = (direction: 1 | -1, threshold: number): AlertCondition[] => [
  { join: 'and', type: 'price-level', frame: '5s', direction, threshold },
];
/** Closes that are a BUY, a SELL and neither. */
const [high, low, calm] = [120, 80, 100];
const settle = () => new Promise(done => setImmediate(done));

const marketOf = (replayData?: object) =>
  ({
    series: new Map([['5s', { closed: [], revision: 0 }]]),
    contract: { tickSize: 0.25 },
    ...(replayData && { replayData, replayTime: 0 }),
  }) as unknown as MarketState;

/** A strategy that buys above 110 and sells below 90, on an account whose every answer is given by hand. */
function desk(terms: Partial<ChartStrategy> = {}, replayData?: object) {
  const world = {
    state: marketOf(replayData),
    accountId: replayData ? undefined : 'one',
    now: 0,
    permitted: true,
    position: 0 as number | undefined,
    bias: 0 as number | undefined,
    status: '',
  };
  const sent: { order: StrategyOrder; still: Still; answer(result: ActionResult): Promise<unknown> }[] = [];
  const dangers = createDangers(() => {});
  const send = vi.fn((_scope: StrategyScope, order: StrategyOrder, _time: number, still: Still) => {
    return new Promise<ActionResult>(done =>
      sent.push({
        order,
        still,
        answer: result => {
          done(result);
          return settle();
        },
      }),
    );
  });
  const runner = createStrategyRunner({
    getScope: () => ({ ...world, label: `Compte ${world.accountId}`, position: () => world.position }),
    send,
    readBias: ({ series }) => {
      const confirmedAt = (series.get('5s')!.closed.at(-1)?.time ?? -5000) + 5000;
      return () => ({
        direction: world.bias,
        strength: 'weak',
        confirmedAt,
        closedStamp: `at ${confirmedAt}`,
      });
    },
    dangers,
    say: text => (world.status = text),
    changed() {},
    redraw() {},
  });
  function close(c: number, options?: ObserveOptions, ahead = 0): void {
    const { state } = world;
    const series = state.series.get('5s')!;
    series.closed.push({ time: world.now, endTime: world.now + 5000, o: c, h: c, l: c, c } satisfies Bar);
    series.revision++;
    world.now += 5000;
    if (replayData) Object.assign(state, { replayTime: world.now });
    runner.observe(state, world.now + ahead, options);
  }
  close(calm);
  runner.run(storedStrategy({ quantity: 2, buy: level(1, 110), sell: level(-1, 90), ...terms }));
  const warnings = () => dangers.warnings().map(({ text }) => text);
  const orders = () =>
    sent.map(({ order }) => `${order.close ? 'close' : 'open'} ${order.side} ${order.quantity}`);
  return { world, runner, close, sent, send, orders, warnings, dangers };
}

function armed(...terms: Parameters<typeof desk>) {
  const made = desk(...terms);
  made.runner.arm();
  return made;
}

test.each<[ChartStrategy['mode'], number, number, string[]]>([
  ['long', 0, high, ['open buy 2']],
  ['long', 0, low, []],
  ['long', 1, high, []],
  ['long', 5, low, ['close sell 5']],
  ['long', -3, high, ['close buy 3']],
  ['short', 0, high, []],
  ['both', 0, low, ['open sell 2']],
  ['both', 2, low, ['close sell 2']],
])('mode %s holding %i, at a close of %i', (mode, position, price, expected) => {
  const { world, close, orders } = armed({ mode });
  world.position = position;
  close(price);
  expect(orders()).toEqual(expected);
});

test('unarmed it only marks, and arming on a true condition waits for the next time', () => {
  const { world, runner, close, orders } = desk();
  close(high);
  expect(runner.marks(world.state)).toEqual([{ side: 'buy', time: 9999, observedAt: 10_000 }]);
  close(calm);
  // This one closes unobserved, as during a load of the history.
  world.state.series.get('5s')!.closed.push({ time: 14_999, o: high, h: high, l: high, c: high });
  runner.arm();
  close(high);
  expect(orders()).toEqual([]);
  close(calm);
  close(high);
  expect(orders()).toEqual(['open buy 2']);
});

test.each<[string, (made: ReturnType<typeof desk>) => unknown]>([
  ['another account', ({ world }) => (world.accountId = 'two')],
  ['another market', ({ world }) => (world.state = marketOf())],
  ['a cut feed', ({ world }) => (world.permitted = false)],
  ['a save', ({ runner }) => runner.run(storedStrategy({ buy: level(1, 110) }))],
  ['the trader', ({ runner }) => runner.disarm()],
])('%s calls back the order on its way and disarms', (_, change) => {
  const made = armed();
  made.close(high);
  expect(made.sent[0].still()).toBe(true);
  change(made);
  expect(made.sent[0].still()).toBe(false);
  for (const wait of [0, 4000]) {
    made.world.now += wait;
    made.runner.sync();
  }
  expect(made.runner.armed).toBe(false);
  made.world.permitted = true;
  made.runner.arm();
  expect(made.sent[0].still()).toBe(false);
});

test.each([1, undefined])('an entry no longer applies once the position reads %s', position => {
  const { world, close, sent } = armed();
  close(high);
  world.position = position;
  expect(sent[0].still()).toBe(false);
});

test.each<[string, (made: ReturnType<typeof desk>) => unknown, RegExp | undefined, boolean]>([
  [
    'an uncertain answer, after the account was left and armed again',
    ({ world, runner, close, sent }) => {
      close(high);
      world.accountId = 'two';
      runner.sync();
      runner.arm();
      return sent[0].answer(unknown('Sans réponse.'));
    },
    /Sans réponse\. Automatisation désactivée/,
    false,
  ],
  [
    'a send that raises',
    ({ send, close }) => {
      send.mockImplementation(() => JSON.parse(''));
      close(high);
    },
    /à vérifier/,
    false,
  ],
  [
    'a send that fails later',
    ({ send, close }) => {
      send.mockRejectedValue('lost');
      close(high);
      return settle();
    },
    /à vérifier/,
    false,
  ],
  [
    'a refused entry',
    ({ close, sent }) => {
      close(high);
      close(low);
      return sent[0].answer(refused('Non.'));
    },
    undefined,
    true,
  ],
  [
    'an exit before the lists show a position opened by hand',
    ({ world, runner, close }) => {
      close(low, {}, 0);
      world.now += 1000;
      world.position = 2;
      runner.sync();
    },
    /avant que la position ne soit visible/,
    true,
  ],
  [
    'an exit of a candle that closed long before the arming',
    ({ world, runner, close }) => {
      world.now += 120_000;
      runner.arm();
      Object.assign(world, { position: 2, now: 5000 });
      close(low);
    },
    /avant l’activation/,
    true,
  ],
  [
    'a close that never shows',
    async ({ world, runner, close, sent }) => {
      world.position = 2;
      close(low);
      await sent[0].answer(accepted('Oui.'));
      world.now += 15_000;
      runner.sync();
    },
    /n’apparaît pas/,
    true,
  ],
  [
    'an exit during the entry',
    ({ close, sent }) => {
      close(high);
      close(low);
      return sent[0].answer(accepted('Oui.'));
    },
    /avant la confirmation/,
    true,
  ],
  [
    'an exit before the lists show the entry',
    async ({ close, sent }) => {
      close(high);
      await sent[0].answer(accepted('Oui.'));
      close(low);
    },
    /avant la confirmation/,
    true,
  ],
  [
    'a signal on an unknown position',
    ({ world, close }) => {
      world.position = undefined;
      close(high);
    },
    /Position inconnue/,
    true,
  ],
  [
    'a cut feed while flat',
    ({ world, runner }) => {
      world.permitted = false;
      runner.sync();
      world.now += 4000;
      runner.sync();
    },
    /Aucun ordre automatique ne partira plus/,
    false,
  ],
  [
    'a renewed session while flat',
    ({ world, runner }) => {
      Object.assign(world, { state: marketOf(), accountId: undefined });
      runner.sync();
    },
    /Aucun ordre automatique ne partira plus/,
    false,
  ],
  ['a change that the trader has agreed to while flat', ({ runner }) => runner.leave(), undefined, false],
  [
    'a change that he has agreed to with an open position',
    ({ world, runner }) => {
      world.position = 2;
      runner.leave();
    },
    /Aucun signal ne fermera plus/,
    false,
  ],
  [
    'the start of a replay while flat',
    ({ world, runner }) => {
      Object.assign(world, { state: marketOf({}), accountId: undefined });
      runner.sync();
    },
    undefined,
    false,
  ],
  [
    'a cut feed, once it is armed on another account',
    ({ world, runner }) => {
      world.permitted = false;
      runner.sync();
      world.now += 4000;
      runner.sync();
      Object.assign(world, { permitted: true, accountId: 'two' });
      runner.arm();
    },
    undefined,
    true,
  ],
  [
    'a cut feed that also hides the open position',
    ({ world, runner }) => {
      world.position = 2;
      runner.sync();
      Object.assign(world, { permitted: false, position: undefined });
      runner.sync();
      world.now += 4000;
      runner.sync();
    },
    /Aucun signal ne fermera plus/,
    false,
  ],
])('what stays on screen after %s', async (_, happen, warning, staysArmed) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const made = armed({ mode: 'both' });
  await happen(made);
  expect(made.warnings().at(-1)).toEqual(warning && expect.stringMatching(warning));
  expect(made.runner.armed).toBe(staysArmed);
  expect(made.sent.length).toBeLessThan(2);
});

test.each([
  refused('HTTP 500.', { disarm: true }),
  // The cancels ahead of it are on their way: the position is about to lose its stop.
  { ...unknown('Annulation en attente dans TWS.'), disarm: false },
])(
  'a close of which nothing has left is repeated, and one that stays away rings in time: %o',
  async failure => {
    const { world, runner, close, sent, orders, warnings } = armed();
    const second = () => {
      world.now += 1000;
      runner.sync();
    };
    const fail = () => sent.at(-1)!.answer(failure);
    world.position = 2;
    close(low);
    await fail();
    for (const _ of [1, 2]) second();
    expect([orders(), warnings()]).toEqual([['close sell 2', 'close sell 2'], []]);
    await fail();
    for (const _ of [1, 2]) second();
    expect(warnings()).toEqual([
      expect.stringContaining(`${failure.text} La sortie n’est pas encore partie`),
    ]);
    // Another window has closed it.
    await fail();
    world.position = 0;
    second();
    expect([warnings(), runner.armed, sent.length]).toEqual([[], true, 3]);

    world.position = 2;
    close(calm);
    close(low);
    for (let waited = 0; waited < 30; waited++) {
      await fail();
      second();
    }
    expect(warnings()).toEqual([expect.stringContaining(`${failure.text} Automatisation désactivée`)]);
    expect(sent.length).toBeLessThan(13);
  },
);

test('a feed that is back within seconds keeps the arming, and the exit that it held back leaves', () => {
  const { world, runner, close, orders, warnings } = armed();
  Object.assign(world, { position: 2, permitted: false });
  close(low);
  expect(orders()).toEqual([]);
  world.permitted = true;
  world.now += 2000;
  runner.sync();
  expect([orders(), warnings(), runner.armed]).toEqual([['close sell 2'], [], true]);
});

test('while the account can’t be read its last position still has its exit', () => {
  const { world, runner, close, orders } = desk();
  world.position = 2;
  runner.arm();
  world.position = undefined;
  close(low);
  expect(orders()).toEqual(['close sell 2']);
});

test('an exit of the candle that closed just before the arming leaves', () => {
  const { world, runner, orders } = desk();
  const bar = { time: world.now, endTime: world.now + 5000, o: low, h: low, l: low, c: low };
  Object.assign(world, { position: 2, now: world.now + 6500 });
  runner.arm();
  world.state.series.get('5s')!.closed.push(bar);
  runner.observe(world.state, world.now);
  expect(orders()).toEqual(['close sell 2']);
});

test.each([
  ['unarmed', false, [{ side: 'buy', time: 14_999, observedAt: 15_000 }], ''],
  [
    'armed',
    true,
    [{ side: 'buy', time: 14_999, observedAt: 15_000 }],
    'Position inconnue · aucun ordre envoyé.',
  ],
])('%s, the bias is marked on an unknown position', (_, arms, marks, status) => {
  const { world, runner, close, orders, warnings } = desk({
    biasEntryEnabled: true,
    biasSelection: { '5m': ['bull-weak'] },
  });
  if (arms) runner.arm();
  world.position = undefined;
  close(calm);
  world.bias = 1;
  close(arms ? calm : low);
  expect([runner.marks(world.state), orders(), warnings()]).toEqual([marks, [], []]);
  expect(world.status).toContain(status);
});

test('it can’t be armed on a history that is still loading', () => {
  const { world, runner } = desk();
  Object.assign(world.state, { refreshingAlertHistory: true });
  runner.arm();
  expect([runner.armed, world.status]).toEqual([false, expect.stringMatching(/^Historique en cours/)]);
});

test('a history that comes in after the arming is no signal', () => {
  const hourly: AlertCondition = { ...level(1, 110)[0], frame: '1h' };
  const { world, runner, close, orders } = desk({ buy: [...level(1, 90), hourly] });
  runner.arm();
  const past = { time: -7_200_000, endTime: -3_600_000, o: high, h: high, l: high, c: high };
  world.state.series.set('1h', { ...world.state.series.get('5s')!, closed: [past] });
  runner.observe(world.state, world.now);
  close(calm);
  expect(orders()).toEqual([]);
});

test.each<[string, number, number, boolean, string[]]>([
  ['a sleep opens nothing', 0, high, false, []],
  ['a sleep still closes', 2, low, false, ['close sell 2']],
  ['a pause of the market that was watched opens', 0, high, true, ['open buy 2']],
])('a signal found ten minutes late after %s', (_, position, c, isWatched, expected) => {
  const { world, runner, orders } = armed();
  const bar = { time: world.now, endTime: world.now + 5000, o: c, h: c, l: c, c };
  Object.assign(world, { position, now: world.now + 600_000 });
  if (isWatched) runner.observe(world.state, world.now - 1000);
  world.state.series.get('5s')!.closed.push(bar);
  runner.observe(world.state, world.now);
  expect(orders()).toEqual(expected);
  if (!expected.length) expect(world.status).toMatch(/^Signal trop ancien/);
});

test('a SELL that another window has closed on, seen late, opens no short', () => {
  const { world, runner, orders } = armed({ mode: 'both' });
  const bar = { time: world.now, endTime: world.now + 5000, o: low, h: low, l: low, c: low };
  world.state.series.get('5s')!.closed.push(bar);
  // A refresh of the history keeps this window from observing, but not from following its account.
  Object.assign(world, { position: 2, now: world.now + 5200 });
  runner.sync();
  Object.assign(world, { position: 0, now: world.now + 2000 });
  runner.observe(world.state, world.now);
  expect(orders()).toEqual([]);
});

test('the result of an order that outlives the arming doesn’t hide that it has ended', async () => {
  const { world, runner, close, sent } = armed();
  world.position = 2;
  close(low);
  runner.disarm();
  await sent[0].answer(accepted('Position à plat.'));
  expect(world.status).toBe('Automatisation désactivée. Position à plat.');
});

test('a close is called back once the position has turned to the side of its signal', () => {
  const { world, close, sent } = armed();
  world.position = 2;
  close(low);
  world.position = -1;
  expect(sent[0].still()).toBe(false);
});

test('a BUY and a SELL at once are both marked and send nothing', () => {
  const { world, runner, close, orders } = armed({ mode: 'both', sell: level(1, 115) });
  close(high);
  expect([runner.marks(world.state).length, orders(), world.status]).toEqual([
    2,
    [],
    expect.stringMatching(/simultanés/),
  ]);
});

test('the table judges an entry until it leaves, and never a close', async () => {
  const { world, close, sent, orders } = armed({ biasSelection: { '5m': ['bull-weak'] } });
  close(high);
  expect([orders(), world.status]).toEqual([[], expect.stringMatching(/^Biais 5 min · Mixte/)]);
  world.bias = 1;
  close(calm);
  close(high, {}, 200);
  // The signal is dated ahead of our clock.
  expect(sent[0].still()).toBe(true);
  world.now -= 1000;
  expect(sent[0].still()).toBe(false);
  Object.assign(world, { now: world.now + 2000, bias: -1 });
  expect(sent[0].still()).toBe(false);
  await sent[0].answer(unsent('Changé.'));
  world.position = 2;
  close(low);
  expect([orders()[1], sent[1].still()]).toEqual(['close sell 2', true]);
});

test('the bias opens when it becomes admissible, not after a gap, and the conditions only close', async () => {
  const { world, close, sent, orders } = armed({
    biasEntryEnabled: true,
    biasSelection: { '5m': ['bull-weak'] },
  });
  const turn = (bias: number | undefined, price = calm) => {
    world.bias = bias;
    close(price);
  };
  for (const bias of [0, undefined, 1, 1, 0]) turn(bias, high);
  expect(orders()).toEqual([]);
  turn(1);
  await sent[0].answer(accepted('Oui.'));
  world.position = 2;
  turn(0);
  turn(1);
  turn(1, low);
  expect(orders()).toEqual(['open buy 2', 'close sell 2']);
});

test('after a jump back a replay has the marks of a straight run, and its rebuild sends nothing', () => {
  const data = {};
  const { world, runner, close, orders } = desk({}, data);
  const prices = [high, calm, low, calm, high, calm, low];
  for (const price of prices) close(price);
  const straight = runner.marks(world.state);
  expect(straight).toHaveLength(4);

  Object.assign(world, { state: marketOf(data), now: 10_000 });
  close(calm, { prime: true });
  runner.arm();
  for (const price of prices.slice(2, 5)) close(price, { rebuilding: true });
  expect([runner.marks(world.state), orders()]).toEqual([straight.slice(0, 3), []]);
  for (const price of prices.slice(5)) close(price);
  expect(runner.marks(world.state)).toEqual(straight);
});

test('for hours against a broker that checks nothing, lags and loses answers, it never adds or reverses', async () => {
  const { world, runner, close, sent, dangers } = armed({ mode: 'both' });
  let seed = 7;
  const random = () => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647;
  const book = [0, 0, 0];
  let held = 0;
  let [answered, fills, idle] = [0, 0, 0];
  for (let candle = 0; candle < 3000; candle++) {
    // The lists are ten seconds behind the book.
    book.push(held);
    world.position = random() < 0.03 ? undefined : book.at(-3);
    world.permitted = random() > 0.01;
    runner.sync();
    const [wasArmed, before] = [runner.armed, sent.length];
    close([high, low, calm][Math.floor(random() * 3)]);
    if (!wasArmed) expect(sent).toHaveLength(before);

    if (answered < sent.length && random() < 0.6) {
      const { order, still, answer } = sent[answered++];
      const leaves = still();
      if (leaves) {
        const next = held + directionOf(order.side) * order.quantity;
        expect([Math.abs(held), Math.abs(next)].sort()).toEqual([0, 2]);
        held = next;
        fills++;
      }
      const isLost = leaves && random() < 0.1;
      await answer(isLost ? unknown(`Perdu ${candle}.`) : leaves ? accepted('Oui.') : unsent('Rappelé.'));
      if (isLost) expect(JSON.stringify(dangers.warnings())).toContain(`Perdu ${candle}.`);
      idle = 0;
    }
    if (!runner.armed && ++idle > 3) runner.arm();
  }
  expect(fills).toBeGreaterThan(150);
});
