import { recordTradeAlerts } from '../../feeds/market-helpers';
import { trackAggregateDayAlerts, trackRollingAlerts } from '../../feeds/price-alerts';
import type { AlertSink, MarketState } from '../../feeds/types';
import { alertEvents, type PriceEvent } from '../../market-time/levels/price-events';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { secondFrame } from '../data/frames';
import type { ReplayMarket } from '../types';
import { addToCandle, type ReplayUnit } from './candles';

/** What a bar's price passes on its way, as a live trade's does. */
export interface PriceRoad {
  alerts: AlertSink;
  /** Takes the last price, with the alerts of the averages. */
  updateLast(state: MarketState, price: number, time: number): void;
}

/** A bar may reach further than its close. */
function priceEvents(candle: Bar, bar: Bar): readonly PriceEvent[] {
  const events = alertEvents(candle, candle.c, bar.c);
  if (bar.h <= candle.h && bar.l >= candle.l) return events;
  const all = new Set(events);
  if (bar.h > candle.h) all.add('Nouveau high');
  if (bar.l < candle.l) all.add('Nouveau low');
  return [...all];
}

/** Gives a bar to the last price and the candles, with every alert that it raises. */
export function showBar(road: PriceRoad, state: ReplayMarket, units: readonly ReplayUnit[], bar: Bar): void {
  const { alerts } = road;
  const { c: price, time } = bar;
  guard('last price', () => road.updateLast(state, price, time));
  // The account trades at this price, whatever became of its alerts.
  state.last = { price, time };
  guard('fibonacci alerts', () => alerts.fibonacci(state, price, time));
  guard('day window alerts', () => trackAggregateDayAlerts(alerts, state, price, time));
  guard('rolling window alerts', () => trackRollingAlerts(alerts, state, price, time, bar.h, bar.l));
  for (const unit of units) {
    const { frame, series } = unit;
    const events = frame !== secondFrame && series.current ? priceEvents(series.current, bar) : [];
    if (events.length)
      guard('trade alerts', () => recordTradeAlerts(alerts, state, series, frame.label, events, price, time));
    addToCandle(unit, bar);
    if (frame !== secondFrame)
      guard('indicator alerts', () => alerts.indicators(state, series, frame.label, time));
  }
}

/** Gives a bar to the last price and the candles, and to nothing else. */
export function passBar(state: ReplayMarket, units: readonly ReplayUnit[], bar: Bar): void {
  state.last = { price: bar.c, time: bar.time };
  for (const unit of units) addToCandle(unit, bar);
}
