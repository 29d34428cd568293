import { isIbkrEquity } from '../relays/ibkr-equities';
import type { LiveMarketState } from '../types';
import { refreshBrokerDays } from './broker-days';
import { extendBrokerChartHistory } from './broker-pages';
import { type ChartHistoryContext, hasContract, isShownLive } from './context';
import { refreshFinvizDailyHistory } from './stock-days';
import { extendZirivezDailyChart } from './vevozudu-days';

/** How long the broker has for its days before other providers are asked. */
const brokerLead = 1500;
/** Enough days for the daily unit to have a direction. */
const journalDays = 60;

const hadItsTurn = ({ feedTickDenied, brokerDailyHistory: days }: LiveMarketState) =>
  feedTickDenied || (days && (!days.pending || Date.now() - days.startedAt >= brokerLead));

/** Brings the older bars that the chart's unit and bar count need beyond the live series. */
export function createChartHistory(needs: Omit<ChartHistoryContext, 'again'>) {
  const context: ChartHistoryContext = { ...needs, again: state => refreshSelectedChartHistory(state) };

  /** Starts what the chart's unit lacks; `dailyCount` asks for days whatever the unit is. Cheap when nothing is due. */
  function refreshSelectedChartHistory(state: LiveMarketState, dailyCount?: number): void {
    if (!isShownLive(context, state) || !hasContract(state)) return;
    const key = context.chartFrame();
    if (key !== '1d' && dailyCount === undefined) {
      if (state.historyLoaded) void extendBrokerChartHistory(context, state, key, true);
      return;
    }
    const wanted = dailyCount ?? context.chartBarCount();
    if (hadItsTurn(state)) void refreshFinvizDailyHistory(context, state);
    if (state.feedProvider === 'zirivez') void extendZirivezDailyChart(context, state, wanted);
    else void refreshBrokerDays(context, state, wanted);
  }

  return {
    refreshSelectedChartHistory,
    /** Reads a broker's days for the journal, whatever the chart shows: the relay's minutes make too few of them. */
    fillDays(state: LiveMarketState) {
      const isRelayed = state.feedProvider !== 'zirivez';
      const lacksDays = isRelayed && state.historyLoaded && !isIbkrEquity(state.contract);
      if (lacksDays && context.chartFrame() !== '1d') refreshSelectedChartHistory(state, journalDays);
    },
    /** Reads one more page of older bars of a unit; ends when it is there or can't be had. */
    extend: (state: LiveMarketState, key: string) => extendBrokerChartHistory(context, state, key),
    /** Reads pages of the chart's unit until the chart is full. */
    fillChart: (state: LiveMarketState) =>
      void extendBrokerChartHistory(context, state, context.chartFrame(), true),
  };
}
