import { minute } from '../../../market-time/time/clock';
import { replayTrades } from '../../../trading/simulated/ledger';
import { tradeJournalKey } from '../journal/journal-key';
import { replayTradeChart } from '../journal/trade-chart';
import { betaInterval, type ReplayBetaSeries, replayBetaSeries } from '../returns/beta-series';
import type { Excursions, RoundTrip } from '../types';
import { createReplayEquityTracker } from './equity';
import { replayTradeExcursion } from './excursion';
import type { PlacedBars, RecordedReplay } from './types';

/** The key of a replay closing's chart and notes. */
export const closingKey = (sessionId: string, trade: RoundTrip) =>
  tradeJournalKey('Replay', sessionId, trade);

/** Measures one replay state under its present costs, each thing once. */
export function trackReplay(state: RecordedReplay) {
  const { bars, executionPeriod } = state.replayData;
  const barLength = executionPeriod || 1000;
  const played = (): PlacedBars => ({ length: state.revealed, at: index => bars.at(index) });
  const excursions = new Map<string, Excursions | undefined>();
  let beta: { key: string; series: ReplayBetaSeries } | undefined;

  return {
    costs: state.costs,
    equity: createReplayEquityTracker(state),
    chart: (trade: RoundTrip) => replayTradeChart(played(), trade, state.contract.tickSize, barLength),
    /** The closings with their excursions. */
    trades: () =>
      replayTrades(state.orders, state.contract).map(trade => {
        if (!excursions.has(trade.id)) {
          const found = replayTradeExcursion(played(), trade, state.contract);
          excursions.set(trade.id, found && barLength >= minute ? { ...found, minuteEstimate: true } : found);
        }
        return { ...trade, ...excursions.get(trade.id) };
      }),
    /** The very same record until a period ends, an order fills or the capital changes. */
    beta(): ReplayBetaSeries {
      const { last, startingBalance, cashFlowsKnown, cashFlows, orders } = state;
      const fills = orders.flatMap(({ id, side, quantity, fill }) =>
        fill ? [[id, side, quantity, fill]] : [],
      );
      const period = last && Math.floor(last.time / betaInterval);
      const key = JSON.stringify([period, startingBalance, cashFlowsKnown, cashFlows, fills]);
      if (beta?.key !== key) beta = { key, series: replayBetaSeries(state) };
      return beta.series;
    },
  };
}

/** What is known of one replay state. */
export type Tracking = ReturnType<typeof trackReplay>;
