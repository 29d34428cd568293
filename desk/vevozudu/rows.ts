import type { BookOrder, BookPosition, Execution } from '../broker/types';
import type { ServiceAccount } from './accounts';

/** Tests replace the clock's Date by a slow one; here it only writes times. */
const RealDate = Date;
const iso = (time: number) => new RealDate(time).toISOString();

const types = { limit: 1, market: 2, 'stop-limit': 3, stop: 4, trailing: 5 };
const statuses = { working: 1, filled: 2, cancelled: 3, rejected: 5 };

/** An account as the service reports it. */
export const accountRow = (
  { id, name, canTrade, isVisible, simulated }: ServiceAccount,
  balance: number,
) => ({
  id,
  name,
  balance,
  canTrade,
  isVisible,
  simulated,
});

/** An order as the service reports it. */
export const orderRow = (order: BookOrder) => ({
  id: order.id,
  accountId: +order.account,
  contractId: order.symbol,
  creationTimestamp: iso(order.created),
  updateTimestamp: iso(order.updated),
  status: statuses[order.status],
  type: types[order.kind],
  side: order.side === 'buy' ? 0 : 1,
  size: order.size,
  limitPrice: order.limit ?? null,
  stopPrice: order.stop ?? null,
  trailPrice: order.kind === 'trailing' ? order.stop! : null,
  fillVolume: order.filled,
  filledPrice: order.averageFill ?? null,
  customTag: order.tag ?? null,
});

/** A position as the service reports it; one that has ended has the size 0. */
export const positionRow = ({ id, account, symbol, quantity, average, created }: BookPosition) => ({
  id,
  accountId: +account,
  contractId: symbol,
  creationTimestamp: iso(created),
  type: quantity > 0 ? 1 : quantity < 0 ? 2 : 0,
  size: Math.abs(quantity),
  averagePrice: average,
});

/** An execution as the service reports it. */
export const executionRow = (fill: Execution) => ({
  id: fill.id,
  accountId: +fill.account,
  contractId: fill.symbol,
  creationTimestamp: iso(fill.time),
  price: fill.price,
  profitAndLoss: fill.pnl,
  fees: fill.fee,
  commissions: fill.commission,
  side: fill.side === 'buy' ? 0 : 1,
  size: fill.size,
  voided: fill.voided ?? false,
  orderId: fill.orderId,
});
