import { closeSecondCandle } from '../market-time/candles/second-candles';
import type { Frame } from '../market-time/types';
import { number } from '../shell/formats';
import { recordClosedBar } from './closed-indicators';
import type { AlertMark, AlertSink, LiveSeries, MarketState } from './types';

/** How long an alert stays marked on the row of its unit. */
const markLife = 30_000;

/** The price alerts of the rolling windows. */
export const rollingPriceAlerts = ['Nouveau high', 'Nouveau low', 'Open ↑', 'Open ↓'] as const;

/** Marks a unit with the alerts it has just raised, one mark a name. */
export function addAlerts(
  series: { alerts: AlertMark[] },
  names: readonly string[],
  now: number = Date.now(),
): void {
  if (!names.length) return;
  const marks = new Map<string, AlertMark>();
  for (const mark of series.alerts) if (now - mark.at <= markLife) marks.set(mark.name, mark);
  for (const name of names) marks.set(name, { name, at: now });
  series.alerts = [...marks.values()];
}

/** Marks and records the alerts that one trade raised on a unit. */
export function recordTradeAlerts(
  alerts: AlertSink,
  state: MarketState,
  series: { alerts: AlertMark[] },
  scope: string,
  events: readonly string[],
  price: number,
  time: number,
): void {
  if (!events.length) return;
  addAlerts(series, events, state.replayTime === undefined ? undefined : time);
  for (const event of events) alerts.record(state, scope, event, number(price), time);
}

/** Closes the forming second candle of a unit once its time is over, with all that hangs on a closed bar. */
export function completeLiveSecond(
  alerts: AlertSink,
  state: MarketState,
  frame: Pick<Frame, 'label'>,
  series: LiveSeries,
  time: number,
): void {
  const closed = closeSecondCandle(series, time);
  if (closed) recordClosedBar(alerts, state, series, frame.label, closed.endTime!);
}
