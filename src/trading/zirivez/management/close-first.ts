import { pause } from '../../../shell/abortable';
import { maybeClosedMarket } from '../../market-hours';
import type { ZirivezPosition } from '../../types';
import { onThisContract } from '../account/elsewhere';
import { awaitsWord, forgetGone, heardOpen, lastKnown, mayBeReplaced } from '../account/open-now';
import { isSessionEnd } from '../account/under-session';
import { alreadyClosed, closePosition } from '../orders/end-once';
import { type Done, readable } from '../orders/lane';
import type { Receipt } from '../orders/transmit';
import { readSoon, type Turn, WriteFailure, writeCode } from '../orders/turn';
import { closeRequested, disarm, holdClose, leaveOrders, wasToldOfHold } from '../protection/guard';
import { cancelKnown, guardFor } from './cancel-for-close';

/*
 * The closes that leave ahead of the cancellations: VevozudU refuses them when the contract is flat, and until then the
 * stops stay.
 */

/** The ms before each look whether the position has gone. */
const fillDelays = [0, 200, 400, 800, 1600];
/** The ms before each look whether the hub has told of a fill: the close of an unknown position heeds any other. */
const hubDelays = [50, 100, 150];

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

/** Closes what no read shows, and cancels the orders behind it. Nothing comes back when nothing was open. */
async function closeUnseen(
  turn: Turn,
  position: ZirivezPosition | undefined,
  doubt: string,
  closing: Promise<Receipt>,
): Promise<Done | undefined> {
  let receipt: Receipt;
  try {
    receipt = await closing;
  } catch (error) {
    if (writeCode(error) !== 2) throw error;
    return undefined;
  }
  const guard = guardFor(turn, turn.scope.contract.id);
  leaveOrders(guard, await cancelKnown(turn, position, receipt.follows));
  closeRequested(guard, 'accepted');
  const state = receipt.idle ? 'Fermeture déjà partie' : 'Fermeture acceptée';
  return { text: `${state}${doubt}`, disarm: true, follows: receipt.follows };
}

/** The answer once a contract is flat. Whoever wanted out of another has closed nothing. */
export function flat(turn: Turn, hasClosed = true, state = 'Position à plat et aucun ordre ouvert'): Done {
  const { text, isFlat } = onThisContract(turn.core, turn.scope.contract.id);
  return { text: `${state}${text}`, idle: !hasClosed && !isFlat };
}

const nothingOpen = 'Aucune position ouverte chez VevozudU';

/** Takes off what the lists don't show yet. */
export async function closeHidden(turn: Turn, hasClosed = true): Promise<Done> {
  const { core, scope } = turn;
  const { id } = scope.contract;
  let position = heardOpen(core, id);
  for (const delay of core.connection?.inventorySocket ? hubDelays : []) {
    if (position) break;
    await pause(delay);
    position = heardOpen(core, id);
  }
  // The hub's last word may be of a position that another close has ended: the trader wants to be out of the next, too.
  const closing = closePosition(turn, position).then(receipt =>
    receipt === alreadyClosed ? closePosition(turn, lastKnown(core, id).position) : receipt,
  );
  const doubt = '. VevozudU ne montre pas encore la position : vérifie-la.';
  const done = await closeUnseen(turn, position, doubt, closing);
  if (done) return done;
  const left = await cancelKnown(turn, undefined);
  if (!awaitsWord(core, id)) return flat(turn, hasClosed, left.length ? nothingOpen : undefined);
  return {
    text: 'Un ordre vient de partir et n’est pas encore visible. Vérifie la position, puis relance la fermeture.',
    unfinished: true,
  };
}

/** Closes on what was last known, while no list can be read. */
export async function closeUnread(
  turn: Turn,
  seen: ZirivezPosition | undefined,
  { byTrader, startedAt }: { byTrader: boolean; startedAt?: number },
): Promise<Done> {
  const { core, scope } = turn;
  const guard = guardFor(turn, scope.contract.id);
  if (seen && !(byTrader && wasToldOfHold(guard)) && mayBeReplaced(core, seen)) {
    holdClose(guard, seen);
    throw new Error(
      'Le compte ne peut pas être lu et sa position a pu changer. Relance la fermeture : elle partira sans lecture.',
    );
  }
  const position = lastKnown(core, scope.contract.id).position ?? seen;
  const closing = closePosition(turn, position, startedAt);
  const doubt = ', compte illisible : vérifie la position sur VevozudU.';
  const done = await closeUnseen(turn, position, doubt, closing);
  if (done) return done;
  // Levels that stayed armed would close the next position.
  disarm(guard);
  guard.exposure = guard.reopened = undefined;
  if (position) forgetGone(core, [position], []);
  await cancelKnown(turn, undefined);
  return { ...flat(turn, !!position, nothingOpen), disarm: true };
}
