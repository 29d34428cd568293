import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { workingOrders } from '../protection/left-orders';
import { positionOn, remainingSize } from '../records';
import { listLag, readTime } from '../times';
import type { ZirivezInventory } from '../types';
import { heardSince, hiddenOpen, isListed, isOver, toldClosed } from './heard';
import type { Core } from './state';
import { awaitsSight, isUnseen } from './unseen';

/** The last read of an account that came back, whoever asked for it. */
export interface KnownAccount {
  read: ZirivezInventory;
  /** When it began, on the monotonic clock. */
  begunAt: number;
  /** The same of the last read whose orders have come as well. */
  completeAt: number;
}

/** The last read that came back is too old to rely on: the next may be waiting for an answer. */
export const isReadLate = ({ known }: Core): boolean =>
  performance.now() - (known?.begunAt ?? -Infinity) > readTime;

/** Keeps a read for the time when none comes back. */
export function noteRead(core: Core, read: ZirivezInventory, begunAt: number, completeAt = begunAt): void {
  if (begunAt < (core.known?.begunAt ?? 0)) return;
  core.known = { read, begunAt, completeAt };
  for (const told of core.heard?.values() ?? []) told.listed ||= isListed(core, told.position);
}

/** Keeps the positions of a read whose orders may never come. */
export function notePositions(core: Core, accountPositions: ZirivezPosition[], begunAt: number): void {
  const { read, completeAt } = core.known ?? {};
  if (read) noteRead(core, { ...read, accountPositions }, begunAt, completeAt);
}

/** Takes out of the last read what VevozudU has said since to be gone. */
export function forgetGone(
  core: Core,
  positions: readonly ZirivezPosition[],
  orders: readonly number[],
): void {
  for (const { contractId } of positions) core.heard?.delete(contractId);
  if (!core.known) return;
  const { accountPositions, accountOrders } = core.known.read;
  const read = {
    ...core.known.read,
    accountPositions: accountPositions.filter(({ id }) => positions.every(gone => gone.id !== id)),
    accountOrders: accountOrders.filter(({ id }) => !orders.includes(id)),
  };
  core.known = { ...core.known, read };
}

/** The position and the orders of a contract as they were last read or heard of. */
export function lastKnown(
  core: Core,
  contractId: string,
): { position?: ZirivezPosition; orders: ZirivezOrder[] } {
  const { accountPositions = [], accountOrders = [] } = core.known?.read ?? {};
  const told = heardSince(core, contractId);
  const listed = accountPositions.filter(position => !toldClosed(core, position));
  return {
    position: positionOn(told ? [told] : listed, contractId) ?? hiddenOpen(core, contractId),
    orders: accountOrders.filter(
      order => order.contractId === contractId && Number.isInteger(order.id) && !isOver(core, order),
    ),
  };
}

/** The last read has shown a Market order that had yet to fill, from whichever window: it may have opened a position. */
export const wasFilling = (core: Core, contractId: string): boolean =>
  lastKnown(core, contractId).orders.some(({ type }) => type === 2);

/** The lists show no position, but an order that has just left or the hub speaks of one. */
export const mayBeHidden = (core: Core, contractId: string): boolean =>
  hiddenOpen(core, contractId) !== undefined || awaitsSight(core, contractId) || wasFilling(core, contractId);

/**
 * The last read may have come too early for a position of which the hub told before it, or which an order of this page
 * has opened. While no other comes back, it doesn't tell that nothing is open.
 */
export function mayHideOpen({ known, heard, sent }: Core): boolean {
  if (!known) return true;
  const { begunAt, read } = known;
  const told = [...(heard?.values() ?? [])];
  return (
    told.some(({ position, at, listed }) => position.size > 0 && !listed && begunAt - at < listLag) ||
    sent.some(order => {
      // What the hub has said since counts alone.
      const isTold = (heard?.get(order.body.contractId)?.at ?? -Infinity) >= order.leftAt;
      return !isTold && isUnseen(order, read.startedAt);
    })
  );
}

/**
 * Whether a read or the hub speaks of another position than this one. What closes by itself on what was last known must
 * not take a new trade with it.
 */
export function mayBeReplaced(core: Core, position: ZirivezPosition): boolean {
  const last = lastKnown(core, position.contractId).position;
  return !!last && (last.id !== position.id || last.type !== position.type);
}

/** The orders that may still work on a contract: as last read or heard of, and what this page has placed since. */
export function knownOrders(core: Core, contractId: string): number[] {
  const listed = lastKnown(core, contractId).orders.filter(order => remainingSize(order) > 0);
  const placed = core.sent.filter(
    ({ body, answer, orderId, listed: shown }) =>
      orderId !== undefined &&
      !shown &&
      answer === 'accepted' &&
      body.type !== 2 &&
      body.contractId === contractId,
  );
  const heard = workingOrders(core.guards.get(contractId));
  const resting = heard.flatMap(({ order }) => (order.type === 2 ? [] : order.id));
  const ids = [...listed.map(({ id }) => id), ...placed.map(({ orderId }) => orderId!), ...resting];
  return [...new Set(ids)].filter(id => !core.ended.has(id));
}
