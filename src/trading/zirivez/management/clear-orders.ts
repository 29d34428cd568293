import { pause } from '../../../shell/abortable';
import { withoutEnded } from '../account/heard';
import { isSessionEnd } from '../account/under-session';
import { readSoon, requireScope, type Turn, WriteFailure } from '../orders/turn';
import { holdClose, isCovered, wasHeld, wasToldOfHold } from '../protection/guard';
import type { ZirivezInventory } from '../types';
import { cancelInBatches, cancelInTurn, cancelWhatever, guardFor, orderIdsOf } from './cancel-for-close';
import { closeManners } from './close-kinds';
import { type CloseRequest, isAsSeen } from './close-request';

const ordersLeft =
  'Des ordres sont encore ouverts sur ce contrat. Vérifie les annulations avant de relancer la fermeture.';
const notCancelled =
  'VevozudU n’a pas confirmé l’annulation des ordres : la position n’est pas fermée. Relance la fermeture.';

/**
 * Cancels the orders of a contract whose position is to be closed. Gives what is left of both, and fails while an order
 * that may still work holds up the close, or when another position has come.
 */
export async function clearOrders(
  turn: Turn,
  request: CloseRequest,
  first: ZirivezInventory,
): Promise<ZirivezInventory> {
  const { kind, seen } = request;
  const { batch, delays, mayGrow, byTrader } = closeManners[kind];
  const expected = seen ? seen.position : first.position;
  const selected = seen?.orderIds ?? orderIdsOf(first);
  const guard = guardFor(turn, turn.scope.contract.id);
  const insists = request.insists ?? wasHeld(guard, first.position);
  const isTold = wasToldOfHold(guard);
  try {
    if (insists) await cancelWhatever(turn, first.orders, first);
    else if (batch > 1) await cancelInBatches(turn, first, batch);
    else await cancelInTurn(turn, first);
  } catch (error) {
    if (!first.position || !(error instanceof WriteFailure) || isSessionEnd(error)) throw error;
    holdClose(guard, first.position);
    // The close itself hasn't left, so whoever asked for it may ask again.
    throw error.outcome === 'unknown' ? new Error(notCancelled, { cause: error }) : error;
  }
  if (!first.orders.length) return first;

  const readOn = async (before: ZirivezInventory) =>
    (await readSoon(turn)) ?? withoutEnded(turn.core, before);
  const isReplaced = ({ position }: ZirivezInventory) => !!position && !isAsSeen(expected, position, mayGrow);
  let read = await readOn(first);
  for (const delay of insists ? [] : delays) {
    if (!read.orders.length || read.orders.some(({ id }) => !selected.has(id)) || isReplaced(read)) break;
    await pause(delay);
    requireScope(turn, 'Le compte ou le contrat a changé pendant l’annulation.');
    read = await readOn(read);
  }
  const { position, orders } = read;
  // What closes by itself leaves a position to a stop that covers it. The trader has asked twice, and wants out.
  const waits = !position || !insists || (request.insists && isCovered(guard, position, orders));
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
