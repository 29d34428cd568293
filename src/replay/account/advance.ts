import { number } from '../../shell/formats';
import { type ExecutionBar, replayOrderIsPending } from '../../trading/simulated/orders';
import type { ReplayOrder } from '../../trading/simulated/types';
import { checkReplayChartTargetAlerts } from './chart-plan';
import { hasMarketRules } from './fill-guards';
import { replayFillMessage } from './messages';
import { updateReplayPnlSession } from './pnl-day';
import { lastFilled, pendingOrders, positionAt } from './quote';
import { tradeBar } from './trade-bar';
import type { AccountHost, TradedReplay } from './types';

/** The account's share of one advance of the replay. */
export interface AccountAdvance {
  /** Before the bar joins the candles and becomes the last price. True when something filled on it. */
  bar(bar: ExecutionBar): boolean;
  /** A waiting order will be judged by indicators. */
  needsIndicators(): boolean;
  /** After the bars, once the clock has moved: tells what happened. */
  end(now: number): void;
}

/**
 * Begins an advance. A rebuild passes it no bar: the account's history already holds what they did. `drawResults` is
 * called at the end when only the price has moved.
 */
export function beginAccountAdvance(
  host: AccountHost,
  state: TradedReplay,
  drawResults: () => void,
): AccountAdvance {
  const standing = () => `${state.orders.length} ${pendingOrders(state).length}`;
  const before = standing();
  const steps = () => state.orders.length + state.lockChanges.length + state.dayChanges.length;
  let hasFilled = false;
  let triggered: ReplayOrder | undefined;
  /** Flat, without orders, and judged: until something is added, a bar can do nothing. A long jump is mostly that. */
  let restsAt: number | undefined;

  return {
    needsIndicators: () => hasMarketRules(host.profile().config) && state.orders.some(replayOrderIsPending),

    bar(bar) {
      updateReplayPnlSession(state, bar.time);
      checkReplayChartTargetAlerts(host, state, bar);
      const reached = steps();
      if (reached === restsAt) return false;
      const filled = tradeBar(host, state, bar, order => {
        triggered = order;
      });
      hasFilled ||= filled;
      const isEmpty = !filled && !state.orders.some(replayOrderIsPending) && !positionAt(state, bar).quantity;
      if (isEmpty) restsAt = reached;
      return filled;
    },

    end(now) {
      updateReplayPnlSession(state, now);
      if (hasFilled) host.say(replayFillMessage(state, lastFilled(state)!), 'panel', 'ladder');
      else if (triggered && replayOrderIsPending(triggered))
        host.say(
          `Stop Limit #${triggered.id} déclenché · Limite ${number(triggered.limit)} en attente.`,
          'panel',
        );
      if (hasFilled || triggered || standing() !== before) host.refresh();
      else drawResults();
    },
  };
}
