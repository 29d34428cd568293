/*
 * Sends ideas and strategy signals from two windows to one simulated broker, to check that a
 * second entry in the same contract is refused. Each window has its own source and its own entry
 * guard, but the guards share the desk's storage, which is how one window can learn of the other's
 * entry while the broker's lists lag. The rest checks when the strategy may send, and that a
 * refused order doesn't keep the contract taken.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { zirivezKey } from '../../trading/accounts/account-key';
import { first, openBroker, openWindow, pass, settled } from '../../trading/zirivez/trading.fixture';
import { createFlatEntries } from './flat-entry';
import { notFlat } from './source';
import type { BracketOrder, StrategyScope, TradeIdeaScope } from './types';
import { type ZirivezSourceNeeds, zirivezSource } from './zirivez-source';

let desk: ReturnType<typeof openBroker>;
beforeEach(() => {
  desk = openBroker();
  // Lists and events lag by 5000, but the tests send again after 1000 or less, so the first entry
  // isn't listed yet.
  desk.faults.set({ broker: { listLag: 5000, eventDelay: 5000 } });
});
afterEach(() => desk.close());

const bracket = { side: 1, quantity: 1, entry: 19_990, stop: 19_980, target: 20_010 } as const;

/** A window that sends ideas and signals to the one broker. */
async function ideaWindow() {
  const { page, chart } = await openWindow(desk);
  const shown: string[] = [];
  // Holds just what the two sending methods use; the cast hides the other needs, so a test that
  // reaches them must add them.
  const needs: Partial<ZirivezSourceNeeds> = {
    chart,
    prepare: order => chart().prepare(order),
    reviewed: (_draft, send) => send(),
    show: ({ text }) => void shown.push(text),
    entries: createFlatEntries(desk.storage),
  };
  const source = zirivezSource(needs as ZirivezSourceNeeds);
  const scope = { accountId: zirivezKey(first), state: { contract: page.contract } as MarketState };
  const signal = { side: 'buy', quantity: 1, close: false } as const;
  return {
    shown,
    send: async (what: BracketOrder['type'] | 'signal') =>
      what === 'signal'
        ? source.sendStrategyOrder(scope as StrategyScope, signal, Date.now(), () => true)
        : source.sendBracket(
            { state: scope.state } as TradeIdeaScope,
            { ...bracket, type: what },
            () => true,
          ),
  };
}

test.each([
  ['limit', 'limit'],
  ['market', 'market'],
  ['signal', 'limit'],
  ['limit', 'signal'],
] as const)(
  'after a %s in one window a %s of another stays, while the lists show nothing',
  async (one, two) => {
    const windows = [await ideaWindow(), await ideaWindow()];
    expect((await settled(windows[0].send(one))).outcome).toBe('accepted');
    await pass(1000);
    expect((await settled(windows[1].send(two))).outcome).toBe('refused');
    // One placement in all shows that the second order was stopped before the broker, and its
    // window told the reason exactly once.
    expect([desk.writes('/Order/place').length, windows[1].shown]).toEqual([1, [notFlat]]);
  },
);

// Each row overrides needs that would otherwise permit sending, so the obstacle comes from that
// one change.
test.each([
  [{}, undefined],
  [{ embedded: true }, /demande ton clic/],
  [{ chartAccount: () => undefined }, /Choisis un compte/],
])('with %o the strategy may not send, and says why', (more, obstacle) => {
  const chartAccount = () => desk.broker.accounts.find(({ id }) => id === first);
  const needs = { embedded: false, chartAccount, ...more } as Partial<ZirivezSourceNeeds>;
  const state = { contract: { name: 'MNQH6' }, feedReady: true } as MarketState;
  const scope = zirivezSource(needs as ZirivezSourceNeeds).strategy(state);
  expect(scope.permitted).toBe(!obstacle);
  expect(scope.obstacle).toEqual(obstacle && expect.stringMatching(obstacle));
});

test('an idea that the broker refused leaves the way free', async () => {
  const windows = [await ideaWindow(), await ideaWindow()];
  // The error answers one placement only, so the second window's order meets a normal broker.
  desk.faults.set({ answers: [{ path: '/Order/place', times: 1, errorCode: 2 }] });
  expect((await settled(windows[0].send('limit'))).outcome).toBe('refused');
  await pass(300);
  expect((await settled(windows[1].send('limit'))).outcome).toBe('accepted');
});
