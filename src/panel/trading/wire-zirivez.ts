import { clockAhead } from '../../feeds/market-clock';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import { openAccountFeed } from '../../feeds/zirivez/zirivez-hubs';
import { guard } from '../../shell/guard';
import type { OpenTrade } from '../../tables-alerts/timers/countdowns';
import { type AccountKey, isExternalRisk, zirivezKey } from '../../trading/accounts/account-key';
import type { Departure } from '../../trading/accounts/types';
import type { StayingWarning } from '../../trading/dangers/dangers';
import { maxAge } from '../../trading/freshness';
import { currentZirivezMll } from '../../trading/loss-limits/mll';
import { levelWatch, type Watch } from '../../trading/restart/watches';
import type { ZirivezController } from '../../trading/zirivez/controller';
import { createControllers, type TradingMarket } from '../../trading/zirivez/controllers';
import type { BrokerView, MessageTone } from '../../trading/zirivez/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The order controllers of the VevozudU accounts. */
export interface ZirivezAccounts {
  /** The controller of the chart's account; nothing while that is no VevozudU account. */
  chart(): ZirivezController | undefined;
  /** The view of the chart's account. */
  view(): BrokerView | undefined;
  /** The one controller of an account. It has a view while the chart, an armed group or a local level holds it. */
  controller(accountId: number): ZirivezController;
  /** To be called when the account, the group, the session, the contract or the replay may have changed. */
  sync(): void;
  /** Tells of every change of a view or a warning, at once: draw in the next frame. */
  onChange(listener: () => void): void;
  /** Tells of every line for the trader. */
  onMessage(listener: (text: string, tone: MessageTone) => void): void;
  /** The trader has ended the session himself. */
  signedOut(): void;
  /** The dangers of all accounts that must stay on the screen. */
  warnings(): StayingWarning[];
  /** Rings and logs a danger to a position, at this broker or another. */
  alarm(text: string, broker?: string): void;
  /** What a departure would leave unwatched, a sentence each. */
  unwatchedBy(departure: Departure, kept: readonly AccountKey[]): string[];
  /** The levels of all accounts that would end with this page. */
  watches(): Watch[];
  /** The contracts on which the accounts that the trader counts on hold positions. */
  openContracts(): string[];
  /** Tells the levels that this page guards of a new print. */
  observeLocalLevels(price: number, time: number): void;
  /** This page watches a take-profit or a stop that the broker doesn't know. */
  hasLocalTargets(): boolean;
  /** The open position of the chart's account in the shown contract, for the trade timer. */
  openTrade(): OpenTrade | undefined;
}

function tradingMarket({ token, market, replayMarket, trading }: Panel): TradingMarket | undefined {
  // Without all its parts, the limits among them, nothing may be sent.
  if (!trading) return undefined;
  const contract = market?.contract;
  if (!token || replayMarket || !contract || contract.readOnly || contract.chartDataOnly) return undefined;
  if (isIbkrEquity(contract)) return undefined;
  const minutes = market.series.get('1m');
  return {
    token,
    contract,
    lastPrice: market.last?.price ?? (minutes?.current ?? minutes?.closed.at(-1))?.c,
    tradePrice: market.last?.price,
    tradeTime: market.last?.time,
    clockAhead: clockAhead(market),
    feedReady: !!market.feedReady,
    silentSince: market.silentSince,
  };
}

/** Connects the VevozudU order controllers to the panel. */
export function wireZirivez(panel: Panel, trading: () => Trading): ZirivezAccounts {
  const { risk, accounts, lossLimits } = trading();
  const changeListeners: (() => void)[] = [];
  const messageListeners: ((text: string, tone: MessageTone) => void)[] = [];
  const listed = (id: number | string) => panel.zirivezAccounts.find(account => account.id === Number(id));

  // What only shows an order must not be able to break it off.
  const changed = () => {
    for (const listener of changeListeners) guard('account view', listener);
  };
  const message = (text: string, tone: MessageTone) => {
    for (const listener of messageListeners) guard('account message', () => listener(text, tone));
  };
  const alarm = (text: string, broker = 'VevozudU') =>
    guard('protection alert', () => panel.alertLog?.recordDanger(broker, text, panel.market?.contract?.name));

  const linkedAccounts = () =>
    panel.trading?.groups
      .keys()
      .filter(key => !isExternalRisk(key))
      .map(Number) ?? [];
  const contractName = (id: string) =>
    [panel.market?.contract, ...panel.contracts].find(contract => contract?.id === id)?.name ?? id;
  const isExpected = (id: number) =>
    accounts.remembered() === zirivezKey(id) || linkedAccounts().includes(id);

  const controllers = createControllers({
    market: () => tradingMarket(panel),
    hasSession: () => panel.token !== undefined,
    accounts: () => panel.zirivezAccounts,
    chartAccount: () => accounts.zirivezAccount()?.id,
    linkedAccounts,
    followedAccounts: () => (panel.restart?.followed() ?? []).filter(key => !isExternalRisk(key)).map(Number),
    watch: risk.watch,
    storage: panel.local,
    services: id => ({
      expected: () => isExpected(id),
      changed,
      message,
      alarm,
      profiles: risk.profiles,
      checkLimits: risk.checkLimits,
      orderMarket: () => risk.orderMarket(panel.market, { biasAge: maxAge.bias }),
      mll: balance => currentZirivezMll(lossLimits.currentZirivezRisk(listed(id)), balance).value,
      showRiskBlock(block) {
        if (typeof block === 'string') trading().desk.showRiskOrderBlock(block);
        else void risk.review(block, { account: id });
      },
      reviewBias: review => risk.review(review, { account: id }),
      dismissReview: () => risk.dismissReview(id),
      connectAccount: openAccountFeed,
      rejectSession: token => panel.zirivez?.rejectZirivezSession(token),
      contractName,
      hasPositionBrackets: () => trading().desk.protectionSource(id) === 'platform',
      authorizeWrite: panel.mode.embedded ? (...write) => trading().webOrder.authorize(...write) : undefined,
    }),
  });
  const { chart, controller, sync, all } = controllers;
  const view = () => chart()?.get();

  panel.ticks.add(1000, 0, 'account guards', controllers.tick);
  panel.ticks.add(3000, 0, 'account refresh', controllers.refresh);
  accounts.onChange(sync);
  risk.addBroker({
    kind: 'zirivez',
    chartAccount: () => accounts.zirivezAccount()?.id,
    name: id => listed(id)?.name,
    balance: id => controller(Number(id)).get()?.stats?.balance ?? listed(id)?.balance,
    verifyPause: id => controller(Number(id)).verifyPause(),
    saved: id => void controller(Number(id)).refresh(),
  });
  accounts.addHoldings('zirivez', key => controller(Number(key)).holding());
  panel.journalReaders.position = () => {
    const position = view()?.position;
    return (
      position && {
        side: position.type === 1 ? 1 : -1,
        entry: position.averagePrice,
        quantity: position.size,
      }
    );
  };

  return {
    chart,
    view,
    controller,
    sync,
    signedOut: controllers.signedOut,
    onChange: listener => void changeListeners.push(listener),
    onMessage: listener => void messageListeners.push(listener),
    alarm,
    warnings: () => all().flatMap(one => one.warnings()),
    unwatchedBy: (...departure) => all().flatMap(one => one.unwatchedBy(...departure)),
    watches: () => all().flatMap(one => one.watchedLevels().map(level => levelWatch(one.accountId, level))),
    openContracts: () => all().flatMap(one => (isExpected(one.accountId) ? one.openContracts() : [])),
    observeLocalLevels(price, time) {
      const contract = panel.market?.contract;
      if (contract) controllers.observe(price, time, contract.id);
    },
    hasLocalTargets: () => all().some(one => one.hasLocalTargets()),
    openTrade() {
      const { position, account } = view() ?? {};
      const openedAt = Date.parse(position?.creationTimestamp ?? '');
      if (!account || Number.isNaN(openedAt)) return undefined;
      return { openedAt, duration: risk.profiles.profile(account.id).config.duration };
    },
  };
}
