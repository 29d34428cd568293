import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import type { StoredSettings } from '../../shell/settings';
import { withFields } from '../../shell/values/changes';
import type { AccountKey } from '../../trading/accounts/account-key';
import { createBrokerBar } from '../../trading/accounts/broker-bar';
import type { BarAction, BarBroker } from '../../trading/accounts/types';
import { type ActionResult, refused } from '../../trading/action-result';
import type { ChartVenue } from '../../trading/chart-orders/types';
import type { Message } from '../../trading/desk/message-line';
import { createGroupDialog } from '../../trading/groups/group-dialog';
import { createGroupVenue } from '../../trading/groups/group-venue';
import { createGroups } from '../../trading/groups/groups';
import { memberNames } from '../../trading/groups/linked-group';
import type { Operation, OperationKind } from '../../trading/groups/operations';
import type { GroupAction, GroupBroker, GroupedAccount, GroupOrder } from '../../trading/groups/types';
import { zirivezGroupBroker } from '../../trading/groups/zirivez-group';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** Orders for all linked accounts at once. */
export interface Groups {
  /** Entries and exits of the chart go to the group: it is armed, or it ended by itself and the trader hasn't left it. */
  inForce(): boolean;
  /** The accounts of the group in force, which must be kept fresh and watched. */
  keys(): readonly AccountKey[];
  /** Their names. */
  names(): readonly string[];
  /** Every account that may join a group. */
  accounts(): readonly GroupedAccount[];
  /** The accounts that are ticked in the open dialog; absent while it is closed. */
  ticked(): readonly AccountKey[] | undefined;
  /** An operation of the group or of the broker bar is under way. */
  busy(): boolean;
  /** What the group's status line says. */
  message(): Message;
  /** The chart's orders while a group is in force. */
  readonly venue: ChartVenue;
  /** These three show their results themselves. */
  placeGroupedOrder(order: GroupOrder, active?: () => boolean): Promise<ActionResult>;
  manageChartGroup(action: GroupAction): Promise<ActionResult>;
  /** Cancels the whole grouped entry of this order; false when it belongs to none. */
  cancelGroupedOrder(key: AccountKey, id: number | string): boolean;
  /** The order belongs to a grouped entry in the shown contract. */
  isLinked(key: AccountKey, id: number | string): boolean;
  /** Sends no more entries to the armed group, if any, until the trader arms it again. */
  suspend(): void;
  /** Shows a result in the group's status line. */
  groupStatus(result: ActionResult): void;
  addBroker(broker: GroupBroker): void;
  /** Lets the chart's bar trade the accounts of a relay. */
  addBarBroker(broker: BarBroker): void;
  /** "Envoi direct" of the bar is on for the scope of the moment. */
  barSendsDirectly(): boolean;
  /** Runs an operation of a relay's account as the only one of the page, and reports it in the bar. */
  runBarAction(kind: OperationKind, work: Operation): Promise<ActionResult>;
  /** Does what a button of the bar does, with its question. */
  manageBarAccount(action: BarAction): Promise<void>;
  /** Shows a result in the bar and the ladder. */
  reportIbkrAction(result: ActionResult): void;
  /** Brings the bar, the group's button and its dialog in line: call it when a broker's state has changed. */
  syncIbkrChartTrading(): void;
}

/** Connects the grouped orders to the panel. */
export function wireGroups(panel: Panel, trading: () => Trading): Groups {
  const { accounts, risk, zirivez, desk } = trading();
  const { context, status, routes, isLinked, addBroker } = createGroups({
    embedded: panel.mode.embedded,
    sessionArea: panel.session,
    chartAccount: accounts.chartAccount,
    market: () => panel.market,
    contracts: () => panel.contracts,
    isReplay: () => panel.replayMarket !== undefined,
    visualBracket: () => trading().chartOrders.visualBracket(),
    changed: sync,
  });
  const { state, operations } = context;
  const keys = () => state.current()?.keys ?? [];

  /** What was drafted or left to confirm was meant for other accounts. */
  function groupChanged(): void {
    trading().chartOrders.clearReplayChartOrder();
    zirivez.sync();
  }

  const dialog = createGroupDialog(context, {
    arm(group) {
      const go = () => {
        state.arm(group);
        groupChanged();
        status.armed(group);
      };
      accounts.depart('group', go, () => {}, group.keys);
    },
    leave: () =>
      accounts.depart('group', () => {
        state.leave();
        groupChanged();
        status.say({ text: '' });
      }),
    changed: sync,
    saveRatios: ratios => panel.settings.save({ linkedTradingRatios: withFields(ratios) }),
    openRisk: (account, isCurrent) => risk.openRiskSettings({ account, isCurrent }),
  });
  const adoptRatios = (stored: StoredSettings) => dialog.adoptRatios(stored.linkedTradingRatios);
  panel.settings.add({
    name: 'linked ratios',
    keys: ['linkedTradingRatios'],
    restore: adoptRatios,
    follow: adoptRatios,
  });

  const bar = createBrokerBar({
    operations,
    chartAccount: accounts.chartAccount,
    isViewOnly() {
      const contract = panel.market?.contract;
      return context.isReplay() || Boolean(contract?.readOnly) || isIbkrEquity(contract);
    },
    groupInForce: routes.inForce,
    manageGroup: routes.manageChartGroup,
    suspendGroup: status.suspend,
    placeMarket: (side, quantity) =>
      trading().chartOrders.prepareReplayChartOrder({ type: 'market', side, quantity }),
    changed: sync,
  });
  // What a relay's account answered stays while it is only away.
  accounts.onChange(({ byTrader, key, before }) => (byTrader || (key && before)) && bar.clearStatus());

  function sync(): void {
    status.sync();
    dialog.draw();
    bar.sync();
    desk.scheduleZirivezOrderView();
  }
  // The contract of a market comes after its load, and no event tells the open dialog.
  panel.ticks.add(1000, 60, 'linked accounts', dialog.draw);

  addBroker(
    zirivezGroupBroker({
      token: () => panel.token,
      accounts: () => panel.zirivezAccounts,
      contractId: () => panel.market?.contract?.id,
      controller: zirivez.controller,
      profile: risk.profiles.profile,
      wantsBracket: id => desk.bracketTicked() && desk.protectionSource(id) !== 'platform',
      rejectSession: token => panel.zirivez?.rejectZirivezSession(token),
    }),
  );

  return {
    ...routes,
    keys,
    names: () => memberNames(context),
    accounts: context.accounts,
    ticked: dialog.ticked,
    busy: operations.busy,
    message: status.message,
    venue: createGroupVenue(context, {
      groups: routes,
      accountVenue: () => trading().chartOrders.accountVenue(),
      closing: desk.closing,
      isLinked,
      refuse: text => bar.report(refused(text)),
    }),
    isLinked,
    suspend: status.suspend,
    groupStatus: status.show,
    addBroker,
    addBarBroker: bar.addBroker,
    barSendsDirectly: bar.sendsDirectly,
    runBarAction: bar.run,
    manageBarAccount: bar.manage,
    reportIbkrAction: bar.report,
    syncIbkrChartTrading: sync,
  };
}
