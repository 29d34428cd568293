/*
 * Lets a random trader act on a replay that jumps back and forth, and checks that the account ends
 * like one that went straight through the same actions. The list of actions links the two runs: a
 * jump back drops those that it undoes, and the rest are repeated on a new host and player. As
 * each action is stored as a seed, the same state must lead to the same deed. The protected size
 * is also compared with the position after each action.
 */
import { expect, test } from 'vitest';
import { hour } from '../../market-time/time/clock';
import type { RiskConfig } from '../../trading/risk/types';
import { replayNetPnl } from '../../trading/simulated/ledger';
import { replayOf } from '../data/replay.fixture';
import { playerOf } from '../player/player.fixture';
import { walkedSeconds } from '../player/tape.fixture';
import type { ReplayState } from '../types';
import { hostOf } from './account.fixture';
import { beginAccountAdvance } from './advance';
import { accountHistory } from './open-account';
import { cancelPendingReplayOrder, changeReplayOrderPrice } from './order-edits';
import { submitReplayOrder } from './order-entry';
import { replayDomAction } from './position-actions';
import { applyReplayBracket } from './protection/brackets';
import { applyReplayBreakEven } from './protection/break-even';
import { activePlan, currentReplayTargetLevels } from './protection/plan';
import { cancelPendingReplayTarget, closeReplayTarget, placeReplayTarget } from './protection/target-edits';
import { pendingOrders, positionAt } from './quote';
import type { AccountHost } from './types';

/** Whole numbers below a bound. */
function dice(seed: number): (below: number) => number {
  let state = seed;
  return below => {
    // The product stays near 1.04e14 at most, well inside the exact integers. A seed of 0 would
    // give 0 for ever; the seeds here start at 1.
    state = (state * 48_271) % 2_147_483_647;
    return (state >> 4) % below;
  };
}

/** One thing that a trader does; the same seed on the same account does the same. */
function act(host: AccountHost, state: ReplayState, seed: number): void {
  const roll = dice(seed);
  // An empty list still uses up a roll and gives `undefined`; without the 1 it would be a
  // remainder by zero.
  const pick = <Item>(items: readonly Item[]) => items[roll(items.length || 1)];
  // From 5 points below the last price to 5 above, in steps of 0.25, so some prices fall on the
  // wrong side and test the refusals as well.
  const near = () => state.last!.price + (roll(41) - 20) / 4;
  // Both are drawn before the deed is chosen, and either may be missing, hence the guards in the
  // list below.
  const [order, level] = [pick(pendingOrders(state)), pick(currentReplayTargetLevels(state))];
  const type = pick(['market', 'market', 'limit', 'stop-market', 'stop-limit']);
  const enter = () =>
    submitReplayOrder(host, {
      side: roll(2) ? 'buy' : 'sell',
      type,
      quantity: 1 + roll(3),
      limit: near(),
      stop: near(),
    });
  const levels = ['TP1', 'TP2', 'SL1'].map(tag => ({ tag, unit: 'ticks' as const, value: 4 + roll(30) }));
  // Entering has four of the eleven places, so that there is often a position for the other deeds
  // to work on.
  pick<() => unknown>([
    ...[enter, enter, enter, enter],
    () => order && changeReplayOrderPrice(host, order, near()),
    () => order && cancelPendingReplayOrder(host, order),
    () => replayDomAction(host, pick(['close', 'reverse', 'cancel', 'flatten'] as const)),
    () => applyReplayBracket(state, { enabled: roll(4) > 0, average: roll(2) > 0, levels }),
    () => placeReplayTarget(host, state, pick(['TP1', 'SL1']), near()),
    () =>
      level &&
      (roll(2)
        ? closeReplayTarget(host, state, level.key)
        : cancelPendingReplayTarget(host, state, level.record)),
    () => applyReplayBreakEven(host, state, roll(2)),
  ])();
}

/**
 * What must be equal in both runs. Of the candles, the number closed, the last closed one and the
 * current one stand for the series.
 */
const outcome = (state: ReplayState) => ({
  ...accountHistory(state),
  // A day that begins between two bars is noted at whichever time the clock first stood in it.
  dayChanges: state.dayChanges.map(({ day }) => day),
  locks: state.riskLocks,
  pnl: replayNetPnl(state),
  candles: [...state.series.values()].map(({ closed, current }) => [closed.length, closed.at(-1), current]),
});

const usd = (value: number) => ({ value, unit: 'usd' as const });
const start = Date.parse('2026-03-05T21:30Z');

test.each<[number, Partial<RiskConfig>]>([
  [1, {}],
  [2, { daily: usd(40), dailyAction: 'liquidate', duration: 200_000, contracts: 5 }],
  [3, { trade: usd(6), tradeAction: 'liquidate-block', gain: usd(3), gainAction: 'liquidate' }],
  [
    4,
    { daily: usd(25), maximum: usd(10), maximumAction: 'liquidate', blockLosingAdds: true, dailyTrades: 12 },
  ],
])('trader %d, who jumps back and forth over a close, ends as if he had gone straight', (seed, config) => {
  const data = replayOf(walkedSeconds(start - hour, start + 2 * hour, 10_000, seed), start);
  function open() {
    // Host and player need each other. The function reads `player` only when called, so the host
    // mustn't ask for the state before the next statement has finished.
    const { host } = hostOf(() => player.state(), config);
    const player = playerOf(data, state => beginAccountAdvance(host, state, () => {}));
    return { host, ...player };
  }
  // The dice that steer the turns are separate from those inside `act`, so repeating the actions
  // doesn't change the turns that follow.
  const roll = dice(seed + 99);
  const { host, playback, state } = open();
  let actions: { count: number; now: number; seed: number }[] = [];

  function straightRun(): ReplayState {
    const fresh = open();
    for (const action of actions) {
      // Goes bar by bar to the one before the action, each at its own time. The last step then
      // uses the recorded time, so the action meets the same bar count and clock as before.
      while (fresh.state().revealed < action.count - 1) {
        const count = fresh.state().revealed;
        fresh.run.advance(count + 1, data.bars.at(count)!.time);
      }
      fresh.run.advance(action.count, action.now);
      act(fresh.host, fresh.state(), action.seed);
    }
    // The last action may lie well before the present point, so the new run still has to catch up.
    fresh.run.advance(state().revealed, state().replayTime);
    return fresh.state();
  }

  for (let turn = 1; turn <= 160; turn++) {
    const goesBack = roll(6) === 0;
    // One turn in six goes back, and one in eight moves by five minutes instead of one.
    playback.moveByBar(goesBack ? -1 : 1, roll(8) ? '1m' : '5m');
    const { revealed, replayTime } = state();
    // Actions taken on bars that are hidden again are undone. One taken at exactly this count
    // stays.
    actions = actions.filter(({ count }) => count <= revealed);
    // The straight run starts from the beginning each time, so it is made only after a jump back
    // and on the last turn.
    if (goesBack || turn === 160) expect(outcome(state())).toEqual(outcome(straightRun()));
    // No action without a bar, right after a jump back or at the end of the data.
    if (!revealed || goesBack || revealed === data.bars.length) continue;
    const action = { count: revealed, now: replayTime, seed: 1 + roll(1_000_000) };
    actions.push(action);
    act(host, state(), action.seed);
    // Groups without any level count too, so the sum must equal the whole position and not just
    // the part with a stop or target.
    const protectedSize = activePlan(state())?.groups?.reduce((sum, { quantity }) => sum + quantity, 0);
    if (protectedSize !== undefined) expect(protectedSize).toBe(Math.abs(positionAt(state()).quantity));
  }
  // Shows that the run did cross into one new day of results, without which the title would
  // promise too much.
  expect(state().dayChanges).toHaveLength(1);
  // Keeps the test from passing on an uneventful run: the first trader, who has no limits set,
  // must have met a stop, and the others an exit whose reason starts with `risk`.
  expect(state().orders.some(({ reason }) => reason?.startsWith(seed === 1 ? 'SL' : 'risk'))).toBe(true);
});
