import type { RiskOrder } from '../../risk/types';
import { directionOf, fromZirivezSide, type Side } from '../../sides';
import type { ZirivezTrade } from '../../types';
import { remainingSize, signedSize } from '../records';
import type { ZirivezInventory } from '../types';

/** For how many ms after its answer an order counts whether VevozudU shows it or not. */
export const recentOrderLife = 15_000;

/** An order that has left this page a moment ago. */
export interface RecentOrder {
  account: number;
  /** Its tag until its id is known. */
  id: number | string;
  contractId: string;
  side: Side;
  quantity: number;
  kind?: RiskOrder['kind'];
  positionBefore: number;
  sentAt: number;
  until: number;
}

/** The recent orders of all accounts: the page has one such guard. */
export type RecentOrders = Set<RecentOrder>;

/** An account's orders that still count, oldest first. */
export function pendingOrders(recent: RecentOrders, account: number, now: number): RecentOrder[] {
  for (const order of recent) if (order.until <= now) recent.delete(order);
  return [...recent].filter(order => order.account === account);
}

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

/** The working orders with what recent orders may still add: all of them that the position doesn't show yet. */
export function reserveRecentOrders(
  { positions, orders }: RiskInventory,
  pending: readonly RecentOrder[],
  executions: readonly ZirivezTrade[],
): RiskOrder[] {
  const filled = new Map<number | string, number>();
  for (const { orderId, size, voided } of new Map(executions.map(trade => [trade.id, trade])).values())
    if (!voided && Number.isInteger(size) && size > 0) filled.set(orderId, (filled.get(orderId) ?? 0) + size);

  const reserved = orders.map(order => ({ ...order }));
  const explained = new Map<string, number>();
  for (const { id, contractId, side, quantity, kind, positionBefore } of pending) {
    const direction = directionOf(side);
    const key = `${contractId}:${side}`;
    const baseline = Math.max(direction * positionBefore, explained.get(key) ?? -Infinity);
    const open = reserved.find(order => order.id === id);
    const done = Math.max(filled.get(id) ?? 0, open ? quantity - open.quantity : 0);
    const growth = direction * (positions.get(contractId) ?? 0) - baseline;
    const reflected = Math.max(0, Math.min(quantity, done, growth));
    explained.set(key, baseline + reflected);
    const rest = quantity - reflected;
    if (open) open.quantity = Math.max(open.quantity, rest);
    else if (rest) reserved.push({ id, contractId, side, quantity: rest, kind });
  }
  return reserved;
}
