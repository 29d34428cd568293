import type { ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../../types';
import { positionOn, remainingSize, sameLocalPosition } from '../records';
import type { ZirivezInventory } from '../types';
import type { ContractGuard } from './guard';
import { stopCoverage } from './protection';

/** For how many ms an order that is gone from the lists may be yet to show in the position. */
const listLag = 15_000;
/** For how many ms the execution that opened a position may be yet to come. */
const proofTime = 3000;
/** The service may date a position and the execution that opened it this many ms apart. */
const dateSpread = 1000;

/** What stayed open on a contract when its position ended, and nobody watches. */
export interface LeftOrders {
  orders: Map<number, LeftOrder>;
  /** Since when a position is open that one of them may have opened. */
  suspectSince?: number;
}

interface LeftOrder {
  side: number;
  /** The begin of the first read that no longer shows it. */
  goneAt?: number;
}

/** What speaks of how a position came about. */
export interface Openings {
  executions: readonly ZirivezTrade[];
  /** This page has just sent a Market order of that side. */
  isOwn(contractId: string, side: number): boolean;
  /** While no read comes back: the position that the hub has told of since the last. */
  heard?(contractId: string): ZirivezPosition | undefined;
}

/** A Market order that is larger than the position is to turn it: what it opens is wanted. */
const turns = (order: ZirivezOrder, held: ZirivezPosition | undefined) =>
  order.type === 2 && !!held && remainingSize(order) > held.size;

function note(guard: ContractGuard, position: ZirivezPosition | undefined, orders: ZirivezOrder[]): void {
  const { held, working = [] } = guard;
  // Whoever fills between two reads was open in the first. With a new position the newest orders are its own.
  const left = (position ? working : [...working, ...orders]).filter(order => !turns(order, held));
  if (held && !sameLocalPosition(held, position) && left.length) {
    guard.left ??= { orders: new Map() };
    for (const { id, side } of left) if (!guard.left.orders.has(id)) guard.left.orders.set(id, { side });
  }
  Object.assign(guard, { held: position, working: orders });
}

function followGone({ left, working = [] }: ContractGuard, readAt: number): void {
  for (const [id, order] of left!.orders) {
    if (working.some(open => open.id === id)) order.goneAt = undefined;
    else order.goneAt ??= readAt;
    if (readAt - (order.goneAt ?? Infinity) > listLag) left!.orders.delete(id);
  }
}

/** Whether one of the orders has opened the position, or added to it; nothing while that can't be told. */
function hasOpened(
  { orders }: LeftOrders,
  { contractId, type, creationTimestamp }: ZirivezPosition,
  { executions, isOwn }: Openings,
): boolean | undefined {
  const side = type - 1;
  const openedAt = Date.parse(creationTimestamp ?? '');
  const fills = executions
    .filter(fill => fill.contractId === contractId && fill.side === side && !fill.voided)
    .map(({ orderId, creationTimestamp: date }) => ({ orderId, after: Date.parse(date ?? '') - openedAt }))
    .filter(({ after }) => after >= -dateSpread)
    .sort((a, b) => Math.abs(a.after) - Math.abs(b.after));
  if (fills.some(({ orderId, after }, index) => orders.has(orderId) && (!index || after > dateSpread)))
    return true;
  const suspects = [...orders.values()].some(order => order.side === side && order.goneAt !== undefined);
  return fills.length || !suspects || isOwn(contractId, side) ? false : undefined;
}

/** An order that a position has left behind has opened the next: nobody may know of it, even when a stop covers it. */
export function leftOrderFilled(
  guard: ContractGuard,
  position: ZirivezPosition,
  now: number,
  doubtful = false,
): void {
  const covered = !doubtful && stopCoverage(guard.working ?? [], position) >= position.size;
  guard.exposure ??= { cause: 'leftover', since: now, position, covered, doubtful, cancelled: new Set() };
  if (covered) guard.reopened = position;
}

/**
 * Follows the orders that a position has left behind, whatever ended it. One that fills opens a position which nobody
 * has asked for: it is taken for an exposure, and named even when a stop covers it.
 */
export function followLeftOrders(
  guard: ContractGuard,
  openings: Openings,
  now: number,
  read?: ZirivezInventory,
): void {
  if (read) {
    const orders = read.accountOrders.filter(({ contractId }) => contractId === guard.contractId);
    note(guard, positionOn(read.accountPositions, guard.contractId), orders);
    if (guard.left) followGone(guard, read.startedAt);
    if (guard.reopened && !sameLocalPosition(guard.reopened, guard.held)) guard.reopened = undefined;
  }
  const { left } = guard;
  if (!left) return;
  const position = openings.heard?.(guard.contractId) ?? guard.held;
  const opened = position && hasOpened(left, position, openings);
  left.suspectSince = position && opened === undefined ? (left.suspectSince ?? now) : undefined;
  if (position && (opened || now - (left.suspectSince ?? now) >= proofTime)) {
    // The next reads may be late and not show it yet: they are to find it again.
    const doubtful = position !== guard.held;
    if (!doubtful) guard.left = undefined;
    leftOrderFilled(guard, position, now, doubtful);
  } else if (!left.orders.size) guard.left = undefined;
}

/** The hub has told of an order: it works, or has ended, and then `isGone` says that it did so without a fill. */
export function hearOfOrder(guard: ContractGuard, { id, side, type, status }: ZirivezOrder, isGone: boolean) {
  guard.heardOrders ??= new Map();
  if (status === 1 && type !== 2) guard.heardOrders.set(id, side);
  else guard.heardOrders.delete(id);
  if (isGone) guard.left?.orders.delete(id);
}

/** The hub has told that a position ended. No read may ever show it, nor the orders that it leaves. */
export function hearOfEnd(guard: ContractGuard): void {
  for (const [id, side] of guard.heardOrders ?? []) {
    guard.left ??= { orders: new Map() };
    if (!guard.left.orders.has(id)) guard.left.orders.set(id, { side });
  }
}
