import { type ExecutionBar, fillReplayOrders } from '../../trading/simulated/orders';
import type { ReplayOrder } from '../../trading/simulated/types';
import { limitsInUse, mayExecute, mayFill } from './fill-guards';
import { syncReplayEntryAfterFill } from './protection/brackets';
import { executeReplayTarget } from './protection/target-exits';
import { positionAt } from './quote';
import { closeExpiredReplayTrade, enforceReplayDailyLoss } from './risk-exits';
import type { AccountHost, TradedReplay } from './types';

/**
 * Lets the account meet one bar; true when something filled. The order of the steps stands for the unknown path of the
 * price inside the bar, and takes the trader's worse case: a stop before a target, a loss limit before a gain.
 */
export function tradeBar(
  host: AccountHost,
  state: TradedReplay,
  bar: ExecutionBar,
  onTrigger: (order: ReplayOrder) => void,
): boolean {
  const { time } = bar;
  const { config } = host.profile();
  const limited = limitsInUse(host, state);
  const liquidates = (price: number, through: number, intrabar = false) =>
    limited && typeof enforceReplayDailyLoss(host, state, { time, price }, through, intrabar) === 'object';

  function liquidatesInside(): boolean {
    const held = limited && positionAt(state, { time: time - 1 }).quantity;
    if (!held) return false;
    const [worst, best] = held > 0 ? [bar.l, bar.h] : [bar.h, bar.l];
    return liquidates(worst, time - 1, true) || (config.gain?.value > 0 && liquidates(best, time - 1, true));
  }

  const exited =
    liquidates(bar.o, time - 1) ||
    closeExpiredReplayTrade(host, state, bar, config.duration) ||
    executeReplayTarget(host, state, bar) ||
    liquidatesInside();
  const filled = fillReplayOrders(
    state.orders,
    bar,
    order => {
      syncReplayEntryAfterFill(host, state, order);
      liquidates(order.fill!.price, time);
    },
    onTrigger,
    order => mayFill(host, state, order, bar),
    (order, price) => mayExecute(host, state, order, price, time),
  );
  if (filled) executeReplayTarget(host, state, bar, true);
  return liquidates(bar.c, time) || exited || filled;
}
