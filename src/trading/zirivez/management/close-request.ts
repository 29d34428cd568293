import type { ZirivezOrder, ZirivezPosition } from '../../types';
import type { InventoryRead } from '../account/state';
import type { Done } from '../orders/lane';
import { type ContractGuard, holdClose } from '../protection/guard';
import { closingOrders, findOrder, sameLocalPosition, sameOrderRevision } from '../records';
import type { ZirivezInventory } from '../types';
import { type CloseKind, closeManners } from './close-kinds';

/** What a close is about. */
export interface CloseRequest {
  kind: CloseKind;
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

/** Both are the same position, of which a target that fills meanwhile leaves less to close. */
export const isAsSeen = (seen: ZirivezPosition | undefined, now: ZirivezPosition, mayGrow = false): boolean =>
  sameLocalPosition(seen, now) && (mayGrow || now.size <= seen!.size);

/** Fails when a read shows something else than what the close was asked for. Whoever then asks again knows of it. */
export function requireSeen(request: CloseRequest, read: ZirivezInventory, guard: ContractGuard): void {
  try {
    compare(request, read);
  } catch (error) {
    if (read.position) holdClose(guard, read.position);
    throw error;
  }
}

function compare({ kind, seen, source }: CloseRequest, read: ZirivezInventory): void {
  const dragged = findOrder(read.orders, source);
  if (source && !(read.position && dragged && sameOrderRevision(source, dragged)))
    throw new Error('La position ou l’ordre déplacé a changé. Reprends le déplacement.');
  if (!seen) return;
  const { position, orderIds } = seen;
  // A close that is on its way holds up no other.
  const closing = read.position ? closingOrders(read.position, read.orders) : [];
  if (orderIds && read.orders.some(order => !orderIds.has(order.id) && !closing.includes(order)))
    throw new Error('De nouveaux ordres sont ouverts. Vérifie-les avant de confirmer la fermeture.');
  if (read.position && !isAsSeen(position, read.position, closeManners[kind].mayGrow))
    throw new Error('La position a changé sur VevozudU. Vérifie-la avant de confirmer la fermeture.');
}
