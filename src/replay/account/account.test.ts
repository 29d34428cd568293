/*
 * Plays orders and bars through an in-memory replay account and checks what its rules do: risk
 * limits, pauses, brackets, hand-placed levels, chart alerts and the bias review. A test places
 * orders at the last price or at a limit, then plays bars that move the clock by one second unless
 * told otherwise. Expected prices follow from 2 dollars a point per contract, and exits lists only
 * the orders that carry a reason, so orders typed by hand do not appear there.
 */
import { expect, test, vi } from 'vitest';
import { calendarDay, minute } from '../../market-time/time/clock';
import { number } from '../../shell/formats';
import type { RiskConfig } from '../../trading/risk/types';
import type { BracketLevel } from '../../trading/targets/types';
import { accountOf } from './account.fixture';
import { replayRisk } from './account-risk';
import { createReplayChartPlan } from './chart-plan';
import { openAccount } from './open-account';
import { changeReplayOrderPrice } from './order-edits';
import { replayDomAction } from './position-actions';
import { applyReplayBracket } from './protection/brackets';
import { applyReplayBreakEven } from './protection/break-even';
import { currentReplayTargetLevels } from './protection/plan';
import {
  cancelPendingReplayTarget,
  closeReplayTarget,
  placeReplayTarget,
  replayTargetStillActive,
} from './protection/target-edits';
import { positionAt } from './quote';
import { adoptRiskSettings } from './risk-exits';
import type { TradedReplay } from './types';

const usd = (value: number) => ({ value, unit: 'usd' as const });
const points = (distances: Record<string, number>): BracketLevel[] =>
  Object.entries(distances).map(([tag, value]) => ({ tag, value, unit: 'points' }));
/**
 * Each level becomes its key, price and size; in brackets by entry the key starts with the id of
 * the order that opened the entry.
 */
const levelsOf = (state: TradedReplay) =>
  currentReplayTargetLevels(state).map(({ key, price, quantity }) => `${key} ${price} ×${quantity}`);

/**
 * With average true, one bracket covers the whole position from its average price; with false,
 * each entry has its own.
 */
function bracketed(average: boolean, distances: Record<string, number>) {
  const account = accountOf();
  applyReplayBracket(account.state, { enabled: true, average, levels: points(distances) });
  return account;
}

// Two contracts make 4 dollars a point, so 100 dollars is 25 points and gives 19,975. A limit of
// 100.40 is 25.1 points, and the price goes to the next tick beyond it, 19,974.75 for the long. In
// the last row the bar reaches both the trade loss at 19,990 and the gain at 20,005, and the loss
// wins.
test.each<['buy' | 'sell', Partial<RiskConfig>, string, number]>([
  ['buy', { daily: usd(100) }, 'risk-daily-loss', 19_975],
  ['buy', { daily: usd(100.4) }, 'risk-daily-loss', 19_974.75],
  ['sell', { maximum: usd(100.4) }, 'risk-maximum-loss', 20_025.25],
  ['buy', { gain: usd(100.4) }, 'risk-daily-gain', 20_025.25],
  ['sell', { gain: usd(100.4) }, 'risk-daily-gain', 19_974.75],
  ['buy', { trade: usd(40), gain: usd(20) }, 'risk-trade-loss', 19_990],
])('a wide bar liquidates a %s under %j where the limit was crossed', (side, config, reason, price) => {
  const { order, bar, exits, state } = accountOf(config);
  order(side, 2);
  // The bar's low is 19,900, so this order is never reached; it is there to show that a
  // liquidation also cancels what is waiting.
  order('buy', 1, { type: 'limit', limit: 19_000 });
  bar(20_000, 20_100, 19_900, 20_000);
  expect(exits()).toEqual([[reason, 2, price]]);
  expect(state.orders[1].cancelledAt).toBe(state.replayTime);
});

test('a blocking daily loss holds until the next day, and looking at the account locks nothing', () => {
  const { order, bar, host, state, said } = accountOf({ daily: usd(100) });
  order('buy', 2);
  // The price of 19,000 is set on a copy, where the loss is 4,000 dollars. The returned risk is
  // locked, while the account's own locks must stay empty.
  expect(
    replayRisk(host, { ...state, last: { price: 19_000, time: state.replayTime } }).risk.dailyLocked,
  ).toBe(true);
  expect(state.riskLocks).toEqual({});
  // Fifty points on two contracts lose 200 dollars, past the limit of 100.
  bar(19_950);
  expect(said.at(-1)).toMatch(
    /^Limite de perte quotidienne atteinte · Liquidation · Trading bloqué · Vente 2 .* À plat\.$/,
  );
  expect(order('buy', 1)).toMatch(/Trading bloqué jusqu’à la prochaine séance\.$/);
  bar(19_950, 19_950, 19_950, 19_950, calendarDay);
  expect(order('buy', 1)).toMatch(/Long 1\.$/);
});

test('a jump back remembers a liquidation that was done, and forgets one that is still to come', () => {
  const { order, bar, state, exits } = accountOf({ daily: usd(100), dailyAction: 'liquidate' });
  const start = state.replayTime;
  // Opens the account again from its own history, cut at the given time.
  const rewound = (rewindTo: number) =>
    openAccount({ ...state, start, restored: { history: state, rewindTo } });
  order('buy', 2);
  bar(19_950);
  order('buy', 1);
  bar(19_940);
  // Rewinding to the present keeps the lock of the liquidation already done. Without it, the next
  // bar would liquidate the new long, as the day's loss is still over 100.
  Object.assign(state, rewound(state.replayTime));
  bar(19_930);
  expect(exits()).toHaveLength(1);
  expect(rewound(start).riskLocks).toEqual({});
});

test.each<[string, Partial<RiskConfig>, Partial<RiskConfig>]>([
  ['daily loss', { daily: usd(20), dailyAction: 'liquidate' }, { daily: usd(100) }],
  ['maximum loss', { maximum: usd(20) }, { maximum: usd(100) }],
])('another %s is a new limit, also after a jump back to before it was set', (_, first, change) => {
  // The first loss is 15 points, or 30 dollars, over the limit of 20. Under the new limit of 100 a
  // long from 19,985 has 70 dollars left, which is 35 points: 19,951 makes 98 in all and holds,
  // 19,950 makes 100 and liquidates.
  const { order, bar, host, profile, state, exits } = accountOf(first);
  order('buy', 1);
  bar(19_985);
  const { last, replayTime } = state;
  // Moves the clock on, so that the new settings are adopted after the time that the jump goes
  // back to.
  bar(19_985);
  const before = profile.config;
  profile.config = { ...before, ...change };
  adoptRiskSettings(host, state, before, profile.config);
  for (let round = 0; round < 2; round++) {
    order('buy', 1);
    bar(19_951);
    expect(exits()).toHaveLength(1);
    bar(19_950);
    expect(exits()).toHaveLength(2);
    const restored = { history: state, rewindTo: replayTime };
    // The saved price and time are put back too, so that the second round buys at 19,985 again and
    // must end the same way.
    Object.assign(state, openAccount({ ...state, start: replayTime, restored }), { last, replayTime });
  }
});

test('a position leaves at the open of the first bar at which its time is up', () => {
  const { order, bar, exits } = accountOf({ duration: 5 * minute });
  order('sell', 1);
  // This bar comes one second before the five minutes are up; the next lands exactly on them and
  // exits at its open, not at its close of 20,005.
  bar(20_001, 20_001, 20_001, 20_001, 5 * minute - 1000);
  bar(20_002, 20_009, 20_000, 20_005);
  expect(exits()).toEqual([['risk-duration', 1, 20_002]]);
});

test('a pause lets a position out and nothing in, and only a waiting order counts the others against a cap', () => {
  const { order, bar, profile, state } = accountOf({ contracts: 3 });
  order('buy', 2, { type: 'limit', limit: 19_990 });
  // Two waiting contracts and two more would make 4, over the cap of 3.
  expect(order('buy', 2, { type: 'limit', limit: 19_980 })).toMatch(/^Maximum de 3 contrat/);
  expect(order('buy', 1)).toMatch(/Long 1\.$/);
  profile.guards.pauseUntil = Date.now() + calendarDay;
  // The bar goes through the limit of 19,990, yet the pause keeps the order from filling.
  bar(19_985);
  expect(state.orders[0].fill).toBeUndefined();
  expect(order('buy', 1)).toBe('Pause de trading active.');
  expect(order('sell', 1)).toMatch(/À plat\.$/);
});

test('a waiting order that would add to a losing position is cancelled when it is reached', () => {
  const { order, bar, state, said } = accountOf({ blockLosingAdds: true });
  order('buy', 1);
  order('buy', 1, { type: 'limit', limit: 19_990 });
  // The check is made when the price gets there: at 19,990 the long from 20,000 is losing.
  bar(19_995, 19_995, 19_985, 19_988);
  expect(state.orders[1]).toMatchObject({ cancelledAt: state.replayTime });
  expect(said.at(-1)).toMatch(/^Achat bloqué · Long perdant/);
});

test('a moved limit that crosses the market fills at the last price', () => {
  const { order, host, state, said } = accountOf();
  order('buy', 1, { type: 'limit', limit: 19_990 });
  changeReplayOrderPrice(host, state.orders[0], Number.NaN);
  // A buy limit of 20,010 lies above the last price, so it fills at once at the better 20,000.
  changeReplayOrderPrice(host, state.orders[0], 20_010);
  expect(said).toEqual(['Indique un prix Limit valide.', `Limit #1 exécuté à ${number(20_000)}.`]);
});

test('the common bracket follows the average price, and the stop wins a bar that reaches both', () => {
  const { order, bar, state, exits, alerts } = bracketed(true, { TP1: 20, TP2: 30, SL1: 10 });
  order('buy', 1);
  bar(20_004);
  order('buy', 1);
  // Entries at 20,000 and 20,004 average 20,002, so the target is 20,022 and the stop 19,992. The
  // next bar spans both.
  expect(levelsOf(state)).toEqual(['TP1 20022 ×2', 'SL1 19992 ×2']);
  bar(20_004, 20_030, 19_990, 20_000);
  expect([exits(), alerts, levelsOf(state)]).toEqual([[['SL1', 2, 19_992]], ['SL1 exécuté · 2 ct'], []]);
});

test('brackets by entry are trimmed by exits and made anew by a reversal', () => {
  const { order, bar, host, state, exits } = bracketed(false, { TP1: 10, TP2: 20, SL1: 10 });
  order('buy', 2);
  bar(20_004);
  order('buy', 1);
  order('sell', 1);
  // The sale takes its contract from the oldest entry, which loses its TP1 and half of its stop.
  expect(levelsOf(state)).toEqual(['1:TP2 20020 ×1', '1:SL1 19990 ×1', '2:TP1 20014 ×1', '2:SL1 19994 ×1']);
  bar(20_016);
  // The bar opens beyond the target of 20,014, so the exit gets the open of 20,016.
  expect(exits()).toEqual([['TP1', 1, 20_016]]);
  expect(positionAt(state)).toMatchObject({ quantity: 1, average: 20_000 });
  replayDomAction(host, 'reverse');
  // The reversal is order 5 and leaves a short from 20,016, so its levels lie on the other sides.
  expect(levelsOf(state)).toEqual(['5:TP1 20006 ×1', '5:SL1 20026 ×1']);
});

test.each([
  [19_996, []],
  [20_001, [['TP1', 1, 20_000]]],
])('after a fill inside a bar only its close, %d, can reach the target', (close, expected) => {
  // The fill at 19,995 puts the target at 20,000. The high of 20,010 may have come before the
  // fill, so it proves nothing; the close surely came after.
  const { order, bar, exits } = bracketed(true, { TP1: 5, SL1: 10 });
  order('buy', 1, { type: 'limit', limit: 19_995 });
  bar(20_000, 20_010, 19_994, close);
  expect(exits()).toEqual(expected);
});

test('levels are placed, brought to break-even, cancelled and closed by hand', () => {
  const { order, bar, host, state, said } = accountOf();
  order('buy', 2);
  placeReplayTarget(host, state, 'TP1', 19_999);
  expect(said.at(-1)).toBe('TP1 doit être au-dessus du dernier prix.');
  // The typed price is brought to the tick, 20,030.
  placeReplayTarget(host, state, 'TP1', 20_030.1);
  const [target] = currentReplayTargetLevels(state);
  bar(20_010);
  // One tick past the average of 20,000 gives 20,000.25, so the later request for 0 ticks would
  // loosen the stop and is refused.
  applyReplayBreakEven(host, state, 1);
  expect(levelsOf(state)).toEqual(['TP1 20030 ×2', '1:BE 20000.25 ×2']);
  applyReplayBreakEven(host, state, 0);
  expect(said.at(-1)).toBe('Le stop actuel protège déjà ce niveau ou un meilleur prix.');
  cancelPendingReplayTarget(host, state, currentReplayTargetLevels(state)[1].record);
  expect(replayTargetStillActive(host, state, target)).toBe(true);
  order('sell', 1);
  // The level was read when it covered two contracts; with one left it no longer matches.
  expect(replayTargetStillActive(host, state, target)).toBe(false);
  closeReplayTarget(host, state, 'TP1');
  expect([positionAt(state).quantity, levelsOf(state)]).toEqual([0, []]);
});

test('a level of the reference trade alerts once for each version', () => {
  const { bar, state, alerts } = accountOf();
  const store = createReplayChartPlan(
    () => state,
    () => 1,
  );
  // The same plan is saved twice. In each round the first bar passes 20,005 and alerts, and the
  // second stays silent.
  for (const _ of [1, 2]) {
    store.save({ side: 'long', entry: 20_000, contracts: 1, levels: points({ TP1: 5 }) }, true, 'dialog');
    bar(20_006);
    bar(20_007);
  }
  expect(alerts).toEqual(['TP1 atteint', 'TP1 atteint']);
});

test('an order against the bias waits for the trader, with the replay paused', async () => {
  const { order, host, state, reviews, said } = accountOf({
    biasStrengths: { '15m': ['strong'] },
    biasProtectionAction: 'warn',
  });
  host.market = price => ({
    price,
    source: () => undefined,
    bias: () => () => ({ direction: -1, strength: 'strong', label: 'Baissier fort' }),
  });
  host.pause = vi.fn();
  expect(order('buy', 1)).toBe('Ordre en attente de confirmation du biais.');
  expect(host.pause).toHaveBeenCalled();
  reviews[0].answer(false);
  // The answer is handled asynchronously, so the message has to be polled for.
  await expect.poll(() => said).toEqual(['Ordre annulé à la confirmation du biais.']);
  order('buy', 2);
  reviews[1].answer(true);
  await expect.poll(() => positionAt(state).quantity).toBe(2);
});
