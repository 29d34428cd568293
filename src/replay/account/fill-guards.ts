import { commentaryRiskRules } from '../../journal/outlook/bias-filter';
import { hasConditionalEntry } from '../../tables-alerts/conditions/entry-filter';
import { riskLimitsEnabled } from '../../trading/risk/limits/limits';
import { blocksLosingPositionAdds } from '../../trading/risk/orders/order-rules';
import { technicalRiskRules } from '../../trading/risk/technical/rules';
import type { RiskConfig } from '../../trading/risk/types';
import { replayNetPnl } from '../../trading/simulated/ledger';
import { type ExecutionBar, replayOrderLabel } from '../../trading/simulated/orders';
import type { ReplayOrder } from '../../trading/simulated/types';
import {
  replayBiasDecision,
  replayConditionalBlock,
  replayEntryError,
  replayTechnicalBlock,
} from './entry-checks';
import { replayBiasOrder } from './messages';
import { positionAt } from './quote';
import type { AccountHost, TradedReplay } from './types';

/** Whether a loss or gain limit is set, or has left a lock. */
export function limitsInUse(host: AccountHost, { riskLocks: locks }: TradedReplay): boolean {
  const { daily, gain, maximum, trade } = host.profile().config;
  return Boolean(
    daily.value ||
      gain?.value ||
      maximum.value ||
      trade?.value ||
      locks.daily ||
      locks.gain ||
      locks.trade ||
      locks.tradeExit,
  );
}

/** Whether an order is judged by the market at which it executes. */
export const hasMarketRules = (config: RiskConfig): boolean =>
  blocksLosingPositionAdds(config) ||
  technicalRiskRules(config.technical).length > 0 ||
  commentaryRiskRules(config).length > 0 ||
  hasConditionalEntry(config);

/** Whether limits, caps and pauses let a pending order meet a bar. A refused one waits on, unless a strategy sent it. */
export function mayFill(
  host: AccountHost,
  state: TradedReplay,
  order: ReplayOrder,
  { o, time }: ExecutionBar,
): boolean {
  const { ready, config, guards } = host.profile();
  if (ready && !limitsInUse(host, state) && !riskLimitsEnabled(config) && !(guards.pauseUntil! > Date.now()))
    return true;
  const pnl = replayNetPnl({ ...state, last: { price: o, time } });
  const { side, quantity } = order;
  const reason = replayEntryError(host, state, { side, quantity }, { pnl, time, technical: false });
  if (reason && order.strategy) {
    order.cancelledAt = time;
    host.say(`Ordre Stratégie annulé · ${reason}`, 'panel');
  }
  return !reason;
}

/** Whether the rules on the market let an order execute at this price. A refused one is cancelled, with the reason. */
export function mayExecute(
  host: AccountHost,
  state: TradedReplay,
  order: ReplayOrder,
  price: number,
  time: number,
): boolean {
  const { config } = host.profile();
  if (!hasMarketRules(config)) return true;
  const { id, side, quantity } = order;
  const entry = { side, quantity, pending: order };
  const [pnl, market] = [positionAt(state, { price, time }), host.market(price, time)];
  const technical = replayTechnicalBlock(config, state, pnl, entry, market);
  // A warning was answered when the order was placed.
  const bias =
    technical || config.biasProtectionAction === 'warn'
      ? undefined
      : replayBiasDecision(config, state, pnl, entry, market);
  const reason =
    technical ?? bias?.message ?? replayConditionalBlock(config, state, pnl, entry, market, time);
  if (!reason) return true;
  order.cancelledAt = time;
  host.say(reason, 'panel', 'ladder');
  if (bias)
    void host.review({ ...bias, order: replayBiasOrder(state, side, quantity, replayOrderLabel(order)) });
  else host.refuse(`Ordre Replay #${id} annulé. ${reason}`);
  return false;
}
