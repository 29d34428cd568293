/*
 * Runs the replay's source through `createIdeaAccounts`, the way the ideas reach it, with a
 * simulated account driven bar by bar. One test follows a bracket from its limit entry to its
 * stop, the other a strategy's market orders in and out.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { accountOf } from '../../replay/account/account.fixture';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createIdeaAccounts } from './accounts';
import { createCloseNotes } from './close-notes';
import { replaySource } from './replay-source';

function open() {
  const account = accountOf();
  const accounts = createIdeaAccounts({
    sources: { replay: replaySource(account.host) },
    market: () => account.state as unknown as MarketState,
    // An account of a broker without a source here: the tests work only because the replay goes
    // first.
    chartAccount: () => 'ibkr:DU1',
    linked: () => [],
    show() {},
    onChange() {},
    closes: createCloseNotes(createMemoryArea()),
  });
  return { ...account, accounts };
}

test('an idea enters the replay once, with its stop, whatever account is chosen', async () => {
  const { accounts, bar, exits } = open();
  const scope = accounts.tradeIdeaOrderScope()!;
  expect(scope).toMatchObject({ key: 'replay', equity: 50_000, contracts: 3, error: '' });
  const order = {
    side: 1,
    type: 'limit',
    quantity: 2,
    entry: 19_990,
    stop: 19_985,
    target: 20_002.5,
  } as const;
  const send = async (still = true) => (await accounts.sendBracket(scope, order, () => still)).outcome;
  // The first send fails its `still`, the second places the limit, and the third finds that limit
  // waiting.
  expect([await send(false), await send(), await send()]).toEqual(['refused', 'accepted', 'refused']);
  expect(accounts.tradeIdeaOrderScope()!.errorKind).toBe('occupied');
  // A waiting order leaves the risk unknown instead of zero.
  expect(accounts.readPositionSizingAccounts()[0].existingRisk).toBeUndefined();
  // The price comes down to the limit of 19,990, so the entry fills there.
  bar(19_995, 19_995, 19_990, 19_990);
  expect(accounts.biasAutomationPosition()).toEqual({ quantity: 2, average: 19_990, stop: 19_985 });
  // The fall to 19,980 crosses the stop, and both contracts leave at its price of 19,985.
  bar(19_990, 19_990, 19_980, 19_980);
  expect(exits()).toEqual([['SL1', 2, 19_985]]);
});

test('a strategy’s order fills at the next quote and never adds to a position', () => {
  const { accounts, state, bar } = open();
  const scope = accounts.strategyScope()!;
  const send = (side: 'buy' | 'sell', close: boolean) =>
    accounts.sendStrategyOrder(scope, { side, quantity: 1, close }, state.replayTime, () => true);
  expect(send('buy', false)).toMatchObject({ outcome: 'accepted' });
  expect(send('buy', false)).toMatchObject({ text: 'Un ordre Replay est déjà en attente.' });
  // The order is placed but has no fill until the next bar.
  expect(scope.position()).toBe(0);
  bar(20_004);
  expect([scope.position(), state.orders[0].fill?.price]).toEqual([1, 20_004]);
  // Nothing is waiting any more; now the open position refuses the entry.
  expect(send('buy', false)).toMatchObject({ outcome: 'refused' });
  send('sell', true);
  bar(20_006);
  expect(scope.position()).toBe(0);
});
