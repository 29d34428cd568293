/*
 * Decides which road an order from the chart or the ladder takes to its relay. It first needs a
 * context of the asked provider with a scope, and an entry without error, and reports a refusal
 * otherwise. The roads are then tried in a fixed order, the last being a plain send or the
 * broker's ticket.
 */
import { refused, unsent } from '../../../trading/action-result';
import type { ChartOrder } from '../../../trading/chart-orders/types';
import { reducingOrder } from '../../../trading/risk/orders/order-rules';
import { fromRelaySide } from '../../../trading/sides';
import { ibkrProtectedAddRoute, startIbkrProtectedAdd } from '../../ibkr/protection/protected-add';
import { submitProtectedEntry } from '../protection/protected-entry';
import { brokerEntryProtection, ibkrScopeMatches, type RelayDesk } from '../relay-desk';
import { relayEntry } from '../relay-entry';
import type { Active, RelayEntry, RelayScope } from '../types';

const noContract = {
  IBKR: 'Contrat de tête IBKR indisponible pour ce graphique.',
  Rithmic: 'Sélectionne une échéance CME NQ ou MNQ sur le graphique.',
};

/** Sends an entry at once under "Envoi direct", else hands it to the broker's ticket. */
export function sendOrOpenTicket(desk: RelayDesk, scope: RelayScope, entry: RelayEntry, still: Active): void {
  const broker = desk.broker(scope.provider);
  // Asked again when the order is about to go: turning direct sending off or changing the scope in
  // the meantime makes it false.
  const active = () => still() && ibkrScopeMatches(desk, scope) && desk.sendsDirectly();
  const held = desk.context()?.position?.quantity ?? 0;
  // Only a market order can count as a reduction: holding 2 long, a market sell of 1 runs as
  // "reduction", a limit sell of 1 as "entry".
  const isExit = entry.type === 'MKT' && reducingOrder(held, fromRelaySide(entry.side), entry.quantity);
  if (!desk.sendsDirectly()) broker.openTicket(scope.key, scope.contract.symbol, entry);
  else
    void desk.run(isExit ? 'reduction' : 'entry', async wanted =>
      ibkrScopeMatches(desk, scope)
        ? broker.place(scope, entry, () => wanted() && active())
        : unsent(`Attends la synchronisation du compte ${scope.provider}.`),
    );
}

/** The road of an order of the chart or the ladder: a protected add, an entry with its TP/SL, or a plain one. */
export function routeOrder(
  desk: RelayDesk,
  provider: RelayScope['provider'],
  order: ChartOrder,
  still: Active,
): void {
  const context = desk.context();
  // A context of the other provider gives no scope, so the order is refused instead of reaching
  // the wrong relay.
  const scope = context?.provider === provider ? context.scope : undefined;
  if (!context || !scope) {
    desk.report({ ...refused(noContract[provider]), technical: true });
    return;
  }
  const entry = relayEntry(order, scope.state, provider);
  if (entry.error !== undefined) {
    desk.report(refused(entry.error));
    return;
  }
  const add = ibkrProtectedAddRoute(context, entry);
  const prepared = brokerEntryProtection(desk, context);
  // The order of these tests matters. A stock goes to the ticket even if protection is prepared,
  // and a protected add comes before a prepared TP/SL. An add with an error is refused, not passed
  // on as a plain entry.
  if (context.equity) desk.broker(provider).openTicket(scope.key, scope.contract.symbol, entry);
  else if (add?.error) desk.report(refused(add.error));
  else if (add) void startIbkrProtectedAdd(desk, { entry, active: still, direct: true });
  else if (prepared) void submitProtectedEntry(desk, entry, prepared, still);
  else sendOrOpenTicket(desk, scope, entry, still);
}
