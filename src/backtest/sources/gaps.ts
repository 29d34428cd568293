import { firstBarFrom } from '../../market-time/candles/bars';
import {
  calendarDay,
  globexBounds,
  hour,
  isWeekend,
  minute,
  newYorkDate,
} from '../../market-time/time/clock';
import type { SourceBar } from '../types';

/** A stretch of trading hours without a bar. */
export interface Gap {
  from: number;
  to: number;
}

const shortestGap = 10 * minute;

/** Where minutes in rising time are missing within [start, end). A holiday counts too: nothing tells it from a hole. */
export function missingSessions(bars: readonly SourceBar[], start: number, end: number): Gap[] {
  const gaps: Gap[] = [];
  const lastDate = newYorkDate(end - 1) + calendarDay;
  for (let date = newYorkDate(start); date <= lastDate; date += calendarDay) {
    if (isWeekend(date)) continue;
    const session = globexBounds(date + 12 * hour);
    const close = Math.min(end, session.end);
    let from = Math.max(start, session.start);
    for (let index = firstBarFrom(bars, from); from < close; index++) {
      const to = Math.min(bars[index]?.time ?? close, close);
      if (to - from >= shortestGap) gaps.push({ from, to });
      from = to + minute;
    }
  }
  return gaps;
}
