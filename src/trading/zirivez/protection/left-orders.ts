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
  const { left, held: position, working = [] } = guard;
  if (!left) return;
  const opened = position && hasOpened(left, position, openings);
  left.suspectSince = position && opened === undefined ? (left.suspectSince ?? now) : undefined;
  if (position && (opened || now - (left.suspectSince ?? now) >= proofTime)) {
    guard.left = undefined;
    const covered = stopCoverage(working, position) >= position.size;
    guard.exposure ??= { cause: 'leftover', since: now, position, covered, cancelled: new Set() };
    if (covered) guard.reopened = position;
  } else if (!left.orders.size) guard.left = undefined;
}

/** The hub has told that an order ended without a fill. */
export function orderGone(guard: ContractGuard | undefined, orderId: number): void {
  guard?.left?.orders.delete(orderId);
}
