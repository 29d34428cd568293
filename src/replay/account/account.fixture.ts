/*
 * Builds a replay account in memory and a host that records messages, alerts and bias reviews, so
 * that tests can play orders and bars without a page. The host and the helpers share one state
 * object, so a test that restores an earlier account must assign its fields onto that object
 * instead of replacing it.
 */
import { defaultRisk } from '../../trading/risk/limits/limits';
import type { BiasReview, RiskConfig, RiskGuards } from '../../trading/risk/types';
import type { Side } from '../../trading/sides';
import { beginAccountAdvance } from './advance';
import { openAccount } from './open-account';
import { submitReplayOrder, type TypedOrder } from './order-entry';
import type { AccountHost, TradedReplay } from './types';

/** A page that only notes what it is told. */
export function hostOf(running: AccountHost['running'], config: Partial<RiskConfig> = {}) {
  // The host hands out this same object at each call, so a test that changes its config or guards
  // is heard at the next check.
  const profile = {
    ready: true,
    saving: false,
    config: { ...defaultRisk, ...config },
    guards: {} as RiskGuards,
  };
  const said: string[] = [];
  const alerts: string[] = [];
  const reviews: { request: BiasReview; answer(confirmed: boolean): void }[] = [];
  const host: AccountHost = {
    running,
    profile: () => profile,
    market: price => ({ price, source: () => undefined, bias: () => undefined }),
    say: text => void said.push(text),
    refuse: reason => reason,
    // The promise stays open until the test calls the stored answer, which plays the trader's
    // decision.
    review: request => new Promise(answer => reviews.push({ request, answer })),
    alert: name => void alerts.push(name),
    pause() {},
    dropDrafts() {},
    disarm() {},
    refresh() {},
  };
  return { host, profile, said, alerts, reviews };
}

/** An account on MNQ without costs, at 10:00 in New York and a price of 20,000. */
export function accountOf(config: Partial<RiskConfig> = {}) {
  const start = Date.parse('2026-03-05T15:00Z');
  // A tick of 0.25 is worth 0.50, so one point is worth 2 dollars per contract.
  const state: TradedReplay = {
    ...openAccount({ start, startingBalance: 50_000, costs: { commission: 0, fee: 0 } }),
    contract: { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 },
    replayData: { bars: [] },
    replayTime: start,
    replayHasData: true,
    last: { price: 20_000, time: start },
  };
  const page = hostOf(() => state, config);
  const { host } = page;
  return {
    ...page,
    state,
    order: (side: Side, quantity: number, more: Partial<TypedOrder> = {}) =>
      submitReplayOrder(host, { side, quantity, type: 'market', ...more }),
    /** Plays one bar, so many ms after the last. */
    bar(o: number, h = o, l = o, c = o, after = 1000): void {
      const time = state.replayTime + after;
      const advance = beginAccountAdvance(host, state, () => {});
      // The account has to see the bar while the last price and the clock are still those before
      // it; the end comes once both have moved.
      advance.bar({ time, o, h, l, c });
      state.last = { price: c, time };
      state.replayTime = time;
      advance.end(time);
    },
    /** The automatic exits: cause, size and price. */
    exits: () =>
      state.orders.flatMap(({ reason, quantity, fill }) => (reason ? [[reason, quantity, fill?.price]] : [])),
  };
}
