/*
 * Builds Rithmic's trading around a core whose `state` holds the accounts' data and whose
 * `dangers` supply the desk's warnings. `follow` runs on ticks and account changes: it enrols
 * accounts with the limits, tells the state what to watch and draws. News from the core checks the
 * limits, tells the venue and draws as well. Guards are asked before a relay or an account is
 * left. Trading, the connection and the venues must be wired first. In a replay the chart's and
 * the linked accounts count as none.
 */
import { rithmicExpiry } from '../../brokers/rithmic/rows';
import { setupRithmicTicket } from '../../brokers/rithmic/ticket/ticket';
import { renderRithmicBalances } from '../../brokers/rithmic/trading/balances';
import { createRithmicBroker } from '../../brokers/rithmic/trading/broker';
import { createRithmicCore, type RithmicCore } from '../../brokers/rithmic/trading/core';
import { rithmicRequest } from '../../brokers/rithmic/trading/entries';
import {
  followLostLimits,
  mayLeaveRelay,
  rithmicHolding,
  unwatchedLimits,
  watchedRithmicAccount,
} from '../../brokers/rithmic/trading/guards';
import { rithmicRiskMetrics } from '../../brokers/rithmic/trading/metrics';
import { createOrderHistory } from '../../brokers/rithmic/trading/order-history';
import { $ } from '../../shell/lookup';
import { type AccountKey, isRithmic } from '../../trading/accounts/account-key';
import { leftAtRelay } from '../../trading/accounts/end-of-limits';
import { renderRiskStatus } from '../../trading/risk/status-line';
import { needed } from '../needed';
import type { Panel } from '../panel';

/** The Rithmic accounts as the other features of a window reach them. */
export interface RithmicTrading {
  core: RithmicCore;
  readRithmicOrders: ReturnType<typeof createOrderHistory>;
}

declare module '../panel' {
  interface Panel {
    /** Absent where no relay can be reached. */
    rithmicTrading?: RithmicTrading;
  }
}

/** Connects the Rithmic accounts to the chart, the groups, the limits and their ticket. */
export function wireRithmicTrading(panel: Panel): void {
  if (!panel.mode.showProviderLogins) return;
  const trading = needed(panel.trading, 'trading');
  const connection = needed(panel.rithmic, 'Rithmic relays');
  const relayVenues = needed(panel.relayVenues, 'relay venues');
  const { risk, accounts, groups, desk } = trading;
  const isReplay = () => panel.replayMarket !== undefined;
  const chartSymbol = () => panel.market?.contract?.name;
  const onChart = () => (isReplay() ? undefined : accounts.chartAccount('rithmic'));
  const linked = () => (isReplay() ? [] : groups.keys().filter(isRithmic));
  // The chart's account comes first and is named once, even when it is linked too; without one,
  // the empty array flattens away.
  const guarded = () => [...new Set([onChart() ?? [], linked()].flat())];

  const core = createRithmicCore({
    connection,
    guarded,
    profiles: risk.profiles,
    review: risk.review,
    dismissReview: risk.dismissReview,
    // The shown market is passed on only if its expiry is the order's own. For another expiry, or
    // in a replay, the risk check gets undefined and not the prices of the wrong contract.
    orderMarket: expiry =>
      risk.orderMarket(!isReplay() && rithmicExpiry(chartSymbol()) === expiry ? panel.market : undefined),
    market: () => (isReplay() ? undefined : panel.market),
    storage: panel.local,
    alarm: text => trading.zirivez.alarm(text, 'Rithmic'),
    report: groups.reportIbkrAction,
    // The limits come first, so that the status line is drawn after their check. `draw` reads
    // `state` and `ticket`, both declared below, so the core must not call this while it is being
    // created.
    changed() {
      risk.checkLimits();
      relayVenues.changed();
      draw();
    },
  });
  const { state, dangers } = core;
  const metrics = (key: AccountKey) => rithmicRiskMetrics(state, key);
  const ticket = setupRithmicTicket(core, connection, { isReplay, chartSymbol, groups });

  function draw(): void {
    const key = onChart();
    // Without a Rithmic account on the chart, both renderers still run, with undefined, and aren't
    // skipped.
    renderRithmicBalances(state.account(key), key ? state.recent(key) : undefined);
    renderRiskStatus($('rithmic-risk-status')!, key ? risk.profiles.live(key, metrics(key)) : undefined);
    ticket.draw();
    if (dangers.follow()) desk.scheduleZirivezOrderView();
  }

  const followLost = followLostLimits(core, dangers);
  // Remembers which accounts `risk.watch` has received. `follow` runs again and again, and without
  // this set it would register the same account each time. Keys are not removed when an account
  // leaves the chart or the group.
  const enrolled = new Set<AccountKey>();
  function follow(): void {
    for (const key of guarded().filter(key => !enrolled.has(key))) {
      enrolled.add(key);
      risk.watch(watchedRithmicAccount(core, key));
    }
    followLost(guarded());
    // The group's dialog tells of every account whether it can join.
    const offered = groups.ticked() ? connection!.accounts().filter(row => row.trading) : [];
    const left = (panel.restart?.followed() ?? []).filter(isRithmic);
    // Wider than the guarded accounts: it adds the tradable ones while the group's dialog is
    // ticking, those with dangers and those that the restart follows. An account may appear twice,
    // as nothing removes repeats here.
    state.watch([...guarded(), ...offered.map(({ key }) => key), ...dangers.accounts(), ...left]);
    draw();
  }
  panel.ticks.add(1000, 4, 'Rithmic accounts', follow);
  accounts.onChange(follow);

  relayVenues.addRithmic(
    createRithmicBroker(core, connection, (key, symbol, entry) =>
      ticket.open(key, symbol, entry && rithmicRequest(symbol, entry)),
    ),
  );
  const servedAt = (port: number) => connection!.accounts().filter(row => row.port === port);
  connection.addTrading({
    draw: ticket.draw,
    // Judges only the accounts behind this port. With A and B on one port and C on another,
    // leaving the first asks about A and B, and orders elsewhere are looked up for these two
    // alone.
    mayLeave(port) {
      const served = servedAt(port).map(({ key }) => key);
      const isLeft = (key: AccountKey) => served.includes(key);
      return mayLeaveRelay(core, served, panel.restart?.ordersElsewhere(isLeft) ?? []);
    },
  });
  desk.addWarnings(dangers.warnings);
  // The end of a relay is left to `mayLeave` above, which knows the port concerned.
  accounts.addGuarded((departure, kept) =>
    departure === 'relay' ? [] : unwatchedLimits(core, leftAtRelay(departure, guarded(), kept), departure),
  );
  accounts.addHoldings('rithmic', key => rithmicHolding(core, key));
  risk.addBroker({
    kind: 'rithmic',
    chartAccount: onChart,
    name: key => state.account(key)?.label,
    balance: key => metrics(key).accountBalance,
    // The metrics are read after the refresh has finished, so the balance comes from the renewed
    // state; a failed refresh rejects.
    loadBalance: key => state.refresh(key).then(() => metrics(key).accountBalance),
    verifyPause: async () => {},
    saved: risk.checkLimits,
  });
  $('open-rithmic-risk')!.addEventListener('click', () => risk.openRiskSettings());
  panel.rithmicTrading = { core, readRithmicOrders: createOrderHistory(connection, state) };
}
