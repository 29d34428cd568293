import type { RiskOrder } from '../../risk/types';
import { directionOf, fromZirivezSide, type Side } from '../../sides';
import type { ZirivezOrder, ZirivezTrade } from '../../types';
import type { Core } from '../account/state';
import { positionOn, remainingSize, signedSize } from '../records';
import { listLag } from '../times';
import type { ZirivezInventory } from '../types';

/** An order that has left the list may be filled: for so many ms its contracts may be yet to show. */
const settlingTime = 1000;

/** An order that has left this page a moment ago. */
export interface RecentOrder {
  /** Its tag until its id is known. */
  id: number | string;
  contractId: string;
  side: Side;
  /** The contracts that the position doesn't show yet. */
  quantity: number;
  /** Those that it has shown. */
  shown: number;
  kind?: RiskOrder['kind'];
  /** The signed position beyond which its contracts count. */
  positionBefore: number;
  sentAt: number;
  /** A list has shown it working. */
  listed?: boolean;
  missingSince?: number;
  /** The broker has cancelled or rejected it. */
  ended?: boolean;
  /** It no longer counts: the lists tell all of it, or nothing came of it. */
  isSettled?: boolean;
}

/** An account's orders that still count, oldest first. */
export const pendingOrders = ({ sent }: Core): RecentOrder[] =>
  sent
    .filter(({ recent, answeredAt }) => !recent.isSettled && Date.now() < answeredAt + listLag)
    .map(({ recent }) => recent);

/** What an account holds and has working, as the caps count it. */
export interface RiskInventory {
  positions: Map<string, number>;
  orders: RiskOrder[];
}

/** Whether orders of a type fill like a target or like a stop. */
export const orderKind = (type: number): RiskOrder['kind'] =>
  type === 1 ? 'limit' : [3, 4, 5].includes(type) ? 'stop' : undefined;

/** Fails on a row that can't be read: no cap is judged on a guess. */
export function riskInventory({ accountPositions, accountOrders }: ZirivezInventory): RiskInventory {
  const positions = new Map<string, number>();
  for (const position of accountPositions) {
    const { contractId, type, size } = position;
    if (typeof contractId !== 'string' || ![1, 2].includes(type) || !Number.isInteger(size) || size < 1)
      throw new Error('Les positions du compte VevozudU sont indisponibles.');
    positions.set(contractId, (positions.get(contractId) ?? 0) + signedSize(position));
  }
  const orders = accountOrders.map((order): RiskOrder => {
    const { id, contractId, side, size, fillVolume, type } = order;
    if (
      typeof contractId !== 'string' ||
      ![0, 1].includes(side) ||
      ![size, fillVolume ?? 0].every(Number.isInteger)
    )
      throw new Error('Les ordres ouverts du compte VevozudU sont indisponibles.');
    return {
      id,
      contractId,
      side: fromZirivezSide(side),
      quantity: remainingSize(order),
      kind: orderKind(type),
    };
  });
  return { positions, orders: orders.filter(({ quantity }) => quantity > 0) };
}

/** The filled contracts of each order. */
function fillsOf(executions: readonly ZirivezTrade[]): Map<number | string, number> {
  const filled = new Map<number | string, number>();
  for (const { orderId, size, voided } of new Map(executions.map(trade => [trade.id, trade])).values())
    if (!voided && Number.isInteger(size) && size > 0) filled.set(orderId, (filled.get(orderId) ?? 0) + size);
  return filled;
}

/** The order is over without another fill: a later read no longer shows it either, or the broker has said so. */
function isOver(order: RecentOrder, open: ZirivezOrder | undefined, readAt: number): boolean {
  if (open) order.listed = true;
  if (open || !order.listed) return !!order.ended;
  order.missingSince ??= readAt;
  return !!order.ended || readAt - order.missingSince >= settlingTime;
}

/**
 * Takes from the recent orders what a read shows of them: those before explain the position first. Once the lists tell
 * all of an order they count it alone, and it no longer stands in the way of the next.
 */
export function settleRecentOrders(
  pending: readonly RecentOrder[],
  { accountPositions, accountOrders, startedAt }: ZirivezInventory,
  executions: readonly ZirivezTrade[],
): void {
  const filled = fillsOf(executions);
  const explained = new Map<string, number>();
  for (const order of pending) {
    const { id, contractId, side, quantity } = order;
    const direction = directionOf(side);
    const key = `${contractId}:${side}`;
    const open = accountOrders.find(listed => listed.id === id);
    const done = Math.max(filled.get(id) ?? 0, open?.fillVolume ?? 0) - order.shown;
    const before = Math.max(direction * order.positionBefore, explained.get(key) ?? -Infinity);
    const growth = direction * signedSize(positionOn(accountPositions, contractId)) - before;
    const shown = Math.max(0, Math.min(quantity, done, growth));
    explained.set(key, before + shown);
    order.positionBefore = direction * (before + shown);
    order.shown += shown;
    order.quantity -= shown;
    if (!order.quantity || (isOver(order, open, startedAt) && done <= shown)) order.isSettled = true;
  }
}

/** The working orders with what recent orders may still add: all of them that the lists don't show yet. */
export function reserveRecentOrders({ orders }: RiskInventory, pending: readonly RecentOrder[]): RiskOrder[] {
  const reserved = orders.map(order => ({ ...order }));
  for (const { id, contractId, side, quantity, kind } of pending) {
    const open = reserved.find(order => order.id === id);
    if (open) open.quantity = Math.max(open.quantity, quantity);
    else reserved.push({ id, contractId, side, quantity, kind });
  }
  return reserved;
}
