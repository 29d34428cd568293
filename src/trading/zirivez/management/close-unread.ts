import type { ZirivezPosition } from '../../types';
import { onThisContract } from '../account/elsewhere';
import { forgetGone, lastKnown, mayBeReplaced } from '../account/last-known';
import type { Done } from '../orders/lane';
import { closePosition, type Receipt } from '../orders/transmit';
import { maybeReplaced, type Turn, writeCode } from '../orders/turn';
import { closeRequested, disarm, holdClose, leaveOrders, wasToldOfHold } from '../protection/guard';
import { cancelKnown, guardFor } from './cancel-for-close';
import { type CloseKind, closeManners } from './close-kinds';

/**
 * Closes while no list can be read, on what was last known. The close leaves first: VevozudU refuses it when the
 * contract is flat, and until then the stops stay. The orders are cancelled behind it.
 */
export async function closeUnread(
  turn: Turn,
  kind: CloseKind,
  seen: ZirivezPosition | undefined,
  startedAt?: number,
): Promise<Done> {
  const { core, scope } = turn;
  const { id } = scope.contract;
  const guard = guardFor(turn, id);
  const insists = closeManners[kind].byTrader && wasToldOfHold(guard);
  if (seen && !insists && mayBeReplaced(core, seen)) {
    holdClose(guard, seen);
    throw new Error(maybeReplaced);
  }
  const known = lastKnown(core, id);
  const position = known.position ?? seen;
  let receipt: Receipt;
  try {
    receipt = await closePosition(turn, position, startedAt);
  } catch (error) {
    if (writeCode(error) !== 2) throw error;
    // Levels that stayed armed would close the next position.
    disarm(guard);
    guard.exposure = guard.reopened = undefined;
    if (position) forgetGone(core, [position], []);
    await cancelKnown(turn, undefined);
    return { text: `Aucune position ouverte chez VevozudU${onThisContract(core, id).text}`, disarm: true };
  }
  leaveOrders(guard, await cancelKnown(turn, position, receipt.follows));
  closeRequested(guard, 'accepted');
  const state = receipt.idle ? 'Fermeture déjà partie' : 'Fermeture acceptée';
  return {
    text: `${state}, compte illisible : vérifie la position sur VevozudU.`,
    disarm: true,
    follows: receipt.follows,
  };
}
