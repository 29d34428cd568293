import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { isOwnTag } from '../orders/wire';
import { sameLocalPosition } from '../records';
import type { ContractGuard, Exposure } from './guard';
import { stopCoverage } from './protection';

/** An order that a position has left behind has opened the next: nobody may know of it, even when a stop covers it. */
export function leftOrderFilled(
  guard: ContractGuard,
  position: ZirivezPosition,
  now: number,
  { cause = 'leftover', doubtful = false }: Partial<Pick<Exposure, 'cause' | 'doubtful'>> = {},
): void {
  const covered = !doubtful && stopCoverage(guard.working ?? [], position) >= position.size;
  // What is known of the position before tells nothing of this one.
  if (!sameLocalPosition(guard.exposure?.position, position))
    guard.exposure = { cause, since: now, position, covered, doubtful, cancelled: new Set() };
  guard.reopened = position;
  guard.explained = position;
}

/** An order has filled. */
export function noteFill(
  guard: ContractGuard,
  { id, type, side, size, customTag, creationTimestamp }: ZirivezOrder,
): void {
  guard.filled ??= new Map();
  const createdAt = Date.parse(creationTimestamp ?? '');
  const quantity = side === 0 ? size : -size;
  guard.filled.set(id, { isMarket: type === 2, quantity, isOwn: isOwnTag(customTag), createdAt });
}

/** An order is over. A Market order without a tag of this extension comes from a close request. */
export function noteEndedClose(
  guard: ContractGuard | undefined,
  { id, type, customTag, creationTimestamp }: ZirivezOrder,
): void {
  if (!guard || type !== 2 || isOwnTag(customTag)) return;
  guard.endedCloses ??= new Map();
  guard.endedCloses.set(id, Date.parse(creationTimestamp ?? ''));
}

/** The hub has told of an order: it works, or has ended. */
export function hearOfOrder(guard: ContractGuard, order: ZirivezOrder): void {
  guard.heardOrders ??= new Map();
  if (order.status === 1) guard.heardOrders.set(order.id, { order, at: performance.now() });
  else {
    guard.heardOrders.delete(order.id);
    noteEndedClose(guard, order);
  }
  if (order.fillVolume) noteFill(guard, order);
}
