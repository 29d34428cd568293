import { dollarsPerPoint, tickPrice } from '../../market-time/levels/price-grid';
import { remainingTradeTime } from '../../tables-alerts/timers/duration';
import { afterLiquidation, locksUnder } from '../../trading/risk/limits/record';
import type { RiskConfig, RiskLiquidation } from '../../trading/risk/types';
import { replayNetPnl } from '../../trading/simulated/ledger';
import { type ExecutionBar, placeReplayOrder } from '../../trading/simulated/orders';
import type { ReplayOrder, ReplayQuote } from '../../trading/simulated/types';
import { keepLocks, replayRisk } from './account-risk';
import { replayFillMessage } from './messages';
import { syncReplayEntryAfterFill } from './protection/brackets';
import { closingSide } from './protection/plan';
import { pendingOrders, positionAt, replayOrderQuote } from './quote';
import type { AccountHost, TradedReplay } from './types';

const reasons: Record<RiskLiquidation['key'], string> = {
  trade: 'risk-trade-loss',
  daily: 'risk-daily-loss',
  gain: 'risk-daily-gain',
  maximum: 'risk-maximum-loss',
};

/** The first tick at which a position that moved to this price had reached the limit. */
function crossingPrice(
  { contract }: TradedReplay,
  { key, delta, limit }: RiskLiquidation,
  quantity: number,
  price: number,
): number {
  const slope = quantity * (dollarsPerPoint(contract) ?? 0);
  const isCrossed = key === 'gain' ? delta >= 0 : delta <= 0;
  if (!isCrossed || !(limit > 0) || !slope) return price;
  const ticks = (price - delta / slope) / contract.tickSize;
  const rising = slope > 0 === (key === 'gain');
  return tickPrice(rising ? Math.ceil(ticks - 1e-8) : Math.floor(ticks + 1e-8), contract.tickSize);
}

function cancelEverything(host: AccountHost, state: TradedReplay, time: number): void {
  for (const order of pendingOrders(state)) order.cancelledAt = time;
  host.dropDrafts();
}

function closePosition(
  host: AccountHost,
  state: TradedReplay,
  held: number,
  quote: ReplayQuote,
  cause: Pick<ReplayOrder, 'reason' | 'riskExitLabel'>,
): ReplayOrder {
  const request = { side: closingSide(held), type: 'market', quantity: Math.abs(held) } as const;
  const order = Object.assign(placeReplayOrder(state.orders, request, quote), cause);
  syncReplayEntryAfterFill(host, state, order);
  return order;
}

/**
 * Judges the limits at a price, with the fills up to `through`, and liquidates when one demands it. Gives the exit, or
 * true when there were only orders to cancel. `intrabar` takes the price for an extreme that was reached on the way.
 */
export function enforceReplayDailyLoss(
  host: AccountHost,
  state: TradedReplay,
  { price, time }: ReplayQuote,
  through = time,
  intrabar = false,
): ReplayOrder | true | undefined {
  if (price === undefined) return undefined;
  const pnl = replayNetPnl({ ...state, last: { price, time: through } });
  const { risk, locks } = replayRisk(host, state, pnl);
  const rule = risk.liquidation;
  keepLocks(state, rule ? afterLiquidation(locks, rule) : locks, time);
  if (!rule || (!pnl.quantity && !pendingOrders(state).length)) return undefined;
  cancelEverything(host, state, time);
  if (!pnl.quantity) return true;
  const exit = { time, price: intrabar ? crossingPrice(state, rule, pnl.quantity, price) : price };
  return closePosition(host, state, pnl.quantity, exit, {
    reason: reasons[rule.key],
    riskExitLabel: `${rule.label} · Liquidation${rule.blocked ? ' · Trading bloqué' : ''}`,
  });
}

/** Judges the limits at the quote; gives the message of the liquidation, if one filled. */
export function enforceAtQuote(host: AccountHost, state: TradedReplay): string | undefined {
  const exit = enforceReplayDailyLoss(host, state, replayOrderQuote(state));
  return exit && exit !== true ? replayFillMessage(state, exit) : undefined;
}

/** New risk settings act at once, and after a jump back as well: the locks of earlier times follow them, too. */
export function adoptRiskSettings(
  host: AccountHost,
  state: TradedReplay,
  before: RiskConfig,
  after: RiskConfig,
): void {
  const config = { ...before, reference: after.reference };
  state.lockChanges = state.lockChanges.map(({ time, locks }) => ({
    time,
    locks: locksUnder(after, { config, locks }),
  }));
  state.riskLocks = state.lockChanges.at(-1)?.locks ?? {};
  const liquidation = enforceAtQuote(host, state);
  if (liquidation) host.say(liquidation, 'panel', 'ladder');
  host.refresh();
}

/** Closes at a bar's open the position whose time is up. */
export function closeExpiredReplayTrade(
  host: AccountHost,
  state: TradedReplay,
  bar: ExecutionBar,
  duration: number,
): boolean {
  if (!duration) return false;
  const { quantity, openedAt } = positionAt(state, { time: bar.time - 1 });
  if (!quantity || remainingTradeTime(openedAt, bar.time, duration) !== 0) return false;
  cancelEverything(host, state, bar.time);
  closePosition(host, state, quantity, { time: bar.time, price: bar.o }, { reason: 'risk-duration' });
  return true;
}
