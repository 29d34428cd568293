import { pause } from '../../../shell/abortable';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { type ActionResult, refused, unsent } from '../../../trading/action-result';
import { freeContracts } from '../../../trading/dangers/contract-holding';
import { isUnreduced, tellHeldExit, tellRest, type WantedExit } from '../../../trading/dangers/held-exits';
import { reducingOrder } from '../../../trading/risk/orders/order-rules';
import { fromRelaySide } from '../../../trading/sides';
import { followExit } from '../../lane/followed-exit';
import { heldElsewhere } from '../../lane/held-elsewhere';
import type { Active } from '../../venue/types';
import { type RithmicOrderRequest, rithmicExpiry } from '../rows';
import { rithmicPromise } from '../times';
import { closingText } from './close-once';
import type { RithmicCore } from './core';
import { sendOrder } from './mutate';
import { hasLists, holding, inTime, onSameRelay, type RithmicSnapshot } from './state';

const noRelay = 'Le relais Rithmic n’est pas connecté avec accès aux ordres.';

/** The exit from a contract's position, as it is told while it can't leave. */
export function wantedExit(core: RithmicCore, key: AccountKey, symbol: string): WantedExit {
  const { state, hours } = core;
  const contract = rithmicExpiry(symbol)!;
  return {
    ...followExit(core, key, contract, () => holding(state.read(key), contract).position?.quantity ?? 0),
    account: key,
    contract,
    about: `${state.account(key)?.label ?? 'Rithmic'} · ${symbol}`,
    program: 'Rithmic Trader Pro',
    isMarketClosed: hours.isClosed,
    isReadSince: moment => state.since(key, moment).length > 0,
    read: () => void state.reread(key),
  };
}

/**
 * Cancels a contract's orders and closes its position. The relay trades against what it reads itself, so this leaves
 * whether or not the account can be read here.
 */
export async function closeRithmicPosition(
  core: RithmicCore,
  key: AccountKey,
  symbol: string,
  wanted: Active,
  marks?: Pick<RithmicOrderRequest, 'auto'>,
): Promise<ActionResult> {
  const { state, lanes, mutate, dangers } = core;
  const active = onSameRelay(state, key, wanted);
  const close = (left?: () => void) =>
    lanes.exit(key, active, async turn => {
      const { trading, isAway } = state.account(key) ?? {};
      // A relay that is still signing in doesn't say whether it takes orders: it is asked all the same.
      if (!trading && !isAway) return unsent(noRelay, { technical: true });
      return turn.active()
        ? mutate(key, 'flat', { symbol, ...marks }, left)
        : unsent('Le compte ou l’échéance Rithmic a changé.');
    });
  const contract = rithmicExpiry(symbol)!;
  // Also of an account that can't be read just now, the last good read tells where its position is.
  const known = state.since(key, Number.NEGATIVE_INFINITY).at(-1);
  const isFlatHere =
    known !== undefined &&
    !core.sentOrders.mayHaveEntered(key, contract, known.begun) &&
    !holding(known, contract).position;
  const result = await lanes.close(key, contract, () =>
    // The close that is under way tells of itself.
    lanes.exiting(key) ? close() : tellHeldExit(dangers, wantedExit(core, key, symbol), close),
  );
  if (result.outcome !== 'accepted' || !isFlatHere) return result;
  // The relay takes it all the same, which must not pass for the way out of another contract.
  const others = state.read(key)?.positions.filter(({ conId }) => conId !== contract) ?? [];
  const elsewhere = heldElsewhere(symbol, others);
  return elsewhere ? unsent(elsewhere) : result;
}

const unread =
  'Le compte Rithmic ne peut pas être lu : une sortie partielle attend sa lecture. « Flat » ferme toute la position.';
const changed = 'La position Rithmic a changé : l’ordre n’est pas parti, il aurait ouvert une position.';

function reduces(snapshot: RithmicSnapshot | undefined, { symbol, side, quantity }: RithmicOrderRequest) {
  const held = holding(snapshot, rithmicExpiry(symbol)).position?.quantity ?? 0;
  return reducingOrder(held, fromRelaySide(side), quantity);
}

/** Whether an order does nothing but take off the position that the trader sees, or a part of it. */
export const isMarketExit = ({ state }: RithmicCore, key: AccountKey, order: RithmicOrderRequest) =>
  order.type === 'MARKET' && reduces(state.read(key), order);

/** Whether an order is sent as an exit. The position may have come since the last read: then a new one tells. */
export async function provesExit(
  core: RithmicCore,
  key: AccountKey,
  order: RithmicOrderRequest,
): Promise<boolean> {
  if (isMarketExit(core, key, order)) return true;
  await Promise.race([core.state.reread(key), pause(rithmicPromise.exitRead)]);
  return isMarketExit(core, key, order);
}

/**
 * Sends a market order as the exit that it is: no pause and no rule holds it back, and it opens nothing when a stop has
 * just filled. The whole position leaves by a close, a part of it on a read that began after the click.
 */
export async function sendMarketExit(
  core: RithmicCore,
  key: AccountKey,
  order: RithmicOrderRequest,
  wanted: Active,
): Promise<ActionResult> {
  const { state, lanes, dangers, isClosing } = core;
  const started = performance.now();
  const { symbol, side, quantity, auto } = order;
  const held = () => holding(state.read(key), rithmicExpiry(symbol));
  // The screen may be a read behind, and a close would then take off more than was asked for.
  await Promise.race([state.reread(key), pause(rithmicPromise.exitRead)]);
  const seen = held();
  if (isMarketExit(core, key, order) && quantity === Math.abs(seen.position!.quantity)) {
    const result = await closeRithmicPosition(core, key, symbol, wanted, auto ? { auto } : undefined);
    return result.outcome === 'accepted' && seen.orders.length
      ? { ...result, text: `${result.text} · Ordres du contrat annulés` }
      : result;
  }
  const isOnSide = () => (held().position?.quantity ?? 0) * (side === 'SELL' ? 1 : -1) > 0;
  const active = onSameRelay(state, key, wanted);
  let before = seen.position?.quantity;
  const exit = {
    ...wantedExit(core, key, symbol),
    isOpen: () => isUnreduced(before, held().position?.quantity),
  };
  const run = (left: () => void) =>
    lanes.reduce(key, active, async turn => {
      const snapshot = await inTime(state.reread(key));
      if (!turn.active()) return unsent(changed);
      if (!hasLists(snapshot)) return unsent(unread, { technical: true });
      if (await isClosing(key, symbol)) return refused(closingText, { technical: true });
      const free = freeContracts(holding(snapshot, rithmicExpiry(symbol)));
      if (!reduces(snapshot, order) || quantity > free) {
        if (isOnSide() && free > 0) tellRest(dangers, exit, isOnSide);
        return unsent(changed);
      }
      before = held().position?.quantity;
      left();
      return sendOrder(core, key, { symbol, side, type: 'MARKET', quantity, auto }, started);
    });
  // The close that is under way tells of itself.
  return lanes.exiting(key) ? run(() => {}) : tellHeldExit(dangers, exit, run);
}
