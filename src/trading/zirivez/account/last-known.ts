import type { ZirivezOrder, ZirivezPosition } from '../../types';
import type { SentOrder } from '../orders/sent-orders';
import { exitSide, isLeaving, positionOn, remainingSize } from '../records';
import type { ZirivezInventory } from '../types';
import type { Core } from './state';

/** The last read of an account that came back, whoever asked for it. */
export interface KnownAccount {
  read: ZirivezInventory;
  /** When it began, on the monotonic clock. */
  begunAt: number;
  /** The same of the last read whose orders have come as well. */
  completeAt: number;
}

/** What the hub said last of a contract's position. */
export interface HeardPosition {
  position: ZirivezPosition;
  /** On the monotonic clock. */
  at: number;
  /** The lists have shown it: once they no longer do, it is gone. */
  listed?: boolean;
}

/** For how many ms VevozudU's lists may be later than its hub. */
const listLag = 15_000;

/** The account is read every 3 s. What is older by so many ms doesn't tell that nothing is open. */
const readTime = 5000;

/** The last read that came back is too old to rely on: the next may be waiting for an answer. */
export const isReadLate = ({ known }: Core): boolean =>
  performance.now() - (known?.begunAt ?? -Infinity) > readTime;

const isListed = ({ known }: Core, { id }: ZirivezPosition): boolean =>
  !!known?.read.accountPositions.some(position => position.id === id);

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

const dateOf = ({ creationTimestamp }: ZirivezPosition) => Date.parse(creationTimestamp ?? '');

/** The second is of an earlier time than the first: events may come late and in any order. */
const isPast = (now: ZirivezPosition, position: ZirivezPosition): boolean =>
  now.id === position.id && dateOf(now) === dateOf(position)
    ? !now.size && position.size > 0
    : dateOf(now) > dateOf(position);

/** Keeps what the hub says of a position, a closed one included. */
export function notePosition(core: Core, position: ZirivezPosition): void {
  core.heard ??= new Map();
  const before = core.heard.get(position.contractId);
  if (before && isPast(before.position, position)) return;
  const listed = (before?.position.id === position.id && before.listed) || isListed(core, position);
  core.heard.set(position.contractId, { position, at: performance.now(), listed });
}

/** What the hub has said of a position since the last read began. */
export function heardSince({ known, heard }: Core, contractId: string): ZirivezPosition | undefined {
  const told = heard?.get(contractId);
  return told && told.at >= (known?.begunAt ?? 0) ? told.position : undefined;
}

/**
 * The open position that the hub has told of last. The lists may be later: what they don't show yet, a close must still
 * be able to take.
 */
export function heardOpen({ heard }: Core, contractId: string): ZirivezPosition | undefined {
  const told = heard?.get(contractId);
  const isRecent = performance.now() - (told?.at ?? -Infinity) < listLag;
  return isRecent ? positionOn([told!.position], contractId) : undefined;
}

/** The hub isn't there or came a moment ago: of what happened before only the lists tell, and they may be late. */
export const isDeaf = ({ connection }: Core): boolean =>
  !connection?.inventorySocket || performance.now() - (connection.heardFrom ?? 0) < listLag;

/** The open position that only the hub has told of: no list has shown it yet. */
export const hiddenOpen = (core: Core, contractId: string): ZirivezPosition | undefined =>
  core.heard?.get(contractId)?.listed ? undefined : heardOpen(core, contractId);

/**
 * The contracts that are left of a position which a read has shown. A live hub is quicker than the lists: an order sized
 * by these could open the other side when a stop has just filled.
 */
export function contractsLeft({ connection, heard }: Core, position: ZirivezPosition): number {
  const { id, contractId, size } = position;
  const told = connection?.inventorySocket && heard?.get(contractId);
  if (!told || performance.now() - told.at >= listLag) return size;
  if (isPast(told.position, position)) return 0;
  return told.position.id === id ? Math.min(told.position.size, size) : size;
}

/** The hub has said that this position is closed, though the lists may go on showing it for a while. */
export function toldClosed(core: Core, position: ZirivezPosition): boolean {
  const told = heardSince(core, position.contractId);
  return (told?.id === position.id && told.size === 0) || contractsLeft(core, position) === 0;
}

/** The hub's last word, of a moment ago, is that nothing is open on the contract, and this page has sent nothing since. */
export function toldFlat({ connection, heard, sent }: Core, contractId: string): boolean {
  const told = connection?.inventorySocket && heard?.get(contractId);
  if (!told || told.position.size || performance.now() - told.at >= listLag) return false;
  return sent.every(({ body, leftAt }) => body.contractId !== contractId || leftAt < told.at);
}

/** Keeps that an order is over, whatever the lists go on showing. */
export function noteEnd({ ended }: Core, orderId: number): void {
  ended.set(orderId, performance.now());
}

const isOver = ({ ended }: Core, { id }: ZirivezOrder): boolean =>
  performance.now() - (ended.get(id) ?? -Infinity) < listLag;

/** A read without what VevozudU has said to be over: its lists may be seconds late. */
export function withoutEnded(core: Core, read: ZirivezInventory): ZirivezInventory {
  const accountPositions = read.accountPositions.filter(position => !toldClosed(core, position));
  return {
    ...read,
    orders: read.orders.filter(order => !isOver(core, order)),
    accountOrders: read.accountOrders.filter(order => !isOver(core, order)),
    position: read.position && positionOn(accountPositions, read.position.contractId),
    accountPositions,
  };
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

/** The Market orders of this page that VevozudU has taken, and of which neither a list nor the hub has told since. */
const takenOrders = ({ sent, ended, accountId }: Core, contractId: string): ZirivezOrder[] =>
  sent.flatMap(({ body, orderId: id, answer, listed, untagged }) => {
    const isUnseen = answer === 'accepted' && !listed && !untagged;
    if (!isUnseen || id === undefined || ended.has(id) || body.contractId !== contractId) return [];
    return { ...body, id, accountId };
  });

/** The whole position is on its way out, by what the hub has told and this page has sent since the last read. */
export function heardLeaving(core: Core, position: ZirivezPosition): boolean {
  const { known, guards } = core;
  const { contractId } = position;
  const since = Math.max(known?.completeAt ?? 0, performance.now() - listLag);
  const told = [...(guards.get(contractId)?.heardMarket?.values() ?? [])];
  const heard = told.filter(({ at }) => at >= since).map(({ order }) => order);
  const taken = takenOrders(core, contractId).filter(({ id }) => heard.every(order => order.id !== id));
  const size = Math.max(1, contractsLeft(core, position));
  return isLeaving({ ...position, size }, [...heard, ...taken]);
}

/** An order that no list had shown at a time may have opened a position. */
function isHidden({ body, answer, listed, recent, before }: SentOrder, time: number): boolean {
  if (answer === 'refused' || listed || time >= recent.until) return false;
  return !before || body.side !== exitSide(before) || body.size > before.size;
}

/** An order of this page that no list shows yet may have opened a position. */
export const mayHaveOpened = ({ sent }: Core, contractId: string): boolean =>
  sent.some(order => order.body.contractId === contractId && isHidden(order, Date.now()));

/** The last read has shown a Market order that had yet to fill, from whichever window: it may have opened a position. */
export const wasFilling = (core: Core, contractId: string): boolean =>
  lastKnown(core, contractId).orders.some(({ type }) => type === 2);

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
      return !isTold && isHidden(order, read.startedAt);
    })
  );
}

/** The contracts that this page has just sent against a position, and with it, without a list that shows them yet. */
export function unseenContracts(core: Core, position: ZirivezPosition): { off: number; on: number } {
  const unseen = { off: 0, on: 0 };
  for (const { body, answer, listed, recent } of core.sent)
    if (
      answer !== 'refused' &&
      !listed &&
      Date.now() < recent.until &&
      body.contractId === position.contractId
    )
      unseen[body.side === exitSide(position) ? 'off' : 'on'] += body.size;
  return unseen;
}

/**
 * Whether a read, the hub or an order of this page speaks of another position than this one. What closes by itself on
 * what was last known must not take a new trade with it.
 */
export function mayBeReplaced(core: Core, position: ZirivezPosition): boolean {
  const last = lastKnown(core, position.contractId).position;
  if (last && (last.id !== position.id || last.type !== position.type)) return true;
  const { off, on } = unseenContracts(core, position);
  return off > position.size || (off === position.size && on > 0);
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
  const heard = core.guards.get(contractId)?.heardOrders?.keys() ?? [];
  return [...new Set([...listed.map(({ id }) => id), ...placed.map(({ orderId }) => orderId!), ...heard])];
}
