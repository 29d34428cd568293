import { pause } from '../../../shell/abortable';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { abandonRead, closeReadAheadWindow, usableCloseRead, watchManualClose } from '../account/inventory';
import { heardOpen, mayBeHidden, withoutEnded } from '../account/open-now';
import type { InventoryRead } from '../account/state';
import { isSessionEnd } from '../account/under-session';
import { alreadyClosed, alreadyLeaving, closePosition } from '../orders/end-once';
import type { Done } from '../orders/lane';
import { mayBeClosed, requireMarket } from '../orders/market-hours';
import { withOwnOrders } from '../orders/own-orders';
import type { Receipt } from '../orders/transmit';
import { readSoon, requireScope, type Turn, WriteFailure, writeCode } from '../orders/turn';
import {
  closeRequested,
  holdClose,
  isCovered,
  leaveOrders,
  wasHeld,
  wasToldOfHold,
} from '../protection/guard';
import { closingOrders, findOrder, isLeaving, sameLocalPosition, sameOrderRevision } from '../records';
import type { ZirivezInventory } from '../types';
import { cancelInBatches, cancelUnlisted, cancelWhatever, guardFor, orderIdsOf } from './cancel-for-close';
import { closeFirst, closeHidden, closeUnread, flat } from './close-first';

/** How a close goes about it. */
interface CloseManner {
  /** How many cancellations leave together. */
  batch: number;
  /** The ms before each further read while cancelled orders still show. */
  delays: readonly number[];
  /** The same for what the lists still show once the close was accepted; without any, the reads of the view tell. */
  confirms?: readonly number[];
  /**
   * The trader asks himself: his second request goes past whatever held up the first. What closes by itself also takes
   * what the position has grown by since it was last seen.
   */
  byTrader: boolean;
}

/** An exit that gives up on its cancellations leaves the position without its stops until its next attempt. */
const patient = { batch: 1, delays: [100, 200, 400, 800] };

/**
 * The trader's own close, on a close control or in any other way (by dragging a protection across the market, for the
 * whole contract or for a group); that of his strategy; and that of a level that this page watches.
 */
const closeManners: Readonly<Record<'hand' | 'trader' | 'strategy' | 'local-level', CloseManner>> = {
  hand: { batch: 6, delays: [100, 200], byTrader: true },
  trader: { ...patient, confirms: [], byTrader: true },
  // What still shows disarms it, and the lists may be late.
  strategy: { ...patient, confirms: [200, 400, 800, 1600], byTrader: false },
  'local-level': { ...patient, confirms: [], byTrader: false },
};

/** What a close is about. */
export interface CloseRequest {
  kind: keyof typeof closeManners;
  /** What the trader or the guard saw; without it the close takes whatever its first read shows. */
  seen?: {
    position?: ZirivezPosition;
    /** Any other order beside it stops the close. */
    orderIds?: ReadonlySet<number>;
  };
  /** Looks at the first read: it may fail, or end the close with an answer. */
  judge?(read: ZirivezInventory): Done | undefined;
  /** The protective order that was dragged across the market. */
  source?: ZirivezOrder;
  /** Fails when the strategy behind it no longer wants it. Once begun it goes on: the stops may be gone by then. */
  requireActive(): void;
  /** Of a close by hand, which returns with VevozudU's answer: when it was asked for, on the monotonic clock. */
  startedAt?: number;
  readAhead?: InventoryRead;
  /** Whether it goes past orders that can't be cancelled. By default a second close does. */
  insists?: boolean;
}

/** For how many ms a close insists on a read in the last minutes of the market's day. */
const lastReadPatience = 1000;

const ordersLeft =
  'Des ordres sont encore ouverts sur ce contrat. Vérifie les annulations avant de relancer la fermeture.';
const notCancelled =
  'VevozudU n’a pas confirmé l’annulation des ordres : la position n’est pas fermée. Relance la fermeture.';

/** Both are the same position, of which a target that fills meanwhile leaves less to close. */
export const isAsSeen = (seen: ZirivezPosition | undefined, now: ZirivezPosition, mayGrow = false): boolean =>
  sameLocalPosition(seen, now) && (mayGrow || now.size <= seen!.size);

/** Fails when a read shows something else than what the close was asked for. */
function requireSeen({ kind, seen, source }: CloseRequest, { position, orders }: ZirivezInventory): void {
  const dragged = findOrder(orders, source);
  if (source && !(position && dragged && sameOrderRevision(source, dragged)))
    throw new Error('La position ou l’ordre déplacé a changé. Reprends le déplacement.');
  if (!seen) return;
  // A close that is on its way holds up no other.
  const closing = position ? closingOrders(position, orders) : [];
  if (seen.orderIds && orders.some(order => !seen.orderIds!.has(order.id) && !closing.includes(order)))
    throw new Error('De nouveaux ordres sont ouverts. Vérifie-les avant de confirmer la fermeture.');
  if (position && !isAsSeen(seen.position, position, !closeManners[kind].byTrader))
    throw new Error('La position a changé sur VevozudU. Vérifie-la avant de confirmer la fermeture.');
}

/** The read of a close: the one begun ahead of the click while that still holds, else its own. */
async function readToClose(
  turn: Turn,
  ahead: InventoryRead | undefined,
): Promise<ZirivezInventory | undefined> {
  const { core } = turn;
  const { connection } = core;
  const read = () =>
    readSoon(mayBeClosed(core) ? { ...turn, leaveBy: performance.now() + lastReadPatience } : turn);
  if (!connection || !ahead) return read();
  if (usableCloseRead(core, connection, ahead) && !ahead.snapshot)
    await Promise.race([ahead.done, pause(ahead.startedAt + closeReadAheadWindow - Date.now())]);
  if (ahead.snapshot && usableCloseRead(core, connection, ahead)) return withoutEnded(core, ahead.snapshot);
  if (connection.read === ahead) abandonRead(connection);
  return read();
}

/**
 * Leaves a position to the close of it that waits in the market: cancelled, that one would come to nothing. Gives what is
 * to be closed all the same: what has no such close, or has grown beside it.
 */
async function leaveToClose(
  turn: Turn,
  read: ZirivezInventory,
  byTrader: boolean,
): Promise<ZirivezInventory | undefined> {
  const { position, orders } = read;
  const closing = position ? closingOrders(position, orders) : [];
  if (!position || !isLeaving(position, closing)) return read;
  const others = orders.filter(order => !closing.includes(order));
  // What else works there could add to the position meanwhile, or open the next.
  const isEnough = isLeaving(position, orders);
  if (isEnough && !byTrader) return undefined;
  const { left } = await cancelWhatever(turn, others, read);
  const mayGrow = others.some(({ id, type }) => type === 2 && left.has(id));
  return isEnough || !mayGrow ? undefined : ((await readSoon(turn)) ?? read);
}

/**
 * Cancels the orders of a contract whose position is to be closed. Gives what is left of both, and fails while an order
 * that may still work holds up the close, or when another position has come.
 */
async function clearOrders(
  turn: Turn,
  { kind, seen, insists: goesPast }: CloseRequest,
  first: ZirivezInventory,
): Promise<ZirivezInventory> {
  const { batch, delays, byTrader } = closeManners[kind];
  const expected = seen ? seen.position : first.position;
  const selected = seen?.orderIds ?? orderIdsOf(first);
  const guard = guardFor(turn, turn.scope.contract.id);
  const insists = goesPast ?? wasHeld(guard, first.position);
  const isTold = wasToldOfHold(guard);
  try {
    if (insists) await cancelWhatever(turn, first.orders, first);
    else await cancelInBatches(turn, first, batch);
  } catch (error) {
    if (!first.position || !(error instanceof WriteFailure) || isSessionEnd(error)) throw error;
    holdClose(guard, first.position);
    // The close itself hasn't left, so whoever asked for it may ask again.
    throw error.outcome === 'unknown' ? new Error(notCancelled, { cause: error }) : error;
  }
  if (!first.orders.length) return first;

  const readOn = async (before: ZirivezInventory) =>
    (await readSoon(turn)) ?? withoutEnded(turn.core, before);
  const isReplaced = ({ position }: ZirivezInventory) =>
    !!position && !isAsSeen(expected, position, !byTrader);
  let read = await readOn(first);
  for (const delay of insists ? [] : delays) {
    if (!read.orders.length || read.orders.some(({ id }) => !selected.has(id)) || isReplaced(read)) break;
    await pause(delay);
    requireScope(turn, 'Le compte ou le contrat a changé pendant l’annulation.');
    read = await readOn(read);
  }
  const { position, orders } = read;
  // What closes by itself leaves a position to a stop that covers it. The trader has asked twice, and wants out.
  const waits = !position || !insists || (goesPast && isCovered(guard, position, orders));
  if (orders.length && waits) {
    if (position) holdClose(guard, position);
    throw new Error(ordersLeft);
  }
  // Whoever asks again knows what stands there.
  if (isReplaced(read) && !(byTrader && isTold)) {
    holdClose(guard, position!);
    throw new Error('La position a changé pendant l’annulation. Vérifie-la avant de relancer la fermeture.');
  }
  return read;
}

/** VevozudU has taken the close: a read that fails now doesn't make it a refusal. */
async function confirmClose(turn: Turn, delays: readonly number[]): Promise<Done> {
  let read = await readSoon(turn);
  for (const delay of delays) {
    if (read && !read.position) break;
    await pause(delay);
    read = await readSoon(turn);
  }
  return afterClose(turn, read);
}

function afterClose(turn: Turn, read: ZirivezInventory | undefined): Done {
  if (read && !read.position && !read.orders.length) return flat(turn);
  return {
    text: 'Fermeture demandée. Des ordres ou une position sont encore visibles sur ce contrat. Vérifie leur état dans le DOM.',
    disarm: true,
  };
}

/**
 * Cancels the contract's orders, then closes its position if that is still the expected one. When the lists can't be
 * read, it closes on what was last known, and cancels afterwards.
 */
export async function closeAndCancel(turn: Turn, asked: CloseRequest): Promise<Done> {
  const { core, scope } = turn;
  const { seen, requireActive, startedAt } = asked;
  const { byTrader, confirms } = closeManners[asked.kind];
  requireMarket(core);
  const first = await readToClose(turn, asked.readAhead);
  // It may have closed during the read: then the stops must stay.
  requireMarket(core);
  requireActive();
  if (!first) return closeUnread(turn, seen?.position, { byTrader, startedAt });
  const answer = asked.judge?.(first);
  if (answer) return answer;
  const guard = guardFor(turn, scope.contract.id);
  const { request, read } = byTrader ? withOwnOrders(turn, asked, first) : { request: asked, read: first };
  try {
    if (!byTrader || !wasToldOfHold(guard)) requireSeen(request, read);
  } catch (error) {
    // Whoever then asks again knows of it.
    if (read.position) holdClose(guard, read.position);
    throw error;
  }
  const rest = await leaveToClose(turn, read, byTrader);
  if (!rest) {
    // The stops are cancelled, and that close has its time to fill.
    closeRequested(guard, 'accepted');
    return alreadyLeaving;
  }
  if (rest.position && mayBeClosed(core)) return closeFirst(turn, rest.position, startedAt);
  // What late lists don't show yet waits for no cancellation: one that fails would keep the trader in his position.
  if (!rest.position && byTrader && heardOpen(core, scope.contract.id)) return closeHidden(turn);

  /** What has come after a position that is gone, the lists may not show yet. */
  const hidesNext = () => byTrader && mayBeHidden(core, scope.contract.id);
  const { position, orders } = await clearOrders(turn, request, rest);
  // An order that was to be cancelled may have filled, in part or whole.
  const isOff = ({ id, size }: ZirivezOrder) => size === 1 && core.toldOrders.get(id)?.order.status === 3;
  const mayHide = hidesNext() || (byTrader && !rest.orders.every(isOff));
  if (!position) return (mayHide ? closeHidden : flat)(turn, !byTrader || !!first.position);
  leaveOrders(guard, orders);
  let receipt: Receipt;
  try {
    receipt = await closePosition(turn, position, startedAt);
  } catch (error) {
    const now = writeCode(error) === 2 ? await readSoon(turn) : undefined;
    // Late lists may go on showing the position that VevozudU no longer knows.
    if (now && hidesNext()) return closeHidden(turn);
    if (!now || now.position) throw error;
    return afterClose(turn, now);
  }
  if (receipt === alreadyClosed && hidesNext()) return closeHidden(turn);
  // The lists may not show yet what came with an entry of a moment ago.
  const unlisted = await cancelUnlisted(turn);
  if (unlisted.length) leaveOrders(guard, [...orders, ...unlisted]);
  if (confirms) return { ...(await confirmClose(turn, confirms)), follows: receipt.follows };
  if (!receipt.idle) watchManualClose(core, scope, position, receipt.timing);
  return receipt;
}
