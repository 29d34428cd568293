import { pause } from '../../../shell/abortable';
import { maybeClosedMarket } from '../../market-hours';
import type { ZirivezPosition } from '../../types';
import { isSessionEnd } from '../account/under-session';
import { type Done, readable } from '../orders/lane';
import { closePosition, type Receipt } from '../orders/transmit';
import { readSoon, type Turn, WriteFailure } from '../orders/turn';
import { leaveOrders } from '../protection/guard';
import { cancelKnown, guardFor } from './cancel-for-close';

/** The ms before each look whether the position has gone. */
const fillDelays = [0, 200, 400, 800, 1600];

/** What a refusal means: VevozudU no longer knows the position, or the market is closed. */
function afterRefusal(error: unknown): Receipt {
  if (!(error instanceof WriteFailure) || error.outcome !== 'refused' || isSessionEnd(error)) throw error;
  if (error.errorCode !== 2) throw new Error(maybeClosedMarket, { cause: error });
  return { text: readable(error), idle: true };
}

/**
 * Closes a position while the market may be closed. Its orders are cancelled only once it has gone: a stop couldn't come
 * back until the market opens.
 */
export async function closeFirst(turn: Turn, position: ZirivezPosition, startedAt?: number): Promise<Done> {
  const receipt = await closePosition(turn, position, startedAt).catch(afterRefusal);
  for (const delay of fillDelays) {
    await pause(delay);
    const read = await readSoon(turn);
    if (!read || read.position) continue;
    leaveOrders(guardFor(turn, position.contractId), await cancelKnown(turn, undefined));
    return receipt;
  }
  const text = `${receipt.text} · Les ordres du contrat restent jusqu’à son exécution : vérifie la position.`;
  return { ...receipt, text, unfinished: true, disarm: true };
}
