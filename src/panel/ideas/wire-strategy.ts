import { technicalRiskData } from '../../chart/series/unit-source';
import { marketNow } from '../../feeds/market-clock';
import type { IdeaAccounts, StrategyScope } from '../../ideas/accounts/types';
import { setupChartStrategy } from '../../ideas/strategy/chart-strategy';
import { createDangers } from '../../ideas/strategy/dangers';
import type { ReadBias } from '../../ideas/strategy/types';
import { closedBiasHistory } from '../../journal/candles/closed-history';
import { recentPriceAge } from '../../tables-alerts/technical/technical-summary';
import { type AccountKey, brokerOf } from '../../trading/accounts/account-key';
import type { Departure } from '../../trading/accounts/types';
import type { Panel } from '../panel';
import type { Trading } from '../trading/trading';

/** What the live feed tells the strategy. */
export interface Strategy {
  /** A trade or a history has come in. */
  observe(time: number): void;
  /** The feed has opened or closed. */
  sync(): void;
  /** Where it sends orders by itself; nothing while it isn't armed. */
  armedOn(): StrategyScope | undefined;
}

/** The strategy is armed for the account, the contract and the feed of its chart. */
function endsArming(departure: Departure, account: AccountKey, panel: Panel): boolean {
  const isZirivez = brokerOf(account) === 'zirivez';
  if (departure === 'group') return false;
  if (departure === 'disconnect') return isZirivez || panel.selectedChartFeed === 'zirivez';
  return departure !== 'relay' || !isZirivez;
}

/** Drives the strategy by the live market and the replay, and shows its marks and its dangers. */
export function wireStrategy(panel: Panel, trading: Trading, accounts: IdeaAccounts): Strategy {
  const readBias: ReadBias = (state, now) => {
    const isFresh = state.feedReady && Math.abs(now - (state.last?.time ?? 0)) <= recentPriceAge;
    if (state.replayTime === undefined && !isFresh) return undefined;
    return panel.confirmedTradeBias?.(state, now, key => {
      const source = technicalRiskData(state, key, now);
      return source ? closedBiasHistory(source) : [];
    });
  };
  const dangers = createDangers(raised => {
    if (raised) trading.zirivez.alarm(raised, 'Stratégie');
    panel.scheduleChartRender();
  });
  const { observe, marks, sync, armedOn, leave } = setupChartStrategy(panel.local, {
    getScope: () => accounts.strategyScope(),
    send: (...order) => accounts.sendStrategyOrder(...order),
    readBias,
    dangers,
    redraw: panel.scheduleChartRender,
  });
  function observeLive(time: number): void {
    const { market, replayMarket } = panel;
    if (market?.historyLoaded && !market.refreshingAlertHistory && !replayMarket) observe(market, time);
  }

  trading.desk.addWarnings(dangers.warnings);
  /** What is armed at a broker and ends with the departure. In a replay no money is at stake. */
  function endedBy(departure: Departure): StrategyScope | undefined {
    const armed = armedOn();
    const { accountId } = armed ?? {};
    return accountId !== undefined && endsArming(departure, accountId, panel) ? armed : undefined;
  }
  trading.accounts.addGuarded(
    departure => {
      const armed = endedBy(departure);
      if (!armed) return [];
      return [`${armed.label} : la stratégie ne sera plus armée, et aucun signal ne fermera la position.`];
    },
    departure => {
      // A replay loads for minutes first, and an update may fail: until then the strategy goes on.
      if (departure !== 'replay' && departure !== 'update' && endedBy(departure)) leave();
    },
  );
  panel.chartMarks?.add('strategy', () => marks(panel.displayMarket()));
  accounts.onChange(sync);
  panel.replay?.observe({
    enter: sync,
    leave: sync,
    rules: observe,
    needsIndicators: () => armedOn() !== undefined,
  });
  panel.ticks.add(1000, 60, 'strategy', () => {
    sync();
    if (panel.market) observeLive(marketNow(panel.market));
  });
  return { observe: observeLive, sync, armedOn };
}
