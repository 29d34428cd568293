/*
 * Builds IBKR's trading from a core, a ticket and risk limits, and hands them to the venue, the
 * desk, the risk settings and the account switcher. The core redraws the ticket on changes and
 * reports results to the chart or the group. `follow` keeps the watched accounts, the limits and
 * the ticket in step on ticks, broker news and account changes. Trading, the relay and the venues
 * must be wired first, or `needed` throws. A replay hides the market, the chart's account and the
 * linked ones.
 */
import { renderIbkrAccount } from '../../brokers/ibkr/account/box';
import { createIbkrLimits } from '../../brokers/ibkr/account/limits';
import { ibkrBroker } from '../../brokers/ibkr/broker';
import { createIbkrCore } from '../../brokers/ibkr/core';
import { microObjection } from '../../brokers/ibkr/orders/micro';
import { setupIbkrTicket } from '../../brokers/ibkr/ticket/ticket';
import { type IbkrExecutions, readExecutions } from '../../brokers/ibkr/transport';
import type { IbkrCore } from '../../brokers/ibkr/types';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import { ibkrAccountId, ibkrKey, isIbkrRisk } from '../../trading/accounts/account-key';
import { createDepartures } from '../../trading/accounts/departures';
import { askQuestion } from '../../trading/desk/question';
import { needed } from '../needed';
import type { Panel } from '../panel';

/** What ideas, strategies and statistics ask of the IBKR accounts, which they name by their ids. */
export interface IbkrTrading {
  core: IbkrCore;
  executions(): Promise<Partial<IbkrExecutions>>;
}

declare module '../panel' {
  interface Panel {
    /** Absent where no relay can be reached. */
    ibkrTrading?: IbkrTrading;
  }
}

/** Connects the orders, the ticket, the account's cards and the risk limits of IBKR. */
export function wireIbkrTrading(panel: Panel): void {
  if (!panel.mode.showProviderLogins) return;
  const trading = needed(panel.trading, 'trading');
  const ibkr = needed(panel.ibkr, 'IBKR relay');
  const venues = needed(panel.relayVenues, 'relay venues');
  const { accounts, dialog } = ibkr;
  const { risk, groups, desk } = trading;
  const market = () => (panel.replayMarket ? undefined : panel.market);
  // Keys of other brokers are dropped before the rest become ids, so `[0]` below is undefined when
  // the chart trades elsewhere.
  const idsOf = (keys: readonly (string | undefined)[]) =>
    keys.filter(isIbkrRisk).map(key => ibkrAccountId(key!));
  const chartAccount = (): string | undefined =>
    panel.replayMarket ? undefined : idsOf([trading.accounts.chartAccount()])[0];
  const linked = () => (panel.replayMarket ? [] : idsOf(groups.keys()));

  const core = createIbkrCore(accounts, {
    market,
    chartAccount,
    profiles: risk.profiles,
    review: risk.review,
    dismissReview: risk.dismissReview,
    orderMarket: known => risk.orderMarket(known ? market() : undefined),
    microObjection: body => microObjection(venues.context(), body, venues.hasEntryProtection),
    storage: panel.local,
    alarm: text => trading.zirivez.alarm(text, 'IBKR'),
    // `ticket` is declared further down, so the core must not call this while it is being created:
    // reading the constant that early throws.
    changed: () => ticket.draw(),
    report(id, result) {
      if (id === chartAccount()) groups.reportIbkrAction(result);
      else groups.groupStatus({ ...result, text: `IBKR · ${id} · ${result.text}` });
    },
  });
  const ticket = setupIbkrTicket(core, dialog, {
    onSelection(id) {
      const chart = chartAccount();
      // With the chart on A and the ticket switched to B, `go` would move the chart to B, and the
      // last callback puts the ticket back on A. No selection, no chart account or the same
      // account leaves nothing to settle.
      if (!id || !chart || id === chart) return;
      const go = () => trading.accounts.select(ibkrKey(id));
      // An order from the ticket would be under no limit on an account that the chart doesn't trade.
      trading.accounts.depart('account', go, () => ticket.select(chart));
    },
    onCancel: ({ account, id }) => groups.cancelGroupedOrder(ibkrKey(account), id),
    groupInForce: groups.inForce,
    placeGroupedOrder: groups.placeGroupedOrder,
    onProtectedAdd: venues.routeIbkrTicketProtectedAdd,
    tellOnChart: groups.reportIbkrAction,
  });
  const limits = createIbkrLimits(core, {
    // A missing chart account becomes an empty array, which `flat` removes. The set drops repeats:
    // chart A with linked A and B gives A, B.
    watched: () => [...new Set([chartAccount() ?? [], linked()].flat())],
    watch: risk.watch,
    check: risk.checkLimits,
  });

  function follow(): void {
    // The chart's account leads `watched()`, but the filter removes Rithmic keys. With a Rithmic
    // chart, `first` is therefore a linked or ticked IBKR account, or undefined if there is none.
    const [first, ...others] = idsOf(venues!.watched());
    accounts.watchAccount(first, market()?.contract?.name, others);
    limits.sync();
    if (core.dangers.follow()) panel.scheduleChartRender();
    ticket.draw();
  }
  accounts.setTrader({ isWorking: () => core.lanes.busy(), ticket: ticket.subject });
  panel.ticks.add(1000, 4, 'IBKR accounts', follow);
  panel.followBrokers?.(() => {
    follow();
    if (chartAccount() || linked().length) risk.checkLimits();
  });
  trading.accounts.onChange(({ before }) => {
    // A closed ticket lets go of the account that the chart has just left; an open one keeps the
    // trader's selection.
    for (const id of idsOf([before])) if (!dialog.element.open) ticket.clearSelection(id);
    follow();
  });
  // The end of this relay concerns no other broker, and the end of another relay not this one.
  trading.accounts.addGuarded((departure, kept) =>
    departure === 'relay' ? [] : limits.unwatchedBy(departure, kept),
  );
  // Holds the guards for stopping this relay only: accounts whose limits would go unwatched and,
  // where restarts are wired, orders in other windows. The dialog's `stop` is handed to `depart`
  // and not run here directly.
  const stopping = createDepartures(askQuestion, () => []);
  stopping.addGuarded(limits.unwatchedBy);
  // The other windows lose the relay, too.
  stopping.addGuarded(() => panel.restart?.ordersElsewhere(isIbkrRisk) ?? []);
  dialog.guardStop(stop => stopping.depart('relay', stop));
  trading.accounts.addHoldings('ibkr', limits.holding);
  risk.addBroker(limits.riskBroker);
  desk.addWarnings(core.dangers.warnings);

  // Kept from the latest chart pass for `marginCallPrice` below, and undefined until the first
  // one.
  let marginCall: number | undefined;
  panel.chart?.hook('trading', () => {
    const id = chartAccount();
    const contract = market()?.contract;
    marginCall = renderIbkrAccount(accounts, id, contract, Date.now()).price;
    // The button shows only when the contract is an IBKR equity and the chart has no IBKR account.
    paintHidden($('open-ibkr-equity-ticket')!, !isIbkrEquity(contract) || id !== undefined);
  });
  for (const id of ['open-selected-ibkr-ticket', 'open-ibkr-equity-ticket'])
    $(id)!.addEventListener('click', () => ticket.open(chartAccount(), undefined, market()?.contract?.name));

  const views = {
    openTicket: ticket.open,
    openRelayUpdate(id: string) {
      ticket.open(id);
      dialog.showUpdate();
    },
    marginCallPrice: () => marginCall,
    say: dialog.say,
  };
  // Adding the broker runs the venue's change listeners before it returns, so the ticket, the
  // limits and the views must exist by now.
  venues.addIbkr(ibkrBroker(core, views, groups.inForce));
  panel.ibkrTrading = {
    core,
    executions: () => readExecutions(accounts.status().code),
  };
}
