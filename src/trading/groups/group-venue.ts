import { sideColor } from '../chart-orders/colors';
import type { ChartVenue, OrderLevel } from '../chart-orders/types';
import { groupLine } from '../chart-orders/zirivez/order-lines';
import type { OneClose } from '../desk/one-close';
import type { GroupRoutes } from './groups';
import { chartRow } from './linked-group';
import type { GroupChartRow, GroupContext } from './types';

/** What the group's venue works on. */
export interface GroupVenueServices {
  groups: GroupRoutes;
  /** The venue of the chart's own account. */
  accountVenue(): ChartVenue | undefined;
  closing: Pick<OneClose, 'run'>;
  /** The order belongs to a grouped entry in the shown contract. */
  isLinked(key: string, id: number | string): boolean;
  refuse(text: string): void;
}

/** What the chart knows of each account of the group. */
export function groupChartAccounts(context: GroupContext): GroupChartRow[] {
  const keys = context.state.current()?.keys ?? [];
  return context
    .accounts()
    .filter(({ key }) => keys.includes(key))
    .flatMap(account => chartRow(context, account) ?? []);
}

function positionLine({ position, label }: GroupChartRow): OrderLevel[] {
  if (!position) return [];
  return [
    {
      role: 'position',
      kind: 'position-entry',
      label: `Entrée moyenne · ${label}`,
      tag: `Pos. · ${label}`,
      price: position.average,
      color: sideColor(position.quantity > 0 ? 'buy' : 'sell'),
    },
  ];
}

/** The chart's orders while a group is in force: entries and the close go to all, and every account has its lines. */
export function createGroupVenue(context: GroupContext, services: GroupVenueServices): ChartVenue {
  const { groups } = services;
  const own = services.accountVenue;

  /** Only the chart's own orders can be moved; another account's are cancelled with their grouped entry. */
  function linkedLines({ key, label, orders }: GroupChartRow): OrderLevel[] {
    return orders.map(({ id, line }, place) => {
      // What was placed in TWS has no name, and may share its id with a linked order.
      const linked = line.id !== undefined && services.isLinked(key, id);
      const cancel = {
        text: `${label} · #${id}`,
        title: linked
          ? 'Annuler cet ordre sur tous les comptes liés'
          : 'Choisis ce compte pour gérer cet ordre',
        enabled: linked,
        run: () => void groups.cancelGroupedOrder(key, id),
      };
      return { ...groupLine(line, label), id: `${key} ${line.id ?? place}`, cancel };
    });
  }

  return {
    id: 'group',
    active: groups.inForce,
    scope: context.state.current,
    menu: price => own()?.menu(price),
    route(order, still) {
      const objection = context.brokers.map(broker => broker.chartObjection?.()).find(Boolean);
      // A Market order may take an account out, whatever was prepared for an entry.
      if (objection && order.type !== 'market') services.refuse(objection);
      else void groups.placeGroupedOrder({ ...order, objection }, still);
    },
    levels() {
      const rows = groupChartAccounts(context);
      const chartRow = rows.find(({ key }) => key === context.chartAccount());
      const ownLines = own()?.levels() ?? [];
      return [
        ...ownLines.map(line => (chartRow && line.role === 'order' ? groupLine(line, chartRow.label) : line)),
        ...rows.filter(row => row !== chartRow).flatMap(linkedLines),
        ...rows.flatMap(positionLine),
      ];
    },
    position(last) {
      const { keys = [], leader } = context.state.current() ?? {};
      return {
        ...(own()?.position(last) ?? { source: 'zirivez', quantity: 0, canClose: true }),
        group: {
          accounts: keys.length,
          shown: context.chartAccount() === leader ? 'compte leader' : 'compte du graphique',
        },
      };
    },
    close: () => void services.closing.run(() => groups.manageChartGroup('flatten')),
  };
}
