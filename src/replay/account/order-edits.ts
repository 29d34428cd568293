/*
 * Lets the trader move or cancel a pending order of the running replay. A move passes the entry
 * checks and then the bias check, which can hold it and resume it later with an approval. Once
 * amended, the order may fill at the current quote, so the protection is synced and the risk
 * limits enforced before the display is refreshed.
 */
import { roundToTick } from '../../market-time/levels/price-grid';
import { number } from '../../shell/formats';
import { biasChanged } from '../../trading/risk/orders/order-block';
import {
  amendReplayOrder,
  replayOrderEditableField,
  replayOrderIsPending,
} from '../../trading/simulated/orders';
import type { ReplayOrder } from '../../trading/simulated/types';
import { checkReplayBias } from './bias-review';
import { replayEntryError } from './entry-checks';
import { allLines } from './messages';
import { syncReplayEntryAfterFill } from './protection/brackets';
import { replayOrderQuote } from './quote';
import { enforceAtQuote } from './risk-exits';
import type { AccountHost } from './types';

/** The price of a pending order that the trader can change. */
export function editablePrice(order: ReplayOrder): number | undefined {
  // Gives `undefined` both for a type with no editable field and for an order that no longer
  // waits, so callers use it to test whether an order can move.
  const field = replayOrderEditableField(order);
  return field && replayOrderIsPending(order) ? order[field] : undefined;
}

/** What that price is called. */
export const editableLabel = (order: ReplayOrder): string =>
  replayOrderEditableField(order) === 'stop' ? 'Stop Market' : 'Limit';

/** What the trader confirms before an order moves. */
export const moveSummary = ({ id }: ReplayOrder, price: number): string =>
  `Ordre #${id} · Nouveau prix ${number(price)}`;

/** Moves a pending order under the same checks as a new one, or says why not. */
export function changeReplayOrderPrice(
  host: AccountHost,
  order: ReplayOrder,
  value: number,
  approved?: string,
): void {
  const state = host.running();
  const from = editablePrice(order);
  // An order kept from an earlier replay isn't in this list and is ignored.
  if (!state?.orders.includes(order) || from === undefined) return;
  const { id, side, quantity } = order;
  const entry = { side, quantity, pending: order };
  const label = editableLabel(order);
  const price = roundToTick(value, state.contract.tickSize);

  // Gives the text to show, or `undefined` when there is nothing to say, as when the price is the
  // same after rounding.
  const move = (): string | undefined => {
    const refusal = replayEntryError(host, state, entry);
    if (refusal) return host.refuse(refusal);
    if (!Number.isFinite(price)) return `Indique un prix ${label} valide.`;
    if (price === from) return undefined;
    const held = checkReplayBias(host, state, {
      ...entry,
      approved,
      detail: `Modifier #${id} à ${number(price)}`,
      resume(signature) {
        // The answer may come late. The move resumes only if the order still stands at the price
        // it had when the question was asked.
        if (editablePrice(order) === from) changeReplayOrderPrice(host, order, price, signature);
        else host.say(biasChanged, ...allLines);
      },
    });
    if (held) {
      host.say(held, 'ladder');
      return held;
    }
    amendReplayOrder(state.orders, order, price, replayOrderQuote(state));
    // Must follow the amendment, which can fill the order, and come before the limits are enforced
    // on the new position.
    syncReplayEntryAfterFill(host, state, order);
    const liquidation = order.fill && enforceAtQuote(host, state);
    host.refresh();
    if (!order.fill) return `${label} #${id} déplacé à ${number(price)}.`;
    return liquidation ?? `${label} #${id} exécuté à ${number(order.fill.price)}.`;
  };

  const text = move();
  if (text) host.say(text, 'panel', 'chart');
}

/** Cancels one pending order of the running replay. */
export function cancelPendingReplayOrder(host: AccountHost, order: ReplayOrder): void {
  const state = host.running();
  if (!state?.orders.includes(order) || !replayOrderIsPending(order)) return;
  // The order stays in the list, stamped with the replay's time rather than the clock's.
  order.cancelledAt = replayOrderQuote(state).time;
  host.say(`Ordre #${order.id} annulé.`, 'panel');
  host.refresh();
}
