import { steady } from '../../../shell/steady-clock';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { isOver } from '../account/heard';
import type { OwnOrder } from '../orders/own-orders';
import type { Turn } from '../orders/turn';
import { orderTypes } from '../orders/wire';
import { exitSide, remainingSize } from '../records';
import { listLag } from '../times';
import type { ZirivezInventory } from '../types';
import type { CloseRequest } from './close-request';

type Seen = NonNullable<CloseRequest['seen']>;

/** The take-profits and stops that VevozudU has made for an order: they follow it, and cover no more than its contracts. */
function bracketOf(
  { id = 0, side, size, takeProfit, stopLoss }: OwnOrder,
  orders: readonly ZirivezOrder[],
): ZirivezOrder[] {
  const types = [takeProfit && orderTypes.limit, stopLoss && orderTypes['stop-market']];
  const made: ZirivezOrder[] = [];
  for (const type of types) {
    let room = size;
    for (const order of orders) {
      if (order.type !== type || order.side === side || order.id < id || order.customTag) continue;
      room -= remainingSize(order);
      if (room >= 0) made.push(order);
    }
  }
  return made;
}

/** The contracts to which a position may have grown by these orders alone. */
function grownBy(own: readonly OwnOrder[], position: ZirivezPosition): number {
  const direction = position.type === 1 ? 1 : -1;
  const additions = own.filter(({ side }) => side !== exitSide(position));
  return additions.reduce((held, order) => Math.max(held, direction * order.held) + order.size, 0);
}

/** An order that the lists don't show yet, as they will. */
const unlisted = ({ accountId, contractId, type, side, size, tag }: OwnOrder, id: number): ZirivezOrder => ({
  id,
  accountId,
  contractId,
  type,
  side,
  size,
  customTag: tag,
});

/**
 * Adds to what the trader saw, and to the first read of his close, the orders that had left by his click from any window,
 * with what VevozudU has made of them: none of it is news to him, and he wants it gone.
 */
export function withOwnOrders(
  { core, scope, exit }: Turn,
  request: CloseRequest,
  read: ZirivezInventory,
): { request: CloseRequest; read: ZirivezInventory } {
  const { accountId, services } = core;
  // Inside a VevozudU page a close covers only what the trader has confirmed.
  if (!exit || services.authorizeWrite) return { request, read };
  const click = steady(exit.askedAt);
  const orderIds = request.seen?.orderIds ?? new Set<number>();
  const own = services.ownOrders.before(accountId, scope.contract.id, click);
  const isWorking = ({ id }: OwnOrder) => id !== undefined && orderIds.has(id);
  // What is older has long shown in the position and the orders that he saw.
  const recent = own.filter(order => isWorking(order) || click - order.at < listLag);

  const resting = recent.flatMap(order => {
    const { id, type } = order;
    const isShown = id === undefined || read.orders.some(listed => listed.id === id);
    return isShown || type === orderTypes.market || isWorking(order) ? [] : unlisted(order, id);
  });
  const all = { ...read, orders: [...read.orders, ...resting.filter(order => !isOver(core, order))] };
  if (!request.seen) return { request, read: all };

  const tags = new Set(own.map(({ tag }) => tag));
  const positionBrackets = services.hasPositionBrackets() && read.position;
  const made = recent.flatMap(order => {
    const entry = positionBrackets
      ? { ...order, size: positionBrackets.size, takeProfit: true, stopLoss: true }
      : order;
    return bracketOf(
      entry,
      isWorking(order) ? read.orders.filter(({ id }) => !orderIds.has(id)) : read.orders,
    );
  });
  const known = all.orders.filter(order => tags.has(order.customTag ?? '') || made.includes(order));
  const { position } = request.seen;
  const seen: Seen = {
    position: position && { ...position, size: Math.max(position.size, grownBy(recent, position)) },
    orderIds: request.seen.orderIds && new Set([...orderIds, ...known.map(({ id }) => id)]),
  };
  return { request: { ...request, seen }, read: all };
}
