import { type AccountAdvance, beginAccountAdvance } from '../../replay/account/advance';
import { createReplayVenue } from '../../replay/account/chart/replay-venue';
import { createReplayChartPlan } from '../../replay/account/chart-plan';
import { switchRefusal } from '../../replay/account/position-actions';
import { positionAt } from '../../replay/account/quote';
import { adoptRiskSettings } from '../../replay/account/risk-exits';
import { createReplayDesk, createReplayLadder, type TicketHost } from '../../replay/account/tickets';
import type { TradedReplay } from '../../replay/account/types';
import { createAccountBlock } from '../../replay/account/views/account-block';
import { createBracketDialog } from '../../replay/account/views/bracket-dialog';
import { createOrderList } from '../../replay/account/views/order-list';
import { createOrderPanel } from '../../replay/account/views/order-panel';
import { number } from '../../shell/formats';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { OpenTrade } from '../../tables-alerts/timers/countdowns';
import { replayProfile } from '../../trading/risk/limits/profiles';
import { toolOrder } from '../chart/wire-chart-pointer';
import type { Panel } from '../panel';
import type { Trading } from '../trading/trading';
import type { Replay } from './replay';

declare module '../panel' {
  interface Panel {
    replayOrders?: ReplayOrders;
  }
}

/** The simulated account of a replay. */
export interface ReplayOrders {
  /** What the account's operations take first, for who trades it from elsewhere. */
  readonly host: TicketHost;
  beginAdvance(state: TradedReplay): AccountAdvance;
  /** A new state is on screen; `restored` when it goes on with an earlier account. */
  started(state: TradedReplay, change: { restored: boolean }): void;
  stopped(): void;
  refreshReplayTrading(): void;
  /** Why the instrument can't be changed now. */
  canSwitchInstrument(): string | undefined;
  /** Hears of every change of the orders, the protection or the costs. */
  onChange(listener: () => void): void;
  /** The open position, for the chart's timer. */
  openTrade(): OpenTrade | undefined;
}

function createHost(panel: Panel, trading: Trading, replay: Replay, refresh: () => void): TicketHost {
  const { chartOrders, desk, risk } = trading;
  const direct = $<HTMLInputElement>('dom-replay-direct-orders')!;
  const lines = {
    panel: $('replay-order-message')!,
    ladder: $('dom-replay-message')!,
    chart: $('replay-chart-order-status')!,
  };
  return {
    refresh,
    running: replay.state,
    pause: replay.pause,
    profile: () => risk.profiles.profile(replayProfile),
    market: (quote, at) => risk.orderMarket(replay.state(), { quote, at }),
    review: request => risk.review(request, { account: replayProfile }),
    refuse: desk.showRiskOrderBlock,
    confirm: desk.showZirivezConfirmation,
    board: chartOrders,
    dropDrafts: chartOrders.clearReplayChartOrder,
    disarm: () => chartOrders.placement()?.for === 'replay' && chartOrders.arm(),
    sendsDirectly: () => direct.checked,
    say(text, ...names) {
      // The phone's bar shows the ladder's line. The chart's own lies over the page there: it doesn't say the same again.
      const isShown = panel.mode.android && names.includes('ladder');
      for (const name of names) paintText(lines[name], isShown && name === 'chart' ? '' : text);
      panel.scheduleChartRender();
    },
    alert: (name, price, time, type) =>
      void guard('replay alert', () =>
        panel.alerts.record(replay.state()!, 'TP/SL', name, number(price), time, type),
      ),
  };
}

function wireRiskAccount(panel: Panel, { risk }: Trading, host: TicketHost): void {
  // Read now, so that the first order doesn't find the settings missing.
  host.profile();
  risk.addBroker({
    kind: 'replay',
    chartAccount: () => host.running() && replayProfile,
    name: () => undefined,
    balance: () => host.running()?.startingBalance,
    // A pause is checked at every fill: no waiting order can open a position during it.
    verifyPause: () => Promise.resolve(),
    saved(_id, before, after) {
      const state = host.running();
      if (state) adoptRiskSettings(host, state, before, after);
    },
  });
  const livePosition = panel.journalReaders.position;
  panel.journalReaders.position = () => {
    const state = host.running();
    if (!state) return livePosition?.();
    const { quantity, average } = positionAt(state);
    return quantity
      ? { side: quantity > 0 ? 1 : -1, entry: average!, quantity: Math.abs(quantity) }
      : undefined;
  };
}

/** Connects the simulated account to the chart, the ladder, the order desk and the risk settings. */
export function wireReplayOrders(panel: Panel): void {
  const { chart, trading, replay } = panel;
  if (!chart || !trading || !replay) return;
  const { chartOrders, desk, ladder, risk } = trading;
  const listeners: (() => void)[] = [];
  const host = createHost(panel, trading, replay, refreshReplayTrading);
  const renderReplayPnl = createAccountBlock(host);
  const renderReplayOrders = createOrderList(host);
  const form = createOrderPanel(host, panel.scheduleChartRender);
  const bracket = createBracketDialog(host);

  function refreshReplayTrading(): void {
    for (const draw of [renderReplayPnl, renderReplayOrders, form.render, ladder.drawLadder, ...listeners])
      guard('replay account', draw);
    panel.scheduleChartRender();
    panel.scheduleRender();
  }

  function changeAccount(): void {
    risk.dismissReview(replayProfile);
    host.say('', 'panel', 'ladder');
    refreshReplayTrading();
  }

  chartOrders.addVenue(createReplayVenue(host, form.typedLimit));
  chartOrders.keepReplayTargetsIn(createReplayChartPlan(host.running, form.typedQuantity));
  chart.tool(toolOrder.orders + 1, {
    click(event) {
      const isPicked = form.pickReplayLimit(chart.view.chartPriceAt(event));
      if (isPicked) ladder.openDockedLadder();
      return isPicked;
    },
  });
  ladder.addReplay(createReplayLadder(host, bracket.openReplayTargets, replay.syncAnimationWindow));
  desk.setReplay(createReplayDesk(host, () => $('dom-replay-message')!.textContent ?? ''));
  wireRiskAccount(panel, trading, host);
  // A pause of trading runs on the computer's clock, also while the replay stands still.
  panel.ticks.add(1000, 35, 'replay account', renderReplayPnl);

  panel.replayOrders = {
    host,
    refreshReplayTrading,
    onChange: listener => void listeners.push(listener),
    canSwitchInstrument: () => switchRefusal(host.running()),
    beginAdvance: state => beginAccountAdvance(host, state, () => guard('replay account', renderReplayPnl)),
    started(_state, { restored }) {
      if (!restored) form.reset();
      changeAccount();
    },
    stopped() {
      bracket.close();
      changeAccount();
    },
    openTrade() {
      const state = host.running();
      const openedAt = state && positionAt(state).openedAt;
      return openedAt === undefined ? undefined : { openedAt, duration: host.profile().config.duration };
    },
  };
}
