import { pause } from '../../../shell/abortable';
import { onThisContract } from '../account/elsewhere';
import { heardOpen } from '../account/heard';
import { awaitsSight } from '../account/unseen';
import type { Done } from '../orders/lane';
import { closePosition, type Receipt } from '../orders/transmit';
import { type Turn, writeCode } from '../orders/turn';
import { closeRequested, leaveOrders } from '../protection/guard';
import { cancelKnown, guardFor } from './cancel-for-close';

/** The ms before each look whether the hub has told of a fill: the close of an unknown position heeds any other. */
const hubDelays = [50, 100, 150];

/** Takes off what the lists don't show yet. VevozudU refuses the close when there is nothing. */
export async function closeHidden(turn: Turn): Promise<Done> {
  const { core, scope } = turn;
  const { id } = scope.contract;
  let position = heardOpen(core, id);
  for (const delay of core.connection?.inventorySocket ? hubDelays : []) {
    if (position) break;
    await pause(delay);
    position = heardOpen(core, id);
  }
  let receipt: Receipt;
  try {
    receipt = await closePosition(turn, position);
  } catch (error) {
    if (writeCode(error) !== 2) throw error;
    await cancelKnown(turn, undefined);
    if (!awaitsSight(core, id))
      return { text: `Aucune position ouverte chez VevozudU${onThisContract(core, id).text}` };
    return {
      text: 'Un ordre vient de partir et n’est pas encore visible. Vérifie la position, puis relance la fermeture.',
      unfinished: true,
    };
  }
  const guard = guardFor(turn, id);
  leaveOrders(guard, await cancelKnown(turn, position, receipt.follows));
  closeRequested(guard, 'accepted');
  const state = receipt.idle ? 'Fermeture déjà partie' : 'Fermeture acceptée';
  return {
    text: `${state}. VevozudU ne montre pas encore la position : vérifie-la.`,
    disarm: true,
    follows: receipt.follows,
  };
}
