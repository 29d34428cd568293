/*
 * Joins the brokers of IBKR and Rithmic into one venue for the chart, its bar, the ladder, the
 * groups and the journal. Their parts are built on `desk`, whose context is worked out at each
 * call from the chart's account, the market and the brokers added so far. Brokers arrive later
 * through `addIbkr` and `addRithmic`, so whatever is built earlier must look them up at use. Their
 * news goes through `changed`, which refreshes the account choices or the chart's trading and then
 * calls the listeners. A replay leaves no context and no watched account.
 */
import type { IbkrBroker } from '../../brokers/ibkr/broker';
import { routeTicketAdd } from '../../brokers/ibkr/protection/protected-add';
import type { OrderBody } from '../../brokers/ibkr/types';
import { relayBarBroker } from '../../brokers/venue/bar-broker';
import { setupChartControls } from '../../brokers/venue/chart/controls';
import { createProtectionPick } from '../../brokers/venue/chart/pick';
import { createRelayVenue } from '../../brokers/venue/chart/venue';
import { relayGroupBroker } from '../../brokers/venue/group-broker';
import { createRelayRoute } from '../../brokers/venue/ladder/route';
import { setupProtectionButtons } from '../../brokers/venue/protection/buttons';
import { createProtectionDialog } from '../../brokers/venue/protection/dialog';
import type { RelayDesk } from '../../brokers/venue/relay-desk';
import { scopeKey } from '../../brokers/venue/scope';
import type { BrokerChartContext, RelayBroker, RelayScope } from '../../brokers/venue/types';
import type { ChartNavigation } from '../../chart/history/navigation';
import { externalFeedContracts } from '../../feeds/contracts/relay-contracts';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { OpenTrade } from '../../tables-alerts/timers/countdowns';
import { type AccountKey, brokerOf, isExternalRisk } from '../../trading/accounts/account-key';
import { askQuestion } from '../../trading/desk/question';
import { needed } from '../needed';
import type { Panel } from '../panel';
import type { Trading } from '../trading/trading';

/** The chart, the ladder and the groups as the relays' brokers join them. */
export interface RelayVenues {
  addIbkr(broker: IbkrBroker): void;
  addRithmic(broker: RelayBroker): void;
  /** What the chart's account holds in the shown instrument. */
  context(): BrokerChartContext | undefined;
  /** That position, since it was first seen. */
  openTrade(): OpenTrade | undefined;
  /** A broker's accounts or holdings have changed. */
  changed(): void;
  /**
   * There is no way to unsubscribe: a listener stays for the life of the panel.
   */
  onChange(listener: () => void): void;
  /** The accounts to keep fresh: the chart's first, then the group's. */
  watched(): AccountKey[];
  /** The expiries of the index futures in which these accounts hold a position. */
  openContracts(): string[];
  hasEntryProtection(scope: RelayScope): boolean;
  /** True when the order adds to a protected position: the ticket must not send it. */
  routeIbkrTicketProtectedAdd(entry: OrderBody): boolean;
}

declare module '../panel' {
  interface Panel {
    /** Absent where no relay can be reached. */
    relayVenues?: RelayVenues;
  }
}

/**
 * A provider is absent until its broker has been added, so readers must cope with undefined.
 */
type Brokers = Partial<Record<RelayScope['provider'], RelayBroker>>;

/**
 * Picks the broker that answers for the chart. A contract that only IBKR trades, or a chart
 * without a Rithmic account, goes to IBKR; anything else goes to Rithmic, unless the contract is
 * for viewing only. A replay, a missing market or a broker not yet added gives undefined.
 */
function ibkrDomContext(
  panel: Panel,
  { accounts }: Trading,
  brokers: Brokers,
): BrokerChartContext | undefined {
  const { market } = panel;
  if (!market || panel.replayMarket) return undefined;
  const isIbkrOnly = Boolean(market.contract?.microRoot) || isIbkrEquity(market.contract);
  const rithmic = accounts.chartAccount('rithmic');
  if (isIbkrOnly || !rithmic) return brokers.IBKR?.context(accounts.chartAccount('ibkr'), market);
  const isViewOnly = market.contract?.chartDataOnly || market.contract?.readOnly;
  return isViewOnly ? undefined : brokers.Rithmic?.context(rithmic, market);
}

/** Neither relay tells when a position was opened: Rithmic's rows and IBKR's accounts note when they first saw it. */
function openTradeOf({ ibkr }: Panel, context: BrokerChartContext | undefined): OpenTrade | undefined {
  // A quantity of 0 counts as no position, so a flat account has no open trade.
  if (!context?.position?.quantity) return undefined;
  const { provider: broker, position } = context;
  const openedAt =
    broker === 'IBKR'
      ? ibkr?.accounts.positionTime(position.account, Number(position.conId))
      : position.openedAt;
  // Without a first sighting no trade is told, since its age couldn't be counted.
  return openedAt === undefined ? undefined : { openedAt, broker };
}

/** While the chart's account is at a relay's broker, the journal speaks of that account's position. */
function tellPositionToJournal({ journalReaders: readers }: Panel, desk: RelayDesk): void {
  // The reader set before is kept and answers only while the desk has no context. Once there is
  // one, a flat account yields undefined and doesn't fall back, or the journal would tell another
  // account's position as this one's.
  const otherPosition = readers.position;
  readers.position = () => {
    const context = desk.context();
    if (!context) return otherPosition?.();
    const { quantity, entryPrice: entry } = context.position ?? {};
    if (!quantity || entry === undefined || !Number.isFinite(entry)) return undefined;
    // The sign becomes the side: a quantity of -2 entered at 100 gives side -1, quantity 2, entry
    // 100.
    return { side: quantity > 0 ? 1 : -1, entry, quantity: Math.abs(quantity) };
  };
}

/**
 * Compared with undefined and not by truthiness, so that a time of 0 would count as set.
 */
const isLookingBack = ({ chartEndTime, chartFutureDate }: ChartNavigation) =>
  chartEndTime !== undefined || chartFutureDate !== undefined;

/** Connects the one venue of IBKR and Rithmic to the chart, its bar, the ladder and the groups. */
export function wireRelayVenues(panel: Panel): void {
  if (!panel.mode.showProviderLogins) return;
  const trading = needed(panel.trading, 'trading');
  const chart = needed(panel.chart, 'chart');
  const { accounts, groups, chartOrders, ladder } = trading;
  const brokers: Brokers = {};
  let ibkr: IbkrBroker | undefined;
  let offered = '';
  const listeners: (() => void)[] = [];
  const market = () => (panel.replayMarket ? undefined : panel.market);

  const desk: RelayDesk = {
    context: () => ibkrDomContext(panel, trading, brokers),
    // The assertions here and in the next line hold only after `add` has run for that provider;
    // callers must not ask earlier.
    broker: provider => brokers[provider]!,
    ibkr: () => ibkr!,
    board: chartOrders,
    closing: trading.desk.closing,
    // Asked at each click: the passes of the chart come later.
    paused: () => isLookingBack(chart.navigation),
    grouped: groups.inForce,
    isLinked: groups.isLinked,
    cancelLinked: groups.cancelGroupedOrder,
    busy: groups.busy,
    sendsDirectly: groups.barSendsDirectly,
    contractCap: account => trading.risk.profiles.profile(account).config.contracts,
    ask: askQuestion,
    run: groups.runBarAction,
    report: groups.reportIbkrAction,
    breakEvenTicks: trading.desk.breakEvenTicks,
    entryProtections: new Map(),
    changed: groups.syncIbkrChartTrading,
  };
  const open = createProtectionDialog(desk, panel.local);
  const pick = createProtectionPick(desk, open);
  const paintControls = setupChartControls(desk, pick);
  setupProtectionButtons(desk, open);
  chart.hook('trading', ({ live }) => paintControls(live && isExternalRisk(accounts.chartAccount())));
  ladder.addRoute(
    createRelayRoute(desk, {
      market,
      route: chartOrders.prepareReplayChartOrder,
      manage: action => void groups.manageBarAccount(action),
      linked: groups.names,
      redraw: ladder.drawLadder,
    }),
  );
  $('open-rithmic-order')!.addEventListener('click', () =>
    brokers.Rithmic?.openTicket(accounts.chartAccount('rithmic'), market()?.contract?.name ?? ''),
  );
  tellPositionToJournal(panel, desk);

  function watched(): AccountKey[] {
    // Ticked accounts count beside the linked ones. A set keeps the order of first appearance, so
    // the chart's account stays in front: chart A with group B, A gives A, B.
    const keys = [accounts.chartAccount() ?? '', ...groups.keys(), ...(groups.ticked() ?? [])];
    return panel.replayMarket ? [] : [...new Set(keys.filter(isExternalRisk))];
  }

  function positionsOf(key: AccountKey | undefined) {
    // A zirivez key maps to undefined on purpose of this table, which knows relay brokers only.
    // Such a key, no key, or a broker not yet added gives an empty list.
    const broker = key && { ibkr: brokers.IBKR, rithmic: brokers.Rithmic, zirivez: undefined }[brokerOf(key)];
    return broker ? broker.positions(key) : [];
  }

  /** The relays are read every second or so, mostly for no account that is shown. */
  function changed(): void {
    // Headings and accounts are compared as text with those of the last call. Only a difference
    // rebuilds the account choices; otherwise the chart's trading is synced, and that only if a
    // relay account is watched or the desk has a context. The listeners are called either way.
    const now = JSON.stringify(Object.values(brokers).map(broker => [broker.heading(), broker.accounts()]));
    const isNew = now !== offered;
    offered = now;
    if (isNew) accounts.refreshTradingAccountChoices();
    else if (watched().length || desk.context()) groups.syncIbkrChartTrading();
    for (const listener of listeners) guard('relay accounts', listener);
  }
  panel.followBrokers?.(changed);

  function add(provider: RelayScope['provider'], broker: RelayBroker): void {
    // Stored before anything is registered, because the parts below and the closing `changed()`
    // find the broker through this record.
    brokers[provider] = broker;
    const name = provider === 'IBKR' ? 'ibkr' : 'rithmic';
    // Asked at each use, as the trader can move the chart to another broker's account at any time.
    const active = () => accounts.chartAccount(name) !== undefined;
    const positions = () => positionsOf(accounts.chartAccount(name));
    chartOrders.addVenue(createRelayVenue(desk, { provider, active, market, positions, pick }));
    groups.addBarBroker(relayBarBroker(desk, provider, market));
    groups.addBroker(relayGroupBroker(desk, provider, market));
    accounts.addSource({
      broker: name,
      label: broker.heading,
      accounts: () => broker.accounts().map(({ key, text }) => ({ key, text })),
    });
    // Offers the new broker's accounts at once, without waiting for its first news.
    changed();
  }

  panel.relayVenues = {
    addIbkr(broker) {
      // Set before `add`, which ends in `changed()`: a sync or a listener may already ask the desk
      // for it.
      ibkr = broker;
      add('IBKR', broker);
    },
    addRithmic: broker => add('Rithmic', broker),
    context: desk.context,
    openTrade: () => openTradeOf(panel, desk.context()),
    changed,
    onChange: listener => void listeners.push(listener),
    watched,
    openContracts() {
      // Covers the chart's account and the group's, but not those merely ticked. Accounts outside
      // the relays add nothing, as `positionsOf` returns an empty list for them.
      const held = [accounts.chartAccount(), ...groups.keys()].flatMap(positionsOf);
      return externalFeedContracts(held).map(({ id }) => id);
    },
    hasEntryProtection: scope => desk.entryProtections.has(scopeKey(scope)),
    routeIbkrTicketProtectedAdd: entry => routeTicketAdd(desk, entry),
  };
}
