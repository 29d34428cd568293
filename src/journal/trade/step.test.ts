/*
 * Checks the trade step together with the study step, from a fixture market to the finished call.
 * `readTrade` runs passes until no study or past is pending and returns the latest pass, on which
 * the tests then look. The clock is faked for `Date` alone, so market and steps share one moment
 * while the waiting uses real timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import { testJournal, testMarket } from '../pass/market.fixture';
import { createStudyStep } from '../statistics/step';
import { entrySnapshot } from './snapshot';
import { createTradeStep } from './step';
import type { PassTrade } from './types';

/** The units of this moment agree on a long. */
const now = Date.parse('2026-03-06T14:00:01.500-05:00');

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now }));
afterEach(() => void vi.useRealTimers());

/** Runs passes until the studies behind the call are complete. */
async function readTrade(state: MarketState, change: Partial<Parameters<typeof createTradeStep>[0]> = {}) {
  const { journal, run } = testJournal(() => state);
  // `pastOfIdea` looks nothing up unless predictions or speech are wanted, so the demand is made
  // before the first pass.
  journal.demand('speech', () => true);
  let isAsked = true;
  const refresh = () => {
    isAsked = true;
  };
  // The trade step reads `study` from the pass, so the study group is registered first.
  journal.group('study', createStudyStep(refresh));
  journal.group('trade', createTradeStep({ readers: {}, targets: () => ({}), refresh, ...change }).read);
  await vi.waitFor(
    () => {
      // The flag is cleared before the pass runs, so a refresh asked for during that pass still
      // brings another one.
      if (isAsked) {
        isAsked = false;
        run();
      }
      const { trade, study } = journal.latest(state, now)!;
      // An undefined result fails too, so a pass that has no study yet keeps the wait going.
      expect(trade?.historyPending || study?.study.pending).toBe(false);
    },
    { interval: 20 },
  );
  return journal.latest(state, now)!;
}

/** What of a trade a trader acts on. */
function acted({ decision, message, idea, levels, setup, signal, supports, entry }: PassTrade) {
  // The whole trade can't be compared: it carries `readStudy`, a function made anew in each pass,
  // which `toEqual` would find different.
  return { decision, message, idea, levels, setup, signal, supports, entry };
}

test('a replay that holds the bars of the next days makes the same call as one that doesn’t', async () => {
  const known = await readTrade(testMarket(now, { replay: true }));
  const future = await readTrade(testMarket(now, { replay: true, future: true }));
  // Without this line the comparison below could pass on two trades that both make no call.
  expect(known.trade!.decision).toMatchObject({ side: 'buy', orderType: 'limit' });
  expect(acted(future.trade!)).toEqual(acted(known.trade!));
});

test('an old quote makes no call, no signal and no trade to size, and says so', async () => {
  const state = testMarket(now - 3 * minute);
  const pass = await readTrade(state);
  const { decision, message, idea, signal, setup, sizing } = pass.trade!;
  // `toEqual` ignores undefined properties, so the empty object says that all four are missing.
  expect({ decision, idea, signal, setup }).toEqual({});
  expect(message).toMatch('La cotation n’est pas suffisamment récente');
  expect(sizing.eligibility).toMatchObject({ allowed: false });
  expect(entrySnapshot(pass)).toMatchObject({ live: false });
});

test('an open position and a target that can’t be placed each say why there is no call', async () => {
  const position = () => ({ side: 1, entry: 21_000, quantity: 1 }) as const;
  const held = await readTrade(testMarket(now), { readers: { position } });
  expect(held.trade!.message).toMatch('Une position est déjà ouverte');
  expect(held.trade!.sizing.sample?.entered).toBeGreaterThan(0);
  // A long target at a price of 1 lies far below the entry. The projection isn't ready, but it
  // keeps its side and so can tell why.
  const long = { value: 1, unit: 'price' } as const;
  const { decision, message, levels } = (await readTrade(testMarket(now), { targets: () => ({ long }) }))
    .trade!;
  expect(decision).toBeUndefined();
  expect(message).toMatch('Le TP choisi doit être à au moins un tick du bon côté');
  expect(levels).toMatchObject({ ready: false, side: 1 });
});
