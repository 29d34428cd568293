import { globexBounds } from '../market-time/clock';
import { fixedIntradayBounds } from '../market-time/external-chart-history';
import type { BarSeries, Frame, Span } from '../market-time/types';

const minute = 60_000;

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
