import type { StorageArea } from '../../shell/host';
import { type AccountKey, brokers as brokerOrder, isIbkrRisk } from '../accounts/account-key';
import type { ActionResult } from '../action-result';
import { createGroupStatus } from './group-status';
import { placeGroupedOrder } from './grouped-entry';
import { createGroupedLinks } from './grouped-links';
import { manageChartGroup } from './grouped-management';
import { createGroupState } from './linked-group';
import { createOperations } from './operations';
import type { GroupAction, GroupBroker, GroupContext, GroupedOrderLink, GroupOrder } from './types';

/** What grouped trading needs of the panel. */
export interface GroupServices
  extends Pick<GroupContext, 'chartAccount' | 'market' | 'contracts' | 'isReplay' | 'visualBracket'> {
  /** The embedded page has no groups. */
  embedded: boolean;
  sessionArea: StorageArea;
  changed(): void;
}

/** Grouped trading of one window: the group, its brokers, its operations and what they report. */
export function createGroups({ embedded, sessionArea, changed, ...market }: GroupServices) {
  const brokers: GroupBroker[] = [];
  const context: GroupContext = {
    ...market,
    brokers,
    state: createGroupState(),
    operations: createOperations(changed),
    links: createGroupedLinks(sessionArea),
    accounts: () => (embedded || market.isReplay() ? [] : brokers.flatMap(broker => broker.accounts())),
    progress: text => status.say({ text }),
  };
  const status = createGroupStatus(context, changed);
  const manage = (action: GroupAction, link?: GroupedOrderLink): Promise<ActionResult> =>
    manageChartGroup(context, action, link).then(status.show);
  if (!embedded) void context.links.restore();
  const linkOf = (key: AccountKey, id: number | string) =>
    embedded ? undefined : context.links.find(key, id);

  return {
    context,
    status,
    routes: {
      inForce: () => context.state.current() !== undefined && !market.isReplay(),
      placeGroupedOrder: (order: GroupOrder, active = () => true): Promise<ActionResult> =>
        placeGroupedOrder(context, order, active).then(status.show),
      manageChartGroup: (action: GroupAction) => manage(action),
      cancelGroupedOrder(key: AccountKey, id: number | string): boolean {
        const link = embedded ? undefined : context.links.cancel(key, id);
        if (link) void manage('cancel-all', link);
        return link !== undefined;
      },
    },
    isLinked(key: AccountKey, id: number | string): boolean {
      const link = linkOf(key, id);
      if (!link || link.contract !== market.market()?.contract?.id) return false;
      return !isIbkrRisk(key) || link.mode === brokers.find(({ broker }) => broker === 'ibkr')?.connection();
    },
    addBroker(broker: GroupBroker): void {
      brokers.push(broker);
      brokers.sort((a, b) => brokerOrder.indexOf(a.broker) - brokerOrder.indexOf(b.broker));
    },
  };
}

/** The group, as far as the orders of the chart's account turn to it. */
export type GroupRoutes = ReturnType<typeof createGroups>['routes'];
