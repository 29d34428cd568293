import { heardOpen, knownOrders, mayHaveOpened } from '../account/last-known';
import type { Core } from '../account/state';
import type { Done } from '../orders/lane';
import { cancelOrder, closePosition, type Receipt } from '../orders/transmit';
import { type Turn, writeCode } from '../orders/turn';
import type { ZirivezScope } from '../types';

/** The lists show no position, but an order that has just left or the hub speaks of one. */
export const mayBeHidden = (core: Core, { contract: { id } }: ZirivezScope): boolean =>
  heardOpen(core, id) !== undefined || mayHaveOpened(core, id);

/** Takes off what the lists don't show yet. VevozudU refuses the close when there is nothing. */
export async function closeHidden(turn: Turn): Promise<Done> {
  const { core, scope } = turn;
  const { id } = scope.contract;
  const cancelling = Promise.allSettled(knownOrders(core, id).map(order => cancelOrder(turn, order)));
  let receipt: Receipt;
  try {
    receipt = await closePosition(turn, heardOpen(core, id));
    await cancelling;
  } catch (error) {
    if (writeCode(error) !== 2) throw error;
    await cancelling;
    if (!mayHaveOpened(core, id)) return { text: 'Aucune position ouverte chez VevozudU sur ce contrat.' };
    return {
      text: 'Un ordre vient de partir et n’est pas encore visible. Vérifie la position, puis relance la fermeture.',
      unfinished: true,
    };
  }
  const state = receipt.idle ? 'Fermeture déjà partie' : 'Fermeture acceptée';
  return { text: `${state}. VevozudU ne montre pas encore la position : vérifie-la.`, disarm: true };
}
