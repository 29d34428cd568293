import { multiDaySnapshot } from '../market-time/candles/aggregation';
import { perfectSmaTrend } from '../market-time/indicators/average-trend';
import { type Averages, emaPriceTypes, smaDefinitions } from '../market-time/indicators/averages';
import { rollingWindow } from '../market-time/indicators/candle-metrics';
import { fibonacciCrossings, fibonacciTypes } from '../market-time/levels/fibonacci';
import { alertEvents, type PriceEvent, priceCrossDirection } from '../market-time/levels/price-events';
import { type BracketPlan, targetStopLevels } from '../market-time/levels/price-levels';
import { candleBounds } from '../market-time/time/clock';
import { aggregateDayFrames, frames, rollingAlertFrames } from '../market-time/time/frames';
import type { Bar } from '../market-time/types';
import { fibLabel, number } from '../shell/formats';
import { recordTradeAlerts, rollingPriceAlerts } from './market-helpers';
import type { AggregateDayLevels, AlertSink, LiveSeries, MarketState } from './types';

const minuteLength = 60_000;
const smaPriceTypes = smaDefinitions.map(([, , label]) => `SMA ${label}`);

/** The averages of one kind on one unit, as they are compared with every price. */
interface WatchedAverages {
  key: string;
  scope: string;
  kind: 'SMA' | 'EMA';
  types: readonly string[];
  /** The list that `values` was read from: closing a bar makes a new one. */
  averages?: Averages;
  values: Float64Array;
}

const watchedAverages = new WeakMap<MarketState, WatchedAverages[]>();

function watchAverages(state: MarketState): WatchedAverages[] {
  const values = new Float64Array();
  const watched = frames.flatMap(({ key, label: scope }): WatchedAverages[] => [
    { key, scope, kind: 'SMA', types: smaPriceTypes, values },
    { key, scope, kind: 'EMA', types: emaPriceTypes, values },
  ]);
  watchedAverages.set(state, watched);
  return watched;
}

/** Records the averages of every unit that lie between two successive prices. */
export function checkAverageCrossings(
  alerts: AlertSink,
  state: MarketState,
  previous: number,
  price: number,
  time: number,
): void {
  const low = Math.min(previous, price);
  const high = Math.max(previous, price);
  for (const watched of watchedAverages.get(state) ?? watchAverages(state)) {
    const { scope, kind, types } = watched;
    const series = state.series.get(watched.key);
    const averages = kind === 'SMA' ? series?.smas : series?.emaMetrics;
    if (averages !== watched.averages) {
      watched.averages = averages;
      watched.values = Float64Array.from(averages ?? [], average => average?.value ?? Number.NaN);
    }
    const { values } = watched;
    for (let i = 0; i < values.length; i++) {
      const value = values[i];
      if (!(value >= low && value <= high)) continue;
      const arrow = priceCrossDirection(previous, price, value);
      if (!arrow) continue;
      const text = `${number(price)} · ${kind} ${number(value)}`;
      alerts.record(state, scope, `${types[i]} ${arrow}`, text, time, types[i]);
    }
  }
}

/** Records that the last price and the averages of a unit have come into perfect order. */
export function checkPerfectSmaAlert(
  alerts: AlertSink,
  state: MarketState,
  series: Pick<LiveSeries, 'smas' | 'perfectSmaLabel'>,
  scope: string,
  time: number,
): void {
  if (!series.smas || !state.last) return;
  const label = perfectSmaTrend(series.smas, state.last.price)?.label ?? '';
  const known = series.perfectSmaLabel;
  series.perfectSmaLabel = label;
  // The order in which a market is loaded is no news.
  if (known === undefined || !label || label === known) return;
  alerts.record(state, scope, label, number(state.last.price), time);
}

/** The chart's take-profit and stop-loss plan, as far as its alerts need it. */
export interface TargetPlanAlerts {
  readonly plan?: BracketPlan;
  readonly enabled: boolean;
  /** Levels reached since the plan last changed, as contract id, colon and tag. */
  readonly reached: Set<string>;
}

/** Records the levels of the target plan that the price has just reached, each once. */
export function checkTargetAlerts(
  alerts: AlertSink,
  { plan, enabled, reached }: TargetPlanAlerts,
  state: MarketState,
  previous: number,
  price: number,
  time: number,
): void {
  const { contract } = state;
  if (!enabled || !plan || !contract || plan.contractId !== contract.id) return;
  for (const { tag = '', price: level } of targetStopLevels(plan, contract)) {
    const key = `${contract.id}:${tag}`;
    if (reached.has(key)) continue;
    const upward = tag.startsWith('TP') === (plan.side === 'long');
    if (upward ? previous < level && price >= level : previous > level && price <= level) {
      reached.add(key);
      const value = `Niveau ${number(level)} · Cours ${number(price)}`;
      alerts.record(state, 'TP/SL', `${tag} atteint`, value, time, 'TP/SL');
    }
  }
}

const dayFrame = frames[frames.length - 1];

/**
 * Records what a trade does to the multi-day windows. The daily bar must not hold the trade yet, and the days before it
 * must be known: alone it would pass for the whole week and month.
 */
export function trackAggregateDayAlerts(
  alerts: AlertSink,
  state: MarketState,
  price: number,
  time: number,
): void {
  const daily = state.series.get(dayFrame.key);
  const day = daily?.current;
  if (!day || !daily.closed.length || time < daily.lastTradeTime) return;
  const { start, end } = candleBounds(dayFrame, day);
  if (time < start || time >= end) return;
  const { bars } = aggregateDayLevels(state, daily, day, time);
  for (const { key, label } of aggregateDayFrames) {
    const bar = bars.get(key);
    const marked = state.aggregateDayAlerts.get(key);
    if (!bar || !marked) continue;
    recordTradeAlerts(alerts, state, marked, label, alertEvents(bar, day.c, price), price, time);
    recordFibonacci(alerts, state, label, bar, day.c, price, time);
  }
}

/** The multi-day bars, made again only when the day's range or the closed days have changed. */
function aggregateDayLevels(
  state: MarketState,
  daily: LiveSeries,
  current: Bar,
  time: number,
): AggregateDayLevels {
  const known = state.aggregateDayLevels;
  const { closed } = daily;
  if (known?.current === current && known.closed === closed && known.h === current.h && known.l === current.l)
    return known;
  const bars = multiDaySnapshot(daily, time);
  return (state.aggregateDayLevels = { current, closed, h: current.h, l: current.l, bars });
}

const always = () => true;

function recordFibonacci(
  alerts: AlertSink,
  state: MarketState,
  scope: string,
  bar: Bar,
  previous: number,
  price: number,
  time: number,
  isWanted: (type: string) => boolean = always,
): void {
  for (const { ratio, type, level, direction } of fibonacciCrossings(bar, previous, price)) {
    if (!isWanted(type)) continue;
    const name = `Fibonacci ${fibLabel(ratio * 100)} % ${direction}`;
    alerts.record(state, scope, name, `${number(price)} · Niveau ${number(level)}`, time, type);
  }
}

function recordRollingPrice(
  alerts: AlertSink,
  state: MarketState,
  scope: string,
  event: PriceEvent,
  price: number,
  time: number,
): void {
  if (alerts.isEnabled(scope, event)) alerts.record(state, scope, event, number(price), time);
}

/** Records what a trade (or a replayed bar) does to the windows of the last minutes. */
export function trackRollingAlerts(
  alerts: AlertSink,
  state: MarketState,
  price: number,
  time: number,
  high: number = price,
  low: number = price,
): void {
  const series = state.series.get('1m');
  const oldest = series?.sessionMinutes?.[0];
  const minute = Math.floor(time / minuteLength) * minuteLength;
  const samples = (state.rollingAlertSamples ??= new Map());
  for (const { key, label, minutes } of rollingAlertFrames) {
    const wantsPrices = rollingPriceAlerts.some(type => alerts.isEnabled(label, type));
    const wantsLevels = fibonacciTypes.some(type => alerts.isEnabled(label, type));
    if (!wantsPrices && !wantsLevels) {
      samples.delete(key);
      continue;
    }
    if (!series || !oldest || oldest.time > minute - minutes! * minuteLength) continue;
    const sample = samples.get(key);
    if (sample && time < sample.time) continue;
    const window = sample?.minute === minute ? sample.window : rollingWindow(series, minutes!, time).bar;
    if (!window) continue;

    if (sample && wantsPrices) {
      for (const event of alertEvents(window, sample.price, price))
        recordRollingPrice(alerts, state, label, event, price, time);
      // A replayed bar may reach further than its close.
      if (high > window.h && price <= window.h)
        recordRollingPrice(alerts, state, label, 'Nouveau high', price, time);
      if (low < window.l && price >= window.l)
        recordRollingPrice(alerts, state, label, 'Nouveau low', price, time);
    }
    if (sample && wantsLevels)
      recordFibonacci(alerts, state, label, window, sample.price, price, time, type =>
        alerts.isEnabled(label, type),
      );

    // The window takes the trade's extremes in, so that one extreme alerts once within its minute.
    window.h = Math.max(window.h, high);
    window.l = Math.min(window.l, low);
    samples.set(key, { minute, time, price, window });
  }
}
