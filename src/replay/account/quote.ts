import { replayPnl } from '../../trading/simulated/ledger';
import { replayOrderIsPending } from '../../trading/simulated/orders';
import type { ReplayOrder, ReplayPnl, ReplayQuote } from '../../trading/simulated/types';
import { actionTime } from '../data/jumps';
import type { TradedReplay } from './types';

/** The price and the time at which the trader acts: never on the bar that he has already seen. */
export const replayOrderQuote = ({
  replayHasData,
  last,
  replayTime,
  replayData,
}: TradedReplay): ReplayQuote =>
  replayHasData && last ? last : { time: actionTime(replayData, 0, replayTime - 1) };

/** The position and its result before costs, with the fills up to the quote. */
export const positionAt = (state: TradedReplay, { price, time } = replayOrderQuote(state)): ReplayPnl =>
  replayPnl(state.orders, price, state.contract, time);

/** The orders that still wait. */
export const pendingOrders = ({ orders }: TradedReplay): ReplayOrder[] => orders.filter(replayOrderIsPending);

/** The order that filled last. */
export const lastFilled = ({ orders }: TradedReplay): ReplayOrder | undefined =>
  orders.reduce<ReplayOrder | undefined>(
    (latest, order) => ((order.fill?.sequence ?? 0) > (latest?.fill?.sequence ?? 0) ? order : latest),
    undefined,
  );
