import type { Bar } from '../../market-time/types';
import { number } from '../../shell/formats';
import type { ReplayOrder, ReplayOrderRequest, ReplayQuote } from './types';

/** A bar as far as executions need it. */
export type ExecutionBar = Pick<Bar, 'time' | 'o' | 'h' | 'l' | 'c'>;

/** Neither filled nor cancelled. */
export const replayOrderIsPending = (order: ReplayOrder): boolean =>
  !order.fill && order.cancelledAt === undefined;

/** It works as a limit order: a triggered stop limit does. */
export const replayOrderHasActiveLimit = ({ type, triggeredAt }: ReplayOrder): boolean =>
  type === 'limit' || (type === 'stop-limit' && triggeredAt !== undefined);

/** The price that an amendment changes. */
export function replayOrderEditableField(order: ReplayOrder): 'limit' | 'stop' | undefined {
  if (replayOrderHasActiveLimit(order)) return 'limit';
  return order.type === 'stop-market' ? 'stop' : undefined;
}

/** The type and the prices of an order, in words. */
export function replayOrderLabel({
  type,
  stop,
  limit,
}: {
  type: string;
  stop?: number;
  limit?: number;
}): string {
  if (type === 'limit') return `Limit ${number(limit)}`;
  if (type === 'stop-market') return `Stop Market ${number(stop)}`;
  return type === 'stop-limit' ? `Stop Limit ${number(stop)} / ${number(limit)}` : 'Market';
}

const workingField = ({ type }: ReplayOrderRequest) => (type === 'stop-market' ? 'stop' : 'limit');

const waitsForStop = ({ type, triggeredAt }: ReplayOrder) =>
  (type === 'stop-market' || type === 'stop-limit') && triggeredAt === undefined;

const stopReached = ({ side, stop = Number.NaN }: ReplayOrder, price: number) =>
  side === 'buy' ? price >= stop : price <= stop;

const marketable = ({ side, limit = Number.NaN }: ReplayOrder, price: number) =>
  side === 'buy' ? price <= limit : price >= limit;

function fillOrder(orders: readonly ReplayOrder[], order: ReplayOrder, price: number, time: number): void {
  const last = orders.reduce((highest, { fill }) => Math.max(highest, fill?.sequence ?? 0), 0);
  order.fill = { price, time, sequence: last + 1 };
}

function meetQuote(orders: readonly ReplayOrder[], order: ReplayOrder, { time, price }: ReplayQuote): void {
  if (price === undefined || !Number.isFinite(price)) return;
  if (waitsForStop(order)) {
    if (!stopReached(order, price)) return;
    order.triggeredAt = time;
  }
  if (!replayOrderHasActiveLimit(order) || marketable(order, price)) fillOrder(orders, order, price, time);
}

/** Adds an order to the list. One that can trade at the quote fills there at once. */
export function placeReplayOrder(
  orders: ReplayOrder[],
  request: ReplayOrderRequest,
  quote: ReplayQuote,
): ReplayOrder {
  const { side, type, limit, stop, quantity } = request;
  const price = type === 'market' ? undefined : request[workingField(request)];
  const order: ReplayOrder = {
    id: (orders.at(-1)?.id ?? 0) + 1,
    side,
    type,
    ...((type === 'limit' || type === 'stop-limit') && { limit }),
    ...((type === 'stop-market' || type === 'stop-limit') && { stop }),
    quantity,
    placedAt: quote.time,
    amendments: Number.isFinite(price) ? [{ time: quote.time, price: price! }] : [],
  };
  meetQuote(orders, order, quote);
  orders.push(order);
  return order;
}

/** Moves a pending order's working price; false when nothing changed. */
export function amendReplayOrder(
  orders: readonly ReplayOrder[],
  order: ReplayOrder,
  price: number,
  quote: ReplayQuote,
): boolean {
  const field = replayOrderEditableField(order);
  if (!replayOrderIsPending(order) || !field || !Number.isFinite(price) || price === order[field])
    return false;
  order.amendments.push({ time: quote.time, price });
  order[field] = price;
  meetQuote(orders, order, quote);
  return true;
}

function priceOnBar(order: ReplayOrder, bar: ExecutionBar, onTrigger?: (order: ReplayOrder) => void) {
  if (order.type === 'market') return bar.o;
  const [best, worst] = order.side === 'buy' ? [bar.l, bar.h] : [bar.h, bar.l];
  if (waitsForStop(order)) {
    if (!stopReached(order, worst)) return undefined;
    const gap = stopReached(order, bar.o);
    const trigger = gap ? bar.o : order.stop;
    order.triggeredAt = bar.time;
    onTrigger?.(order);
    if (order.type === 'stop-market' || marketable(order, trigger!)) return trigger;
    // Of a bar's prices only the close is sure to come after a trigger inside it.
    return marketable(order, gap ? best : bar.c) ? order.limit : undefined;
  }
  if (!replayOrderHasActiveLimit(order) || !marketable(order, best)) return undefined;
  return marketable(order, bar.o) ? bar.o : order.limit;
}

/**
 * Lets one bar meet the pending orders; true when one filled. The callbacks may cancel and append orders. `allowFill`
 * is asked for every order that the bar may fill, whatever its price.
 */
export function fillReplayOrders(
  orders: readonly ReplayOrder[],
  bar: ExecutionBar,
  onFill?: (order: ReplayOrder) => void,
  onTrigger?: (order: ReplayOrder) => void,
  allowFill?: (order: ReplayOrder) => boolean,
  allowExecution?: (order: ReplayOrder, price: number) => boolean,
): boolean {
  let filled = false;
  for (const order of orders) {
    if (!replayOrderIsPending(order)) continue;
    if ((order.amendments.at(-1)?.time ?? order.placedAt) >= bar.time) continue;
    if (allowFill && !allowFill(order)) continue;
    const price = priceOnBar(order, bar, onTrigger);
    if (price === undefined || (allowExecution && !allowExecution(order, price))) continue;
    fillOrder(orders, order, price, bar.time);
    onFill?.(order);
    filled = true;
  }
  return filled;
}

/** Copies of the orders as they stood at a time. */
export function rewindReplayOrders(orders: readonly ReplayOrder[], time: number): ReplayOrder[] {
  return orders
    .filter(({ placedAt }) => placedAt <= time)
    .map(order => {
      const copy = { ...order, amendments: order.amendments.filter(change => change.time <= time) };
      const kept = copy.amendments.at(-1);
      if (kept) copy[workingField(copy)] = kept.price;
      if (copy.fill && copy.fill.time > time) delete copy.fill;
      if (copy.triggeredAt! > time) delete copy.triggeredAt;
      if (copy.cancelledAt! > time) delete copy.cancelledAt;
      return copy;
    });
}
