/*
 * Cancels venue orders, from the order list or from a line of the chart. Both ways end in one
 * sending step that hands the broker a condition to test, so a context that changed in the
 * meantime can stop the cancel. The chart's way adds a question when an IBKR protection has
 * siblings, and then ties the cancel to exactly the siblings that were named.
 */
import { unsent } from '../../trading/action-result';
import { remainingOf } from '../../trading/dangers/contract-holding';
import { canCancelIbkrChartOrder, findUnchanged, parentIdOf } from './order-rules';
import { contextOf, type RelayDesk } from './relay-desk';
import type { BrokerChartContext, RelayScope, VenueOrder } from './types';

const stale = unsent('Le compte ou l’ordre a changé. L’annulation n’a pas été envoyée.');

/** The orders that TWS may take away with this one. */
function siblingsOf(context: BrokerChartContext, order: VenueOrder): string {
  // Both links must be non-empty before they are compared; otherwise two orders with no group and
  // no parent would count as siblings.
  const parent = parentIdOf(order);
  const isSibling = (other: VenueOrder) =>
    (order.ocaGroup && other.ocaGroup === order.ocaGroup) || (parent && parentIdOf(other) === parent);
  // Sorted, because the text is also compared later: the same siblings arriving in another order
  // must give the same string.
  return context.orders
    .filter(other => other.id !== order.id && isSibling(other))
    .map(({ id }) => `#${id}`)
    .sort()
    .join(', ');
}

async function send(desk: RelayDesk, scope: RelayScope, order: VenueOrder, active: () => boolean) {
  // An order that is not owned is never sent for cancelling, whatever the condition says.
  if (!order.owned || !active()) return desk.report(stale);
  await desk.run('cancel', () => desk.broker(scope.provider).cancel(scope, order, active));
}

/** Cancels a working order, with its grouped entry when it has one. */
export async function cancelIbkrDomOrder(desk: RelayDesk, context: BrokerChartContext, order: VenueOrder) {
  const { scope } = context;
  if (!scope) return desk.report(stale);
  // A true answer from cancelLinked ends the matter here, so no second cancel goes out for the
  // same order.
  if (order.owned && !context.equity && desk.cancelLinked(scope.key, order.id)) return;
  await send(desk, scope, order, () => contextOf(desk, scope, 'canCancel') !== undefined);
}

/** Cancels from a line of the chart. The trader is told first when an IBKR protection takes others along. */
export async function cancelIbkrChartOrder(desk: RelayDesk, context: BrokerChartContext, order: VenueOrder) {
  const { scope } = context;
  if (!order.protection || scope?.provider !== 'IBKR') return cancelIbkrDomOrder(desk, context, order);
  const siblings = siblingsOf(context, order);
  // An empty string means that nothing else goes with the order, and then no question is asked.
  if (siblings) {
    const effect = order.ocaGroup
      ? `IBKR annule aussi les ordres du même groupe OCA (${siblings}).`
      : `TWS peut aussi annuler les protections liées (${siblings}).`;
    const agrees = await desk.ask({
      title: `Annuler le ${order.type === 'LMT' ? 'TP' : 'SL'} #${order.id} · ${scope.id} · ${scope.contract.symbol} ?`,
      lines: [`${effect} Cette tranche peut rester sans protection.`],
      yes: 'Annuler l’ordre',
      no: 'Garder',
    });
    if (!agrees) return;
  }
  // Everything the trader agreed to must still hold. If he was told of #12 and #13 has joined the
  // group since, '#12' no longer equals '#12, #13' and the cancel is withheld; a partial fill,
  // which changes the remaining quantity, withholds it too.
  await send(desk, scope, order, () => {
    const now = contextOf(desk, scope, 'canCancel');
    const fresh = findUnchanged(now, order);
    return Boolean(
      now &&
        fresh &&
        canCancelIbkrChartOrder(now, fresh) &&
        remainingOf(fresh) === remainingOf(order) &&
        siblingsOf(now, fresh) === siblings,
    );
  });
}
