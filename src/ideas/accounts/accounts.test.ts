/*
 * Checks when orders are held back because the market feed runs late. Trades of a chosen apparent
 * age are fed in on a fake clock, then an idea, a strategy's entry and its close are sent through
 * the accounts. An old trade time may mean a late feed or a fast local clock, and the tests tell
 * these apart by earlier trades, by the date of a server's answer and by a jump of the clock.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { noteAnswerDate, noteTradeDate } from '../../feeds/market-clock';
import type { LiveMarketState } from '../../feeds/types';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { accepted } from '../../trading/action-result';
import { createIdeaAccounts } from './accounts';
import { createCloseNotes } from './close-notes';
import type { IdeaSource } from './source';
import type { BracketOrder } from './types';

afterEach(() => void vi.useRealTimers());

/** A live market before a broker that takes everything. */
function open() {
  vi.useFakeTimers();
  // `scope` and `market` both give this one object, so the trades written to it below are seen
  // through either.
  const state = { contract: { id: 'MNQ' } } as LiveMarketState;
  const source = {
    scope: () => ({ key: 'zirivez:1', state }),
    strategy: () => ({ permitted: true }),
    // The source accepts whatever reaches it, so an order that isn't accepted was stopped before
    // it.
    sendBracket: async () => accepted('Transmis'),
    sendStrategyOrder: async () => accepted('Transmis'),
  } as unknown as IdeaSource;
  const accounts = createIdeaAccounts({
    sources: { zirivez: source },
    market: () => state,
    chartAccount: () => undefined,
    linked: () => [],
    show() {},
    onChange() {},
    closes: createCloseNotes(createMemoryArea()),
  });
  const signal = (close: boolean) =>
    accounts.sendStrategyOrder(accounts.strategyScope()!, { side: 'buy', quantity: 1, close }, 0, () => true);
  return {
    state,
    /** Ten seconds of trades that look so many ms old when they come. */
    trade(age: number): void {
      for (let second = 0; second < 10; second++) {
        vi.advanceTimersByTime(1000);
        state.last = { price: 100, time: Date.now() - age };
        noteTradeDate(state, state.last.time);
      }
    },
    /** Whether an idea, a strategy's entry and its close leave. */
    async leave(): Promise<boolean[]> {
      const idea = accounts.sendBracket(accounts.tradeIdeaOrderScope()!, {} as BracketOrder, () => true);
      // The order of the results is idea, entry, close: `[false, false, true]` means that a
      // position can still be closed while nothing new is opened.
      const results = await Promise.all([idea, signal(false), signal(true)]);
      return results.map(({ outcome }) => outcome === 'accepted');
    },
  };
}

test.each([0, 40_000])('a feed that falls behind stops entries, with a clock %i ms fast', async fast => {
  const { state, trade, leave } = open();
  trade(fast);
  expect(await leave()).toEqual([true, true, true]);
  // As after a reconnection.
  state.clockReadings = undefined;
  // With a clock 40 s fast, trades look 40 s old at first and pass; now they look 100 s old and
  // stop entries, although the readings in `state` were cleared. At 42 s they pass again.
  trade(fast + 60_000);
  expect(await leave()).toEqual([false, false, true]);
  trade(fast + 2000);
  expect(await leave()).toEqual([true, true, true]);
});

test('a feed that is late from its start is told from a fast clock by the date of an answer', async () => {
  const { trade, leave } = open();
  trade(60_000);
  expect(await leave()).toEqual([true, true, true]);
  // This date puts the local clock 60 s ahead, which explains the whole age of the trades.
  noteAnswerDate(new Date(Date.now() - 60_000).toUTCString());
  expect(await leave()).toEqual([true, true, true]);
  // Now the clock proves right, so the same trades are 60 s late, without a new one having come.
  noteAnswerDate(new Date().toUTCString());
  expect(await leave()).toEqual([false, false, true]);
});

test('a clock that is put forward is no late feed', async () => {
  const { trade, leave } = open();
  trade(0);
  // `Date` jumps while no timer runs, so the greater age of the next trades comes from the clock
  // alone.
  vi.setSystemTime(Date.now() + 60_000);
  trade(60_000);
  expect(await leave()).toEqual([true, true, true]);
});
