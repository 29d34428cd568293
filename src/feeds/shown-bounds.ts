import { fixedIntradayBounds } from '../market-time/candles/external-chart-history';
import { globexBounds, minute } from '../market-time/time/clock';
import {
  type EquitySpan,
  ibkrEquityBounds,
  ibkrEquityExtendedBounds,
} from '../market-time/time/equity-bounds';
import type { BarSeries, Frame, Span } from '../market-time/types';
import type { LiveMarketState } from './types';

/**
 * The time at which the rolling windows end: now, or the end of the last minute received once the feed has been
 * silent for two.
 */
export function rollingHistoryTime(
  series: Pick<BarSeries, 'closed' | 'current' | 'sessionMinutes'>,
  now: number,
): number {
  const latest = series.current ?? series.sessionMinutes?.at(-1) ?? series.closed.at(-1);
  return latest && now - latest.time >= 2 * minute ? latest.time + minute : now;
}

/** The span of the relay feeds' bar that holds a time: hours are cut in UTC, days at the futures open. */
export function externalBounds(frame: Pick<Frame, 'key' | 'minutes'>, time: number): Span {
  return frame.key === '1d' ? globexBounds(time) : fixedIntradayBounds(frame, time);
}

/** The hours that a stock's chart follows. */
type StockHours = Pick<LiveMarketState, 'equityExtendedHours' | 'regularHours' | 'extendedHours'>;

/** The span of a stock's intraday bar that holds a time, in the hours that its chart follows. */
export function equityIntradayBounds(
  state: StockHours,
  frame: Pick<Frame, 'key' | 'minutes'>,
  time: number,
): EquitySpan | undefined {
  return state.equityExtendedHours
    ? ibkrEquityExtendedBounds(frame, time, state)
    : ibkrEquityBounds(frame, time, state.regularHours);
}

/** Like `equityIntradayBounds`, but a stock's day is always its regular session. */
export function equityChartBounds(
  state: StockHours,
  frame: Pick<Frame, 'key' | 'minutes'>,
  time: number,
): EquitySpan | undefined {
  return frame.key === '1d'
    ? ibkrEquityBounds(frame, time, state.regularHours)
    : equityIntradayBounds(state, frame, time);
}
