import { priceRows } from '../market-time/candles/price-rows';
import {
  type AveragePair,
  type Averages,
  averagePairCrossing,
  compareAveragePair,
  emaDefinitions,
  emaPairs,
  exponentialMetrics,
  simpleMetrics,
  smaDefinitions,
  smaPairs,
} from '../market-time/indicators/averages';
import { nextBarStats } from '../market-time/indicators/next-bar';
import type { Bar } from '../market-time/types';
import { number } from '../shell/formats';
import type { AlertSink, LiveSeries, MarketState } from './types';

/** Computes the metrics of the first `count` exponential averages of a series' closed bars. */
export function updateEmaIndicators(
  series: Pick<LiveSeries, 'closed' | 'emaMetrics'>,
  count: number = emaDefinitions.length,
  closed: readonly Bar[] = series.closed,
): void {
  const prices = priceRows(closed);
  series.emaMetrics = emaDefinitions
    .slice(0, count)
    .map(({ length, field }) => exponentialMetrics(prices, length, field));
}

/** Computes the metrics of the first `count` simple and exponential averages of a series' closed bars. */
export function updateAverages(
  series: Pick<LiveSeries, 'closed' | 'smas' | 'emaMetrics'>,
  count: number = smaDefinitions.length,
  closed: readonly Bar[] = series.closed,
): void {
  const prices = priceRows(closed);
  series.smas = smaDefinitions.slice(0, count).map(([length, field]) => simpleMetrics(prices, length, field));
  updateEmaIndicators(series, count, closed);
}

/** Computes what hangs on the closed bars of a unit and records the averages that have crossed since. */
export function updateClosedIndicators(
  alerts: AlertSink,
  state: MarketState,
  series: LiveSeries,
  scope: string,
  time: number,
): void {
  series.nextBarStats = nextBarStats(series.closed);
  updateCrossedAverages(alerts, state, series, scope, time, series.closed);
}

/** Computes the averages of a unit over these closed bars and records those that have crossed since. */
export function updateCrossedAverages(
  alerts: AlertSink,
  state: MarketState,
  series: LiveSeries,
  scope: string,
  time: number,
  closed: readonly Bar[],
): void {
  const { smas, emaMetrics: emas } = series;
  updateAverages(series, undefined, closed);
  logAverageCrossings(alerts, state, scope, time, smaPairs, smas, series.smas);
  logAverageCrossings(alerts, state, scope, time, emaPairs, emas, series.emaMetrics);
}

/** Does what hangs on the bar of a unit that has just closed: its signals first, then the indicators. */
export function recordClosedBar(
  alerts: AlertSink,
  state: MarketState,
  series: LiveSeries,
  scope: string,
  time: number,
): void {
  alerts.closedBar(state, scope, series.closed, series.closed.length - 1, time);
  updateClosedIndicators(alerts, state, series, scope, time);
}

/** Records the pairs whose short average passed the long one between two computations. */
export function logAverageCrossings(
  alerts: AlertSink,
  state: MarketState,
  scope: string,
  time: number,
  pairs: readonly AveragePair[],
  previousAverages: Averages | undefined,
  averages: Averages | undefined,
): void {
  for (const pair of pairs) {
    const current = compareAveragePair(averages, pair);
    const crossing = averagePairCrossing(compareAveragePair(previousAverages, pair), current);
    if (!current || !crossing) continue;
    const side = crossing === 'Bull' ? '>' : '<';
    alerts.record(
      state,
      scope,
      `${pair.kind} ${pair.label} · ${crossing}`,
      `${number(current.left)} ${side} ${number(current.right)}`,
      time,
      pair.alertTypes[crossing],
    );
  }
}
