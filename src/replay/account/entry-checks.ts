/*
 * Answers whether the account's rules let an order through, giving the reason for a refusal or
 * `undefined`. `replayEntryError` is the full pass: locks first, then the risk reason, the market
 * rules and the count limits. The technical, conditional and bias checks are also exported alone,
 * for an order judged at the price where it executes. The bias decision isn't part of the full
 * pass, so a caller that needs it must ask for it separately. Orders already waiting are counted
 * in only when the entry has `pending`.
 */
import type { BiasDecision } from '../../journal/outlook/types';
import { globexBounds } from '../../market-time/time/clock';
import { conditionalEntryBlock } from '../../tables-alerts/conditions/entry-filter';
import { remainingTradeTime } from '../../tables-alerts/timers/duration';
import { riskLimitsEnabled } from '../../trading/risk/limits/limits';
import { riskWeekStart } from '../../trading/risk/limits/periods';
import { biasDecision } from '../../trading/risk/orders/check-order';
import {
  blocksLosingPositionAdds,
  losingPositionAddBlock,
  orderRiskError,
  reducingOrder,
} from '../../trading/risk/orders/order-rules';
import { technicalOrderBlock } from '../../trading/risk/technical/rules';
import type { OrderMarket, RiskConfig } from '../../trading/risk/types';
import type { Side } from '../../trading/sides';
import { replayFillMarks, replayNetPnl } from '../../trading/simulated/ledger';
import type { ReplayOrder, ReplayPnl } from '../../trading/simulated/types';
import { replayRisk } from './account-risk';
import { pendingOrders, replayOrderQuote } from './quote';
import type { AccountHost, TradedReplay } from './types';

/** An order as the checks see it. */
export interface Entry {
  side: Side;
  quantity: number;
  /**
   * The order that is moved or filled, or "new" for one that will wait: the other pending orders then count with it.
   * Absent for one that executes at once.
   */
  pending?: ReplayOrder | 'new';
}

/**
 * Orders are compared by identity. The order being moved is left out so that it doesn't count
 * twice, while 'new' matches none and keeps them all.
 */
const otherOrders = (state: TradedReplay, { pending }: Entry) =>
  pending ? pendingOrders(state).filter(order => order !== pending) : [];

/**
 * Contracts waiting on the entry's own side. For a new buy with a buy of 3 and a sell of 1
 * pending, this is 3.
 */
const working = (state: TradedReplay, entry: Entry) =>
  otherOrders(state, entry).reduce(
    (sum, { side, quantity }) => (side === entry.side ? sum + quantity : sum),
    0,
  );

/**
 * Counts the waiting orders too: with a long of 3, a new sell of 2 beside a pending sell of 2 is
 * tested as 4, not 2.
 */
const onlyReduces = (state: TradedReplay, pnl: ReplayPnl, entry: Entry) =>
  reducingOrder(pnl.quantity, entry.side, entry.quantity + working(state, entry));

/** Why the rule on losing positions or the technical rules refuse an order. */
export function replayTechnicalBlock(
  config: RiskConfig,
  state: TradedReplay,
  pnl: ReplayPnl,
  entry: Entry,
  market: OrderMarket,
): string | undefined {
  const losing = blocksLosingPositionAdds(config)
    ? losingPositionAddBlock(pnl.quantity, entry.side, pnl.average, market.price)
    : undefined;
  // Past this point the order may add exposure. One that only reduces skips the technical rules.
  if (losing || onlyReduces(state, pnl, entry)) return losing;
  return technicalOrderBlock(config.technical, entry.side, market.price, market.source);
}

/** Why the entry conditions refuse an order. A candle whose time is up counts as closed: orders meet a bar first. */
export function replayConditionalBlock(
  config: RiskConfig,
  state: TradedReplay,
  pnl: ReplayPnl,
  entry: Entry,
  market: OrderMarket,
  time: number,
): string | undefined {
  if (onlyReduces(state, pnl, entry)) return undefined;
  return conditionalEntryBlock(config, entry.side, unit => {
    const source = market.source(unit);
    const ended = source?.current;
    // A candle ending exactly at `time` counts as closed. The source is copied, not changed, so
    // other readers still see the candle as current.
    return ended && ended.endTime! <= time && source.replay
      ? { ...source, closed: [...source.closed, ended], current: undefined }
      : source;
  });
}

/** What the bias filter says of an order. */
export function replayBiasDecision(
  config: RiskConfig,
  state: TradedReplay,
  pnl: ReplayPnl,
  entry: Entry,
  market: OrderMarket,
): BiasDecision | undefined {
  const { side, quantity } = entry;
  return biasDecision(
    config,
    { side, quantity, position: pnl.quantity, working: working(state, entry) },
    market,
  );
}

/**
 * Entries are the fills that added to a position, and the session and week come from `now`, which
 * callers give in replay time.
 */
function countError(config: RiskConfig, state: TradedReplay, pnl: ReplayPnl, entry: Entry, now: number) {
  if (!riskLimitsEnabled(config)) return undefined;
  const contractId = state.contract.id;
  const opening = replayFillMarks(state.orders).filter(({ added }) => added);
  return orderRiskError(config, {
    positions: new Map([[contractId, pnl.quantity]]),
    orders: otherOrders(state, entry).map(({ id, side, quantity }) => ({ id, side, quantity, contractId })),
    entries: new Map(opening.map(({ id, time }) => [id, time])),
    now,
    session: globexBounds(now).start,
    week: riskWeekStart(now),
    contractId,
    side: entry.side,
    quantity: entry.quantity,
  });
}

/** Why the account's rules refuse an order: the first reason found. */
export function replayEntryError(
  host: AccountHost,
  state: TradedReplay,
  entry: Entry,
  { pnl = replayNetPnl(state), time = replayOrderQuote(state).time, technical = true } = {},
): string | undefined {
  const { risk } = replayRisk(host, state, pnl);
  // The locks are tested before the reduction below, so they refuse an order that would reduce the
  // position too.
  if (risk.dailyLocked)
    return 'Limite de perte quotidienne atteinte · Trading bloqué jusqu’à la prochaine séance.';
  if (risk.ready !== undefined && risk.gainLocked)
    return 'Limite de gain quotidienne atteinte · Trading bloqué jusqu’à la prochaine séance.';
  const reduces = reducingOrder(pnl.quantity, entry.side, entry.quantity);
  // A reduction that executes at once needs no further check. One that will wait goes on, since
  // the position may have changed by the time it fills.
  if (reduces && !entry.pending) return undefined;
  if (risk.reason && !reduces) return risk.reason;
  const { config } = host.profile();
  // Without the market rules only the counts remain, and the market isn't built.
  if (!technical) return countError(config, state, pnl, entry, time);
  const market = host.market(replayOrderQuote(state).price, time);
  return (
    replayTechnicalBlock(config, state, pnl, entry, market) ??
    replayConditionalBlock(config, state, pnl, entry, market, time) ??
    countError(config, state, pnl, entry, time)
  );
}

/** Why a position whose time is up takes no order but its exit. */
export function expiredTradeError(
  host: AccountHost,
  state: TradedReplay,
  pnl: ReplayPnl,
): string | undefined {
  // Only a remaining time of exactly 0 refuses.
  return remainingTradeTime(pnl.openedAt, state.replayTime, host.profile().config.duration) === 0
    ? 'Durée maximale atteinte. Fermeture en attente de la prochaine cotation.'
    : undefined;
}
