/*
 * Adapts one relay's broker to the interface through which account groups trade. Methods that
 * depend on the market read it anew through market() and derive the context or the entry from it,
 * so no price or contract is stored here. Objections are returned as text, and the orders
 * themselves are handed on to the relay's broker.
 */
import type { LiveMarketState } from '../../feeds/types';
import { refused, unsent } from '../../trading/action-result';
import type { GroupBroker } from '../../trading/groups/types';
import { foreignOrder } from '../ibkr/orders/cancel';
import { isPriced, orderLine } from './chart/order-lines';
import { isAttached } from './order-rules';
import { brokerEntryProtection, type RelayDesk } from './relay-desk';
import { relayEntry } from './relay-entry';
import type { RelayScope } from './types';

const missingContract = {
  IBKR: 'Recherche de l’échéance équivalente IBKR pour ce contrat.',
  Rithmic: 'Choisis une échéance CME NQ ou MNQ pour Rithmic.',
};

/** How the accounts of a relay take part in groups. */
export function relayGroupBroker(
  desk: RelayDesk,
  provider: RelayScope['provider'],
  market: () => LiveMarketState | undefined,
): GroupBroker {
  const broker = desk.broker(provider);
  const isIbkr = provider === 'IBKR';
  return {
    broker: isIbkr ? 'ibkr' : 'rithmic',
    // An account without a label takes no part in groups; for IBKR that is one not eligible in the
    // current mode.
    accounts: () =>
      broker.accounts().flatMap(({ key, label, available }) => (label ? { key, label, available } : [])),
    connection: () => (isIbkr ? desk.ibkr().snapshot()?.mode : undefined),
    endsWithConnection: isIbkr,
    readiness: ({ name }) => (broker.trades(name) ? undefined : missingContract[provider]),
    chartObjection: () =>
      brokerEntryProtection(desk, desk.context()) &&
      'Sélectionne un compte individuel pour utiliser le TP/SL préparé.',
    async exit({ key, quantity }, order) {
      const live = market();
      const scope = live && broker.context(key, live)?.scope;
      // The account's quantity replaces the order's own: an order for 3 with an account quantity
      // of 1 becomes an entry for 1.
      const entry = live && relayEntry({ ...order, quantity }, live, provider);
      // Without a market, a scope or a valid entry the broker isn't called and the result is
      // undefined.
      return scope && entry && entry.error === undefined ? broker.exit(scope, entry) : undefined;
    },
    async prepareGroup(lines, order, active, time) {
      const live = market();
      if (!live) return unsent('La sélection des comptes a changé.');
      const entry = relayEntry(order, live, provider);
      // Names the first line as the one concerned, so lines must not be empty.
      if (entry.error !== undefined) return refused(`${lines[0].label} · ${entry.error}`);
      return broker.prepareGroup(lines, entry, live, active, time);
    },
    async reversalObjection({ key }) {
      const live = market();
      // A missing market or context gives no position and no orders, hence no objection. Orders
      // that aren't owned matter only while a position is held.
      const { position, orders = [] } = (live && broker.context(key, live)) ?? {};
      return position && orders.some(({ owned }) => !owned) ? foreignOrder : undefined;
    },
    manage: broker.manageGroup,
    chartRow(account) {
      const live = market();
      const context = live && broker.context(account.key, live);
      if (!context?.scope || (isIbkr && !desk.ibkr().isConnected())) return undefined;
      const { position, orders, isUnread, snapshot } = context;
      // Positions that aren't ready mark the row as unread, so that an absent position isn't
      // mistaken for a flat account.
      return {
        ...account,
        isUnread: isUnread || snapshot?.positionsReady === false,
        position: position?.entryPrice
          ? { quantity: position.quantity, average: position.entryPrice }
          : undefined,
        orders: orders
          .filter(order => isPriced(order) && !isAttached(order, orders))
          .map(order => ({ id: order.id, line: { ...orderLine(context, order), tag: `#${order.id}` } })),
      };
    },
  };
}
