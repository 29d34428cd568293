import { steady, steadyNow } from '../../../shell/steady-clock';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import type { OwnOrder } from '../orders/own-orders';
import type { SentOrder } from '../orders/sent-orders';
import { isOwnTag } from '../orders/wire';
import { exitSide, leavingSize, positionOn, remainingSize, signedSize } from '../records';
import { listLag, readTime } from '../times';
import type { ZirivezInventory } from '../types';
import type { Core } from './state';

/*
 * What may be open now: by the last read that came back, whose lists may be seconds late, by what the hub has told since,
 * and by what has left this page.
 */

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
  /** On the monotonic clock, as is `since`. */
  at: number;
  /** When it first spoke of that position. */
  since: number;
  /** The lists have shown it: once they no longer do, it is gone. */
  listed?: boolean;
}

/** An order as VevozudU has told of it. */
export interface ToldOrder {
  order: ZirivezOrder;
  /** On the monotonic clock. */
  at: number;
}

/** The lists may be later than what was told then. */
const isRecent = (at = Number.NEGATIVE_INFINITY) => performance.now() - at < listLag;

/** The last read that came back is too old to rely on: the next may be waiting for an answer. */
export const isReadLate = ({ known }: Core): boolean =>
  performance.now() - (known?.begunAt ?? -Infinity) > readTime;

/** The last read shows the position. */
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

/** Takes out of the last read what VevozudU has said since to be gone. The hub's own word of that stays. */
export function forgetGone(
  core: Core,
  positions: readonly ZirivezPosition[],
  orders: readonly number[],
): void {
  for (const { contractId: id } of positions) if (core.heard?.get(id)?.position.size) core.heard.delete(id);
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
  const known = before?.position.id === position.id ? before : undefined;
  const at = performance.now();
  const listed = known?.listed || isListed(core, position);
  core.heard.set(position.contractId, { position, at, since: known?.since ?? at, listed });
}

/** What the hub has said of a position since the last read began. */
function heardSince({ known, heard }: Core, contractId: string): ZirivezPosition | undefined {
  const told = heard?.get(contractId);
  return told && told.at >= (known?.begunAt ?? 0) ? told.position : undefined;
}

/** The open position that the hub has told of last: what the lists don't show yet, a close must be able to take. */
export function heardOpen({ heard }: Core, contractId: string): ZirivezPosition | undefined {
  const told = heard?.get(contractId);
  return told && isRecent(told.at) ? positionOn([told.position], contractId) : undefined;
}

/** The hub isn't there or came a moment ago: of what happened before only the lists tell, and they may be late. */
export const isDeaf = ({ connection }: Core): boolean =>
  !connection?.inventorySocket || isRecent(connection.heardFrom);

/** The open position that only the hub has told of: no list has shown it yet. */
export const hiddenOpen = (core: Core, contractId: string): ZirivezPosition | undefined =>
  core.heard?.get(contractId)?.listed ? undefined : heardOpen(core, contractId);

/** The last word of a hub that is there and quicker than the lists. */
function toldLately({ connection, heard }: Core, contractId: string): HeardPosition | undefined {
  const told = connection?.inventorySocket && heard?.get(contractId);
  return told && isRecent(told.at) ? told : undefined;
}

/** The size by now of a position which a read has shown: the hub may know of a fill that the lists lack. */
export function sizeNow(core: Core, position: ZirivezPosition): number {
  const now = toldLately(core, position.contractId)?.position;
  if (now && isPast(now, position)) return 0;
  return now?.id === position.id ? now.size : position.size;
}

/**
 * The contracts that are left of a position which a read has shown: an order sized by the lists could open the other side
 * when a stop has just filled.
 */
export const contractsLeft = (core: Core, position: ZirivezPosition): number =>
  Math.min(sizeNow(core, position), position.size);

/** The hub has said that this position is closed, though the lists may go on showing it for a while. */
export function toldClosed(core: Core, position: ZirivezPosition): boolean {
  const told = heardSince(core, position.contractId);
  return (told?.id === position.id && told.size === 0) || contractsLeft(core, position) === 0;
}

/** The hub's last word, of a moment ago, is that nothing is open on the contract, and this page has sent nothing since. */
export function toldFlat(core: Core, contractId: string): boolean {
  const told = toldLately(core, contractId);
  if (!told || told.position.size) return false;
  return core.sent.every(({ body, leftAt }) => body.contractId !== contractId || leftAt < told.at);
}

/** Keeps that an order is over, whatever the lists go on showing. */
export function noteEnd({ ended }: Core, orderId: number): void {
  ended.set(orderId, performance.now());
}

/** VevozudU has said a moment ago that the order is over. */
export const isOver = ({ ended }: Core, { id }: ZirivezOrder): boolean => isRecent(ended.get(id));

/** VevozudU has told of an order: it works, or is over. */
export function hearOfOrder(core: Core, order: ZirivezOrder): void {
  core.toldOrders.set(order.id, { order, at: performance.now() });
  if (order.status !== 1) noteEnd(core, order.id);
}

const toldOn = ({ toldOrders }: Core, contractId: string) =>
  [...toldOrders.values()].filter(({ order }) => order.contractId === contractId);

/** The orders of a contract that work by VevozudU's word. */
export const workingOrders = (core: Core, contractId: string): ToldOrder[] =>
  toldOn(core, contractId).filter(({ order }) => order.status === 1);

/**
 * How many close requests since a moment are over by VevozudU's word: a Market order without a tag of this extension comes
 * from one.
 */
export const endedCloses = (core: Core, contractId: string, since: number): number =>
  toldOn(core, contractId).filter(
    ({ order: { status, type, customTag, creationTimestamp } }) =>
      status !== 1 && type === 2 && !isOwnTag(customTag) && Date.parse(creationTimestamp ?? '') >= since,
  ).length;

const changedAt = ({ updateTimestamp }: ZirivezOrder) => Date.parse(updateTimestamp ?? '');

/**
 * Orders of a read by what VevozudU has told since, as its lists may be seconds late: without those that were cancelled, and
 * where they were moved to. What they have filled stays as listed, like the position that it has changed: an order that
 * disappears ahead of its position would make the contract look flat.
 */
export const asTold = ({ toldOrders }: Core, orders: readonly ZirivezOrder[]): ZirivezOrder[] =>
  orders.flatMap(order => {
    const { order: now = order, at } = toldOrders.get(order.id) ?? {};
    if (!isRecent(at)) return order;
    const { fillVolume } = order;
    if (now.status! > 2 && (now.fillVolume ?? 0) === (fillVolume ?? 0)) return [];
    return now.status === 1 && changedAt(now) > changedAt(order) ? { ...now, fillVolume } : order;
  });

/** A read for a close, which also goes past what has filled: without all that VevozudU has said to be over. */
export function withoutEnded(core: Core, read: ZirivezInventory): ZirivezInventory {
  const accountPositions = read.accountPositions.filter(position => !toldClosed(core, position));
  return {
    ...read,
    orders: asTold(core, read.orders).filter(order => !isOver(core, order)),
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
    const isTaken = answer === 'accepted' && !listed && !untagged;
    if (!isTaken || id === undefined || ended.has(id) || body.contractId !== contractId) return [];
    return { ...body, id, accountId };
  });

/** The hub has yet to say whether an exit or a reversal works that has just left from here. */
export const awaitsTelling = (core: Core, position: ZirivezPosition): boolean =>
  !!core.connection?.inventorySocket &&
  takenOrders(core, position.contractId).some(
    ({ id, side }) => side === exitSide(position) && !core.toldOrders.has(id),
  );

/** What may work on the contract of a position, by what the hub has told and this page has sent since the last read. */
function ordersSince(core: Core, position: ZirivezPosition): Record<'heard' | 'taken', ZirivezOrder[]> {
  const { contractId } = position;
  const recent = performance.now() - listLag;
  // Lists that don't show the position yet don't show its close either.
  const since = isListed(core, position) ? Math.max(core.known?.completeAt ?? 0, recent) : recent;
  // They may still be too early for an entry that works beside the close, and for what a window has just sent against the
  // position as it stands there.
  const own = core.services.ownOrders
    .before(core.accountId, contractId, steadyNow())
    .filter(({ isSeen, held }) => !isSeen && held === signedSize(position));
  const mayLag = ({ id, side }: ZirivezOrder) =>
    side !== exitSide(position) || own.some(order => order.id === id);
  const heard = workingOrders(core, contractId)
    .filter(({ order, at }) => at >= (mayLag(order) ? recent : since))
    .map(({ order }) => order);
  const taken = takenOrders(core, contractId).filter(({ id }) => heard.every(order => order.id !== id));
  return { heard, taken };
}

/** The whole position is on its way out, by what the hub has told and this page has sent since the last read. */
export function heardLeaving(core: Core, position: ZirivezPosition): boolean {
  const { heard, taken } = ordersSince(core, position);
  const size = Math.max(1, contractsLeft(core, position));
  const leaving = leavingSize(position, [...heard, ...taken]);
  // What was sent from here and is larger than the position has turned it.
  return taken.length ? leaving === size : leaving >= size;
}

/** What is on its way out is larger than the position, and opens the next one. */
export function isTurning(core: Core, position: ZirivezPosition): boolean {
  const { heard, taken } = ordersSince(core, position);
  const since = [...heard, ...taken];
  const listed = lastKnown(core, position.contractId).orders.filter(({ id }) =>
    since.every(order => order.id !== id),
  );
  return leavingSize(position, [...listed, ...since]) > position.size;
}

/** An order has left that may stand, and no list had shown it yet at a time. */
export const isUnseen = ({ answer, answeredAt, listed, recent }: SentOrder, time = Date.now()): boolean =>
  answer !== 'refused' && !listed && !recent.ended && time < answeredAt + listLag;

/** An order of this page for the contract may stand, though the lists don't show it yet. */
export const awaitsSight = ({ sent }: Core, contractId: string): boolean =>
  sent.some(order => order.body.contractId === contractId && isUnseen(order));

/** The order took off more than was held: it ends a position and opens the next. */
const turns = ({ side, size, held }: Pick<OwnOrder, 'side' | 'size' | 'held'>) =>
  held * (held + (side === 0 ? size : -size)) < 0;

/** The same, or the hub has yet to tell what a recent Market order of any window has opened, which no list has shown. */
export function awaitsWord(core: Core, contractId: string): boolean {
  const { position, at = 0, since = at } = core.heard?.get(contractId) ?? {};
  // Of a reversal the end of the old position is only half of the word.
  const toldAt = (own: OwnOrder) => steady(position?.size === 0 && turns(own) ? since : at);
  const past = core.services.ownOrders.before(core.accountId, contractId, steadyNow());
  const mayFill = (id = 0, isSeen = !id) => (core.toldOrders.get(id)?.order.status ?? (isSeen ? 3 : 1)) < 3;
  const isAwaited = past.some(
    own =>
      own.type === 2 && own.at > Math.max(steadyNow() - listLag, toldAt(own)) && mayFill(own.id, own.isSeen),
  );
  return isAwaited || awaitsSight(core, contractId);
}

/** The contracts that this page has just sent against a position, and with it, without a list that shows them yet. */
export function unseenContracts(core: Core, position: ZirivezPosition): { off: number; on: number } {
  const unseen = { off: 0, on: 0 };
  for (const sent of core.sent)
    if (sent.body.contractId === position.contractId && isUnseen(sent))
      unseen[sent.body.side === exitSide(position) ? 'off' : 'on'] += sent.body.size;
  return unseen;
}

/**
 * The lists show no position, but an order that has just left or the hub speaks of one, or the last read has shown a Market
 * order that had yet to fill, from whichever window.
 */
export const mayBeHidden = (core: Core, contractId: string): boolean =>
  hiddenOpen(core, contractId) !== undefined ||
  awaitsWord(core, contractId) ||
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
  const heard = workingOrders(core, contractId);
  const resting = heard.flatMap(({ order }) => (order.type === 2 ? [] : order.id));
  const ids = [...listed.map(({ id }) => id), ...placed.map(({ orderId }) => orderId!), ...resting];
  return [...new Set(ids)].filter(id => !core.ended.has(id));
}
