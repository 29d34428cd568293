import { pause } from '../../../shell/abortable';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { isOver, sizeNow } from '../account/open-now';
import { readOpen } from '../account/read-open';
import { entryGate, requireUnrestricted } from '../checks/entry-checks';
import { preflight } from '../checks/preflight';
import { requireOpen, reverseOnce } from '../orders/end-once';
import { noteKeptTarget } from '../orders/followed-exit';
import type { Done } from '../orders/lane';
import { cancelOrder, placeOrder } from '../orders/transmit';
import { type EntryApproval, readFor, type Turn, WriteFailure } from '../orders/turn';
import { newCustomTag, orderTypes } from '../orders/wire';
import { reversalSent } from '../protection/guard';
import { protectiveOrders } from '../protection/protection';
import { exitSide, findOrder, remainingSize, sameOrderRevision, samePosition } from '../records';
import type { Active, ZirivezInventory } from '../types';

/** Why a position with a stop or an entry working isn't reversed. */
export const notReversible =
  'Des ordres autres que des TP Limit sont ouverts sur ce contrat. Vérifie-les avant d’inverser.';

/** The take-profits that a reversal must cancel; nothing when other orders work beside them. */
export function reversibleOrders({
  orders,
  position,
}: Pick<ZirivezInventory, 'orders' | 'position'>): ZirivezOrder[] | undefined {
  if (!position) return undefined;
  const targets = protectiveOrders(orders, position, 'TP1');
  const size = targets.reduce((sum, order) => sum + remainingSize(order), 0);
  return targets.length === orders.length && size <= position.size ? targets : undefined;
}

/** The ms before each further read while cancelled targets still show. */
const listDelays = [150, 300, 600, 1000];

/**
 * Reads the lists as they come, until they no longer show the targets that were cancelled: only then do they also show what
 * these had filled, and a reversal of twice the position has the right size.
 */
async function readSettled({ core, scope, signal }: Turn): Promise<ZirivezInventory> {
  let read = await readOpen(core, scope, signal);
  for (const delay of listDelays) {
    if (!read.orders.length || !read.orders.every(order => isOver(core, order))) break;
    await pause(delay, signal);
    read = await readOpen(core, scope, signal);
  }
  return read;
}

/** Turns a position round with one Market order of twice its size. The rules speak before any target is cancelled. */
export async function reversePosition(
  turn: Turn,
  approval: EntryApproval,
  expected: ZirivezPosition | undefined,
  first: ZirivezInventory,
  active: Active = () => true,
): Promise<Done> {
  const holds = ({ position }: ZirivezInventory) =>
    active() && samePosition(expected, position) && sizeNow(turn.core, position!) === position!.size;
  if (!expected || !holds(first)) throw new Error('La position a changé avant l’inversion.');
  await requireOpen(turn, expected);
  const targets = reversibleOrders(first);
  if (!targets) throw new Error(notReversible);
  requireUnrestricted(turn);

  const contractId = turn.scope.contract.id;
  const body = { contractId, type: orderTypes.market, side: exitSide(expected), size: 2 * expected.size };
  const leaving = targets.map(({ id }) => id);
  const bare = {
    ...first,
    orders: [],
    accountOrders: first.accountOrders.filter(({ id }) => !leaving.includes(id)),
  };
  await preflight(turn, body, { reading: Promise.resolve(bare), leaving });
  await entryGate(turn, body, approval, bare);

  for (const target of targets) {
    const read = await readFor(turn);
    if (!holds(read)) throw new Error('La position a changé pendant l’annulation du TP.');
    const open = findOrder(read.orders, target);
    if (!open) continue;
    if (!sameOrderRevision(target, open)) throw new Error('Le TP a changé pendant l’inversion.');
    await cancelOrder(turn, target.id).catch(error => {
      // The trader believes that he is on the other side by now.
      if (error instanceof WriteFailure) noteKeptTarget(turn, expected, error);
      throw error;
    });
  }
  const read = await readSettled(turn);
  if (!holds(read) || read.orders.length)
    throw new Error('La position a changé ou des ordres sont encore ouverts. Inversion interrompue.');
  requireUnrestricted(turn);
  const { orderId } = await reverseOnce(turn, expected, () =>
    placeOrder(turn, body, { tag: newCustomTag(), read }),
  );
  const guard = turn.core.guards.get(contractId);
  const ended = guard?.plan ? ' TP/SL locaux désarmés : protège la nouvelle position.' : '';
  reversalSent(guard);
  return { text: `Inversion transmise${orderId ? ` · #${orderId}` : ''}.${ended}`, orderId };
}
