import { $ } from '../../shell/lookup';
import type { StoredSettings } from '../../shell/settings';
import { createChartOrders } from '../../trading/chart-orders/chart-orders';
import { createPositionRow } from '../../trading/chart-orders/position-row';
import type {
  ChartOrder,
  ChartVenue,
  LineDrag,
  OrderBoard,
  OrderPreview,
} from '../../trading/chart-orders/types';
import { createZirivezVenue } from '../../trading/chart-orders/zirivez/venue';
import type { TargetPlanStore } from '../../trading/targets/types';
import { toolOrder } from '../chart/wire-chart-pointer';
import { escapeOrder } from '../keys';
import { needed } from '../needed';
import type { Panel } from '../panel';
import type { Trading } from './trading';
import { wireTargets } from './wire-targets';

/** Orders on the chart, for whichever venue is active. */
export interface ChartOrders extends OrderBoard {
  /** A draft stands on the chart. */
  hasDraft(): boolean;
  /** The line in the trader's hand. */
  dragged(): LineDrag | undefined;
  /** The entry that is drafted, or pointed at in the menu or the ladder. */
  orderPreview(): OrderPreview | undefined;
  /** Adds a destination for the chart's orders. */
  addVenue(venue: ChartVenue): void;
  /** The venue of the chart's own account, also while a group stands before it. */
  accountVenue(): ChartVenue | undefined;
  /** Sends an order down the road of the active venue: with a live account a real one, despite the name. */
  prepareReplayChartOrder(order: ChartOrder, orderActive?: () => boolean): void;
  /** "Envoi direct" was ticked: a draft stays only when the trader has worked on its levels. */
  directSendingOn(): void;
  /** Names where the chart's reference trade is kept while a replay runs. */
  keepReplayTargetsIn(store: TargetPlanStore): void;
}

/** Connects the menu, the drafts, the lines and the drags of orders to the chart. */
export function wireChartOrders(panel: Panel, trading: () => Trading): ChartOrders {
  const { accounts, desk, groups, lossLimits, zirivez } = trading();
  const chart = needed(panel.chart, 'chart');
  const orders = createChartOrders({
    view: chart.view,
    replaying: () => panel.replayMarket !== undefined,
    requestChart: panel.scheduleChartRender,
    hideConfirmationBar: desk.clearZirivezConfirmation,
    closing: desk.closing,
    ladderPreview: () => trading().ladder.liveOrderPreview(),
  });
  const { state, venues } = orders;

  venues.add(groups.venue);
  venues.add(
    createZirivezVenue({
      board: state,
      embedded: panel.mode.embedded,
      market: () => panel.market,
      controller: zirivez.chart,
      sendsDirectly: desk.sendsDirectly,
      protectionSource: desk.protectionSource,
      bracket: () => ({ levels: desk.bracketLevels(), ticked: desk.bracketTicked() }),
      prepareZirivezOrder: desk.prepareZirivezOrder,
      submit: (draft, event) => desk.submitZirivez(draft, event, { confirmed: true }),
      cancelOrder: (order, event) => desk.manageZirivezChartOrder('cancel', order, undefined, event),
      closePosition: event => desk.manageZirivezChartOrder('close', undefined, undefined, event),
      showZirivezMessage: desk.showZirivezMessage,
      lossLevels: lossLimits.lossLevels,
    }),
  );

  chart.hook('trading', orders.render);
  chart.layer(orders.layer);
  // An account that went with its session keeps its row: it comes back.
  const hasAccount = () => panel.replayMarket !== undefined || accounts.remembered() !== undefined;
  // On the phone it stands among the order buttons.
  if (!panel.mode.android) chart.layer(createPositionRow(hasAccount));
  chart.tool(toolOrder.orders, orders.tool);
  panel.keys.escape(escapeOrder.draft, 'chart orders', () => {
    if (!orders.isAtWork() && !desk.hasStagedOrder()) return false;
    state.clearReplayChartOrder();
    return true;
  });
  wireLossLines(panel);

  return {
    ...state,
    hasDraft: () => state.draft() !== undefined,
    dragged: () => state.held()?.drag,
    orderPreview: orders.orderPreview,
    addVenue: venues.add,
    accountVenue: venues.account,
    prepareReplayChartOrder: orders.prepareReplayChartOrder,
    directSendingOn: orders.directSendingOn,
    keepReplayTargetsIn: wireTargets(panel, orders.averageEntry),
  };
}

function wireLossLines({ settings, scheduleChartRender }: Panel): void {
  const box = $<HTMLInputElement>('chart-risk-levels')!;
  box.addEventListener('change', () => {
    settings.save({ chartRiskLevels: box.checked });
    scheduleChartRender();
  });
  function adopt({ chartRiskLevels }: StoredSettings): void {
    box.checked = chartRiskLevels !== false;
    scheduleChartRender();
  }
  settings.add({ name: 'loss lines', keys: ['chartRiskLevels'], restore: adopt, follow: adopt });
}
