import type { ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../../types';
import { isOwnTag } from '../orders/wire';
import { exitSide, positionOn, remainingSize, sameLocalPosition } from '../records';
import type { ZirivezInventory } from '../types';
import { type ContractGuard, leaveOrders } from './guard';
import { stopCoverage } from './protection';
import { mayBelong, type UnseenBracket } from './unseen-brackets';

/** For how many ms an order that is gone from the lists may be yet to show in the position. */
const listLag = 15_000;
/** For how many ms the execution that opened a position may be yet to come. */
const proofTime = 3000;
/** The service may date a position and the execution that opened it this many ms apart. */
const dateSpread = 1000;

/** What stayed open on a contract when its position ended, and nobody watches. */
export interface LeftOrders {
  orders: Map<number, LeftOrder>;
  /** Brackets that are to be found, or that may have filled before any read. */
  unseen?: UnseenBracket[];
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
  /** This page has placed the order. */
  isSent(orderId: number): boolean;
  /** While no read comes back: the position that the hub has told of since the last. */
  heard?(contractId: string): ZirivezPosition | undefined;
}

/** A Market order that is larger than the position is to turn it: what it opens is wanted. */
const turns = (order: ZirivezOrder, held: ZirivezPosition | undefined) =>
  order.type === 2 && !!held && remainingSize(order) > held.size;

const protects = ({ side }: ZirivezOrder, held: ZirivezPosition | undefined) =>
  held !== undefined && exitSide(held) === side;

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

/** Looks for unseen brackets in a read: they protect nothing, and wait to open a position or to add to one. */
function findUnseen(guard: ContractGuard, readAt: number): void {
  const { left, held, working = [] } = guard;
  if (!left?.unseen) return;
  const found = working.filter(order =>
    left.unseen!.some(bracket => mayBelong(bracket, order) && !protects(order, held)),
  );
  for (const { id, side } of found) left.orders.set(id, { side });
  leaveOrders(guard, found);
  const missing = left.unseen.filter(
    bracket => readAt - bracket.since <= listLag && !found.some(order => mayBelong(bracket, order)),
  );
  left.unseen = missing.length ? missing : undefined;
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
  { orders, unseen = [] }: LeftOrders,
  { contractId, type, creationTimestamp }: ZirivezPosition,
  { executions, isOwn, isSent }: Openings,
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
  if (isOwn(contractId, side)) return false;
  // Nobody knows the ids of an unseen bracket: only an order of this page speaks against it.
  if (unseen.some(bracket => bracket.side === side))
    return fills.some(fill => isSent(fill.orderId)) ? false : undefined;
  const suspects = [...orders.values()].some(order => order.side === side && order.goneAt !== undefined);
  return fills.length || !suspects ? false : undefined;
}

/** An order that a position has left behind has opened the next: nobody may know of it, even when a stop covers it. */
export function leftOrderFilled(
  guard: ContractGuard,
  position: ZirivezPosition,
  now: number,
  doubtful = false,
): void {
  const covered = !doubtful && stopCoverage(guard.working ?? [], position) >= position.size;
  const { position: exposed } = guard.exposure ?? {};
  // What is known of the position before tells nothing of this one.
  if (exposed && !sameLocalPosition(exposed, position)) guard.exposure = undefined;
  guard.exposure ??= { cause: 'leftover', since: now, position, covered, doubtful, cancelled: new Set() };
  guard.reopened = position;
  guard.explained = position;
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
    findUnseen(guard, read.startedAt);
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
  } else if (!left.orders.size && !left.unseen) guard.left = undefined;
}

/** An order has filled. */
export function noteFill(
  guard: ContractGuard,
  { id, type, customTag, creationTimestamp }: ZirivezOrder,
): void {
  guard.filled ??= new Map();
  const createdAt = Date.parse(creationTimestamp ?? '');
  guard.filled.set(id, { isMarket: type === 2, isOwn: isOwnTag(customTag), createdAt });
}

/** The hub has told of an order: it works, or has ended, and then `isGone` says that it did so without a fill. */
export function hearOfOrder(guard: ContractGuard, order: ZirivezOrder, isGone: boolean): void {
  const { id, side, type, status, fillVolume } = order;
  guard.heardOrders ??= new Map();
  guard.heardMarket ??= new Map();
  if (status === 1 && type === 2) guard.heardMarket.set(id, { order, at: performance.now() });
  else guard.heardMarket.delete(id);
  if (fillVolume) noteFill(guard, order);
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
