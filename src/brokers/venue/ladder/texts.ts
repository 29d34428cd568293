/*
 * Words the ticket's account line and its order rows from a context and an order, without touching
 * the page or keeping state. Parts that don't apply come out as false, undefined or empty and are
 * handed to `sentence` along with the rest. The last price and group size come from the caller, as
 * the context alone doesn't give them.
 */
import { number } from '../../../shell/formats';
import { remainingOf } from '../../../trading/dangers/contract-holding';
import { signedMoney } from '../../../trading/desk/money';
import { positionText } from '../../../trading/dom/tickets/ticket-parts';
import { ibkrChartPosition } from '../chart/position';
import { ibkrProtectionNotice, ibkrProtectionType, isAttached, parentIdOf, sideWord } from '../order-rules';
import { sentence } from '../sentence';
import type { BrokerChartContext, VenueOrder } from '../types';

const entryKinds: Record<string, string> = { LMT: 'Limite', STP: 'Stop Market' };

function holdingText(context: BrokerChartContext, last: number | undefined): string | false {
  const position = ibkrChartPosition(context, last);
  // No position yields a text only if the scope is known and access has nothing to report; an
  // unread account must not look empty.
  if (!position) return context.scope !== undefined && !context.access && 'Aucune position active';
  const { source, quantity, average, mark, openNet, isOld } = position;
  const isIbkr = source === 'ibkr';
  // The label follows the source of the position, and a missing result is explained only for IBKR
  // without a mark.
  const result =
    openNet === undefined
      ? isIbkr && mark === undefined && 'Cours IBKR en attente'
      : `${isIbkr ? 'PnL latent estimé' : 'Open PnL estimé'} ${signedMoney(openNet)}`;
  return sentence(positionText(quantity, average), isOld && 'non actualisée', result);
}

/** The ticket's line on the account and its position. */
export function accountLine(
  context: BrokerChartContext,
  shown: { name?: string; last?: number; groupSize: number },
): string {
  const { label, scope, equity, access, orderUnavailable } = context;
  return sentence(
    // The line is short: what keeps orders back must not be cut off.
    orderUnavailable ?? access,
    label,
    scope?.contract.symbol ?? shown.name,
    holdingText(context, shown.last),
    shown.groupSize > 0 && scope && `Multi-comptes · ${shown.groupSize}`,
    equity && 'Aperçu et confirmation dans le ticket IBKR.',
  );
}

function typeText(order: VenueOrder, attached: boolean): string {
  // Attachment is tested first because the parent's id says more than the protection type alone.
  if (attached) return `${ibkrProtectionType(order)} attaché à #${parentIdOf(order)}`;
  if (order.protection) return ibkrProtectionType(order);
  return order.protectedLimit || order.entryBracket
    ? `${entryKinds[order.type] ?? 'Market'} protégé`
    : order.type;
}

/** An order in the ticket's list. */
export function orderText({ orders, provider }: BrokerChartContext, order: VenueOrder): string {
  // Attachment depends on the other orders, so the whole list is needed to word one row. An
  // attached order also skips the IBKR protection notice.
  const attached = isAttached(order, orders);
  const price = Number.isFinite(order.displayPrice) ? ` @ ${number(order.displayPrice)}` : '';
  return sentence(
    `#${order.id}`,
    `${sideWord(order)} ${remainingOf(order)}`,
    typeText(order, attached) + price,
    order.amendError || order.status,
    provider === 'IBKR' && !attached && ibkrProtectionNotice(order),
    order.orderError,
    order.orderWarning,
    order.whyHeld,
  );
}
