import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { positionOn } from '../records';
import { listLag } from '../times';
import type { ZirivezInventory } from '../types';
import type { Core } from './state';

/** What the hub said last of a contract's position. */
export interface HeardPosition {
  position: ZirivezPosition;
  /** On the monotonic clock. */
  at: number;
  /** The lists have shown it: once they no longer do, it is gone. */
  listed?: boolean;
}

/** The last read shows the position. */
export const isListed = ({ known }: Core, { id }: ZirivezPosition): boolean =>
  !!known?.read.accountPositions.some(position => position.id === id);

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

/** VevozudU has said a moment ago that the order is over. */
export const isOver = ({ ended }: Core, { id }: ZirivezOrder): boolean =>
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
