import { candleBounds, globexBounds } from '../time/clock';
import { historyLimit } from '../time/frames';
import type { Bar, BarSeries } from '../types';
import { barsWithin, mergeBars, minuteHistory, trackExtremes } from './bars';

const dayFrame = { key: '1d' };

type DailySeries = Pick<
  BarSeries,
  | 'closed'
  | 'current'
  | 'indicatorHistory'
  | 'indicatorHistoryLimit'
  | 'volumeCutoff'
  | 'lastTradeTime'
  | 'revision'
>;

/** Daily bars of a history service moved onto the futures trading days, one a day. */
export function normalizeLiveDays(bars: readonly Bar[]): Bar[] {
  const days = bars.map(bar => {
    const { start, end } = globexBounds(bar.time);
    return { ...bar, time: start, endTime: end };
  });
  return mergeBars([], days, Infinity);
}

/** Moves the forming day to the closed ones once it has ended; true when it did. */
export function closeLiveDay(
  series: Omit<DailySeries, 'volumeCutoff' | 'lastTradeTime'>,
  time: number,
): boolean {
  const day = series.current;
  if (!day || time < candleBounds(dayFrame, day).end) return false;
  series.closed = mergeBars(series.closed, [day]);
  if (series.indicatorHistory)
    series.indicatorHistory = mergeBars(
      series.indicatorHistory,
      [day],
      series.indicatorHistoryLimit ?? historyLimit,
    );
  series.current = undefined;
  series.revision++;
  return true;
}

/**
 * Creates the forming day from the session's minutes, or from the first trade (`price`), so that it does not wait
 * for the next daily history. Without `price` it completes the day from minutes that came later. Only a day made
 * here is completed; one from a history source is left alone.
 */
export function seedLiveDay(
  series: DailySeries,
  minutes: Pick<BarSeries, 'closed' | 'current' | 'sessionMinutes' | 'volumeCutoff' | 'lastTradeTime'>,
  time: number,
  price?: number,
): void {
  const known = series.current;
  const hasPrice = Number.isFinite(price);
  if (known && hasPrice) return;
  const { start, end } = globexBounds(time);
  const lastClosed = series.closed.at(-1);
  if (time < start || time >= end || (lastClosed && lastClosed.time >= start)) return;
  if (known && (known.time !== start || known.observedFrom === undefined)) return;

  const session = barsWithin(minuteHistory(minutes), minutes.current, start, time + 1);
  const first = session.at(0);
  const last = session.at(-1);
  if (!last && (!hasPrice || known)) return;

  const cutoff = countedUntil(minutes, session, time);
  const day: Bar = known ?? {
    time: start,
    endTime: end,
    o: first?.o ?? price!,
    h: first?.h ?? price!,
    l: first?.l ?? price!,
    c: last?.c ?? price!,
    v: 0,
    observedFrom: first?.time ?? time,
  };
  if (first && last) {
    // Minutes from before anything seen so far bring the day's real open.
    if (first.time <= day.observedFrom!) {
      day.o = first.o;
      day.observedFrom = first.time;
    }
    let volume = 0;
    for (const minute of session) {
      trackExtremes(day, minute.h, minute.hTime ?? minute.time);
      trackExtremes(day, minute.l, minute.lTime ?? minute.time);
      volume += minute.v ?? 0;
    }
    day.v = Math.max(day.v ?? 0, volume);
    if (!known || (series.lastTradeTime ?? -Infinity) <= cutoff) day.c = last.c;
  }
  series.current = day;
  series.volumeCutoff = known ? Math.max(series.volumeCutoff ?? -Infinity, cutoff) : cutoff;
  series.lastTradeTime = known ? Math.max(series.lastTradeTime ?? -Infinity, cutoff) : cutoff;
  series.revision++;
}

/** The time through which the session's minutes hold every trade. */
function countedUntil(
  minutes: Pick<BarSeries, 'current' | 'volumeCutoff' | 'lastTradeTime'>,
  session: readonly Bar[],
  time: number,
): number {
  const last = session.at(-1);
  if (!last) return -Infinity;
  if (last !== minutes.current) return Math.min(time, last.time + 59_999);
  const { volumeCutoff = -Infinity, lastTradeTime = -Infinity } = minutes;
  return Math.min(time, Math.max(last.time, volumeCutoff, lastTradeTime));
}
