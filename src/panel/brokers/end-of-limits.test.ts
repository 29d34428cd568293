/*
 * Checks, for three brokers alike, which warnings come up when the trader leaves an account whose
 * daily limit liquidates while an order or a position is still there. Each entry of `desks` wraps
 * one broker's fixture in the same `Desk`, so the same steps run against each of them. `open` sets
 * the limit and adds the means to slow the answers and to pause. The tests then move fake time
 * through the stages of a request and compare the French lines.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { AnswerFault } from '../../../desk/faults';
import { createIbkrLimits } from '../../brokers/ibkr/account/limits';
import { always, leader, openIbkr } from '../../brokers/ibkr/ibkr.fixture';
import { cancelFromBook } from '../../brokers/ibkr/orders/cancel';
import { manageIbkrAccount } from '../../brokers/ibkr/orders/manage';
import type { RithmicOrderRequest } from '../../brokers/rithmic/rows';
import { transmitRithmicOrder } from '../../brokers/rithmic/trading/entries';
import { rithmicHolding, unwatchedLimits } from '../../brokers/rithmic/trading/guards';
import { cancelRithmicOrder } from '../../brokers/rithmic/trading/management';
import { key, openRithmic } from '../../brokers/rithmic/trading/rithmic.fixture';
import { type AccountKey, ibkrKey, zirivezKey } from '../../trading/accounts/account-key';
import { leftAtRelay } from '../../trading/accounts/end-of-limits';
import type { AccountHolding, Departure } from '../../trading/accounts/types';
import type { RiskProfiles } from '../../trading/risk/limits/profiles';
import { first, made, openTrading } from '../../trading/zirivez/trading.fixture';

/** One account of a broker, flat at first, on the chart of a window. */
interface Desk {
  account: AccountKey;
  faults: { set(faults: { answers: AnswerFault[] }): void };
  /** Where its orders and its closes arrive. */
  paths: readonly string[];
  profiles: RiskProfiles;
  /** Buys one contract, at once or far below the price. */
  buy(rests: boolean): Promise<unknown>;
  close(): Promise<unknown>;
  cancel(): Promise<unknown>;
  /**
   * The warnings for this way of leaving, one line each; empty when nothing needs asking. `kept`
   * names the accounts that stay watched all the same.
   */
  unwatched(departure: Departure, kept: readonly AccountKey[]): string[];
  holding(): AccountHolding | undefined;
}

/**
 * These are functions, so that a test opens its desk only when it runs.
 */
const desks: Record<'VevozudU' | 'IBKR' | 'Rithmic', () => Promise<Desk>> = {
  async VevozudU() {
    const t = await openTrading();
    return {
      account: zirivezKey(first),
      faults: t.faults,
      paths: ['/Order/place', '/Position/closeContract'],
      profiles: t.profiles,
      // The limit of 19 900 has to stay well below the fixture's price, or the order would fill
      // and not rest.
      buy: rests => t.chart().place(made(t.draft(rests ? { type: 'limit', limit: 19_900 } : {}))),
      close: () => t.chart().send(made(t.chart().prepareManagement('close'))),
      // Takes the first order of the view at the moment of the call, so an order must be listed by
      // then.
      cancel: () => t.chart().send(made(t.chart().prepareAction('cancel', t.view().orders![0]))),
      unwatched: (departure, kept) => t.chart().unwatchedBy(departure, kept),
      holding: () => t.chart().holding(),
    };
  },
  async IBKR() {
    const { core, faults, send, price, target, held, profiles } = await openIbkr();
    // Only the leader is watched, and `watch` and `check` do nothing: the test asks these limits
    // questions but never lets them act.
    const limits = createIbkrLimits(core, { watched: () => [leader], watch() {}, check() {} });
    return {
      account: ibkrKey(leader),
      faults,
      paths: ['/ibkr-order'],
      profiles,
      buy: rests => send(rests ? { type: 'LMT', price: price - 100 } : {}),
      close: () => manageIbkrAccount(core, 'flat', target, always),
      cancel: () => cancelFromBook(core, leader, held().orders[0], always),
      unwatched: limits.unwatchedBy,
      holding: () => limits.holding(ibkrKey(leader)),
    };
  },
  async Rithmic() {
    const { core, faults, profiles, price, click, rithmic } = await openRithmic();
    const order = { symbol: rithmic.mnq, side: 'BUY', quantity: 1 } as const;
    const send = (more: Pick<RithmicOrderRequest, 'type' | 'price'>) =>
      transmitRithmicOrder(core, key, { ...order, ...more }, always);
    return {
      account: key,
      faults,
      paths: ['/rithmic-order', '/rithmic-flat'],
      profiles,
      buy: rests => send(rests ? { type: 'LIMIT', price: price - 100 } : { type: 'MARKET' }),
      close: () => click('flat'),
      cancel: () => cancelRithmicOrder(core, key, core.state.read(key)!.orders[0].id, always),
      // This check takes the accounts that are left, not those that are kept, so `leftAtRelay`
      // works them out first from the one account of the desk.
      unwatched: (departure, kept) => unwatchedLimits(core, leftAtRelay(departure, [key], kept), departure),
      holding: () => rithmicHolding(core, key),
    };
  },
};
const brokers = Object.keys(desks) as (keyof typeof desks)[];
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * Only the end of each sentence is compared. This one speaks of a position that an order may still
 * open, the next of one that is open already.
 */
const ofOrder = expect.stringMatching(/ne liquideront pas la position qu’un ordre peut encore ouvrir\.$/);
const ofPosition = expect.stringMatching(/ne liquideront plus la position ouverte\.$/);

/**
 * Opens a desk whose daily limit is `limit` dollars and liquidates when it is reached; 0 means no
 * limit.
 */
async function open(broker: keyof typeof desks, limit = 100) {
  const desk = await desks[broker]();
  const { profiles, account } = desk;
  // VevozudU's profile is found under the bare account of the fixture, those of the other two
  // under the account key.
  const profile = broker === 'VevozudU' ? first : account;
  // The save below spreads the present config, so the stored one has to be there first.
  await profiles.profile(profile).loaded;
  const daily = { value: limit, unit: 'usd' } as const;
  // Not awaited, because time stands still until `wait` moves it; the three seconds after it let
  // the save go through.
  void profiles.save(profile, { ...profiles.profile(profile).config, daily, dailyAction: 'liquidate' });
  await wait(3000);
  // Delays the answers to orders and closes by 900 ms. With `done` the request takes effect before
  // its answer comes.
  const slow = (done: boolean) =>
    desk.faults.set({ answers: desk.paths.map(path => ({ path, delay: 900, done })) });
  return { ...desk, slow, pause: () => profiles.lock(profile, 'pauseUntil', Date.now() + 600_000) };
}

afterEach(() => {
  // Timers that are still pending go before the real clock returns, so none of them reaches the
  // next test.
  vi.clearAllTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each(brokers)('%s: who leaves an order behind is asked, but not by the window', async broker => {
  const { account, unwatched, buy, cancel, slow } = await open(broker);
  // Asks for three ways of leaving at once, with no account kept, in the order account, replay,
  // window.
  const left = () => (['account', 'replay', 'window'] as const).map(one => unwatched(one, []));
  expect(left()).toEqual([[], [], []]);
  slow(false);
  // Not awaited, for the test looks at the moments before the answer. They fall at 700, 1100 and
  // 6100 ms, and the answer is held back for 900 ms.
  void buy(true);
  // On its way, taken, and listed.
  for (const ms of [700, 400, 5000]) {
    await wait(ms);
    expect(left()).toEqual([[ofOrder], [ofOrder], []]);
  }
  // An account that stays watched asks nothing, although its order still rests.
  expect([unwatched('account', [account]), unwatched('group', [account])]).toEqual([[], []]);
  void cancel();
  await wait(1000);
  expect(left()).toEqual([[], [], []]);
});

test.each(brokers)('%s: an entry on its way asks as its position does, and an exit nothing', async broker => {
  const { unwatched, buy, close, slow } = await open(broker);
  slow(false);
  void buy(false);
  // At 500 of the 900 ms the entry is unanswered, so it counts as an order that may still open a
  // position.
  await wait(500);
  expect(unwatched('account', [])).toEqual([ofOrder]);
  await wait(5000);
  // Unlike a resting order, an open position asks when the window closes too.
  expect([unwatched('account', []), unwatched('window', [])]).toEqual([[ofPosition], [ofPosition]]);
  // The reads show what has come of it before the answer.
  slow(true);
  void close();
  const lines = new Set<string>();
  // Looks every 50 ms over five seconds, so that a line shown only briefly is caught too. The set
  // must end with the position's line alone: a close on its way never counts as an order that
  // could open something.
  for (let moment = 0; moment < 100; moment++) {
    for (const line of unwatched('account', [])) lines.add(line);
    await wait(50);
  }
  expect([[...lines], unwatched('account', [])]).toEqual([[ofPosition], []]);
});

test.each(brokers)(
  '%s: without limits an order and a position ask nothing, also in a pause',
  async broker => {
    const { unwatched, holding, buy, pause } = await open(broker, 0);
    void buy(true);
    await wait(3000);
    void pause();
    await wait(3000);
    // `isLimited` would be undefined without a holding, so false also proves that the account
    // still has one.
    expect([unwatched('account', []), holding()?.isLimited]).toEqual([[], false]);
  },
);
