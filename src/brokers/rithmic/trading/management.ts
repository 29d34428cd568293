/*
 * Turns clicks and chart drags on a Rithmic account into requests that leave through
 * `core.mutate`. Each one first takes its turn in the account's lanes, then tests again whether it
 * is still wanted, because the account or its orders may have changed during the wait. Reversals
 * and protections also compare a snapshot with the position they are meant for, while cancels,
 * moves and closes by drag leave without reading one. What can't leave comes back as an unsent or
 * refused result.
 */
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { BarAction } from '../../../trading/accounts/types';
import { type ActionResult, refused, unsent } from '../../../trading/action-result';
import { tellHeldReversal } from '../../../trading/dangers/held-exits';
import { onceBegun } from '../../lane/turn';
import type { Active, RelayOperations } from '../../venue/types';
import { type RithmicOrderRequest, rithmicExpiry } from '../rows';
import { checkRithmicOrder } from './check';
import { closingText } from './close-once';
import type { RithmicCore } from './core';
import { closeRithmicPosition, wantedExit } from './exits';
import { overdueText } from './overdue';
import { holding, inTime, onSameRelay } from './state';

const changed = 'Le compte, l’échéance ou les ordres Rithmic ont changé.';
const unread = 'Le compte Rithmic ne peut pas être lu. Rien n’a été envoyé.';
const cannotCancel = 'Le compte Rithmic n’est plus connecté pour l’annulation.';

/** Cancels one order. It needs no snapshot: a cancel must leave even while reads fail. */
export function cancelRithmicOrder(core: RithmicCore, key: AccountKey, orderId: string, active: Active) {
  // The connection is looked up inside the turn, so a cancel that waited behind another change
  // isn't sent on an account that stopped trading meanwhile.
  return core.lanes.change(key, active, async turn =>
    turn.active() && core.state.account(key)?.trading
      ? core.mutate(key, 'cancel', { orderId })
      : unsent(cannotCancel),
  );
}

/** Cancels the orders of a contract, and with them closes or reverses its position. */
export function manageRithmicAccount(
  core: RithmicCore,
  key: AccountKey,
  symbol: string,
  action: BarAction,
  wanted: Active,
  marks?: Pick<RithmicOrderRequest, 'auto'>,
): Promise<ActionResult> {
  const { state, lanes, mutate } = core;
  // Without marks the close goes through `onceBegun`; with them, `wanted` itself is handed on
  // unchanged.
  if (action === 'flat')
    return closeRithmicPosition(core, key, symbol, marks ? wanted : onceBegun(wanted), marks);
  const active = onSameRelay(state, key, wanted);
  if (action === 'cancel')
    // A close goes ahead of it.
    return lanes.reduce(key, active, async () =>
      active() && state.account(key)?.trading
        ? mutate(key, 'cancel-contract', { symbol })
        : unsent(cannotCancel),
    );

  const expiry = rithmicExpiry(symbol);
  const reverse = (left: () => void) =>
    lanes.entry(key, active, async turn => {
      // The position is read anew within the turn, since the last known one may predate whatever
      // held the lane before.
      const snapshot = await inTime(state.refresh(key));
      if (!turn.active()) return unsent(changed);
      if (!snapshot || !state.ready(key)) return unsent(unread, { technical: true });
      const held = holding(snapshot, expiry).position?.quantity;
      if (!held) return unsent('Aucune position à inverser.');
      // A long position of 3 gives SELL 6, which would leave 3 short. This request only serves the
      // check below: what leaves is `reverse` with the held quantity of 3.
      const side = held > 0 ? 'SELL' : 'BUY';
      const request: RithmicOrderRequest = { symbol, side, type: 'MARKET', quantity: 2 * Math.abs(held) };
      // The reversal takes the contract's own orders with it, so they must not count in the check.
      const orders = snapshot.orders.filter(({ conId }) => conId !== expiry);
      const { block, warning } = checkRithmicOrder(core, key, request, { ...snapshot, orders });
      // Nothing here can ask for a confirmation, so a mere warning stops the reversal too.
      if (warning || block?.biasReview)
        return refused('Le biais exige une confirmation pour l’inversion. Vérifie le Journal du marché.');
      return block
        ? refused(block.message)
        : mutate(key, 'reverse', { symbol, positionQuantity: held }, left);
    });
  // Reads the last known lists at each call, and counts as 0 when there are none.
  const heldNow = () => holding(state.read(key), expiry).position?.quantity ?? 0;
  // `reverse` hands `left` on to `mutate`, which calls it once the request is on its way and not
  // while it waits for the lane.
  return tellHeldReversal(core.dangers, wantedExit(core, key, symbol), heldNow, reverse);
}

/** What the chart does with the lines of a Rithmic account. */
export function rithmicLineOperations({
  state,
  lanes,
  mutate,
  overdue,
  isClosing,
}: RithmicCore): Pick<RelayOperations, 'move' | 'protect' | 'closeFromDrag'> {
  return {
    // The price shown before the drag travels with the new one.
    move: ({ key }, { id, displayPrice: previous }, price, active) =>
      lanes.change(key, active, async turn =>
        turn.active() ? mutate(key, 'modify', { orderId: String(id), previous, price }) : unsent(changed),
      ),

    protect: ({ scope: { key, contract }, quantity }, { stop, target }, active) =>
      lanes.change(key, active, async turn => {
        // A late request may still change the position that this protection is sized for.
        if (overdue.has(key)) return unsent(overdueText);
        // Filled ahead of the close, it would leave that one to open the other side.
        if (await isClosing(key, contract.symbol)) return refused(closingText, { technical: true });
        // The read after a first protection may still be on its way.
        const snapshot = state.fresh(key) ?? (await inTime(state.refresh(key)));
        const { position, orders } = holding(snapshot, String(contract.conId));
        // The quantity is signed: a position that was closed, resized or turned since the drag no
        // longer matches.
        if (!turn.active() || position?.quantity !== quantity) return unsent(changed);
        if (orders.length)
          return refused('Vérifie les ordres du contrat avant de placer la protection Rithmic.');
        // For a long position of 2, a finite stop gives a SELL STOP of 2 triggered there;
        // otherwise it becomes a SELL LIMIT at the target. One call places one order, and the stop
        // wins if both are given.
        const request: RithmicOrderRequest = {
          symbol: contract.symbol,
          side: quantity > 0 ? 'SELL' : 'BUY',
          quantity: Math.abs(quantity),
          ...(Number.isFinite(stop) ? { type: 'STOP', trigger: stop } : { type: 'LIMIT', price: target }),
          protect: true,
          positionQuantity: quantity,
        };
        return mutate(key, 'order', request);
      }),

    closeFromDrag({ key, contract: { symbol } }, { quantity }, order, active, crossed) {
      // Runs only when its turn comes, so whether the price has crossed is judged then and not at
      // the moment of the drag.
      const close = async () => {
        // The relay itself refuses when the position or its protection is no longer this one.
        if (!active() || !crossed())
          return unsent('Le TP/SL ou la position Rithmic a changé avant la fermeture.');
        return mutate(key, 'flat-protected', {
          symbol,
          positionQuantity: quantity,
          protectionOrderId: order.id,
        });
      };
      // Closes are keyed by expiry as well as account, and the exit lane is entered inside that.
      // The assertion relies on the symbol yielding an expiry.
      return lanes.close(key, rithmicExpiry(symbol)!, () => lanes.exit(key, active, close));
    },
  };
}
