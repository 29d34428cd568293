/*
 * Carries out one-click actions on the whole replay position and returns the sentence to show. A
 * reversal first passes the entry checks and the bias check, which can hold it and resume it later
 * with a signature; the other actions go straight on. Waiting orders are cancelled before a market
 * order is placed, and that order then goes to the bracket code so that the protection follows the
 * new size.
 */
import { biasChanged } from '../../trading/risk/orders/order-block';
import { placeReplayOrder } from '../../trading/simulated/orders';
import { checkReplayBias } from './bias-review';
import { expiredTradeError, replayEntryError } from './entry-checks';
import { allLines } from './messages';
import { noReplay } from './order-entry';
import { syncReplayEntryAfterFill } from './protection/brackets';
import { closingSide } from './protection/plan';
import { pendingOrders, positionAt, replayOrderQuote } from './quote';
import type { AccountHost, TradedReplay } from './types';

const results = {
  close: 'Position clôturée.',
  reverse: 'Position inversée.',
  cancel: 'Ordres annulés.',
  flatten: 'Position clôturée et ordres annulés.',
};

/** What can be done to the whole position at one click. */
export type PositionAction = keyof typeof results;

function reversalError(host: AccountHost, state: TradedReplay, approved?: string): string | undefined {
  const position = positionAt(state);
  const held = position.quantity;
  if (!held) return 'Position à plat.';
  // Half of the order closes and the other half opens the same size on the opposite side: long 3
  // gives a sell of 6, which leaves short 3.
  const entry = { side: closingSide(held), quantity: 2 * Math.abs(held) };
  const refusal = replayEntryError(host, state, entry) ?? expiredTradeError(host, state, position);
  if (refusal) return host.refuse(refusal);
  return checkReplayBias(host, state, {
    ...entry,
    approved,
    detail: 'Inverser la position',
    resume(signature) {
      // The answer may come after the position has changed. The signature counts only for the size
      // that was asked about, and the resumed call goes through the checks again.
      const isSame = positionAt(state).quantity === held;
      host.say(isSame ? replayDomAction(host, 'reverse', signature) : biasChanged, ...allLines);
    },
  });
}

/** Closes, reverses, cancels or flattens. Only a reversal, which opens a position, can be refused. */
export function replayDomAction(host: AccountHost, action: PositionAction, approved?: string): string {
  const state = host.running();
  if (!state) return noReplay;
  const refusal = action === 'reverse' && reversalError(host, state, approved);
  if (refusal) return refusal;
  const quote = replayOrderQuote(state);
  if (action === 'cancel' || action === 'flatten')
    for (const order of pendingOrders(state)) order.cancelledAt = quote.time;
  // When flat, no order is placed, yet the usual message is still returned.
  const held = positionAt(state).quantity;
  if (action !== 'cancel' && held) {
    const quantity = Math.abs(held) * (action === 'reverse' ? 2 : 1);
    const order = placeReplayOrder(
      state.orders,
      { side: closingSide(held), type: 'market', quantity },
      quote,
    );
    // A close ends at zero and a reversal changes the sign, so in both cases the sync drops the
    // old protection instead of trimming it.
    syncReplayEntryAfterFill(host, state, order);
  }
  host.refresh();
  return results[action];
}

/** Why the replay can't change its instrument: each has an account of its own. */
export const switchRefusal = (state: TradedReplay | undefined): string | undefined =>
  state && (positionAt(state).quantity || pendingOrders(state).length)
    ? 'Mets la position simulée à plat et annule les ordres en attente avant de changer d’actif.'
    : undefined;
