import { slotStart } from '../../market-time/candles/external-chart-history';
import {
  calendarDay,
  globexBounds,
  inNewYork,
  isWeekend,
  minute,
  newYorkDate,
} from '../../market-time/time/clock';
import {
  type EquityHours,
  hoursKey,
  ibkrEquityBounds,
  ibkrEquityExtendedBounds,
  type TradingHours,
} from '../../market-time/time/equity-bounds';
import type { Bar, Frame, Span } from '../../market-time/types';

type Unit = Pick<Frame, 'key' | 'minutes'>;

const cashOpen = 570;
const dayUnit = { key: '1d' };

/** The session of a calendar date (its 00:00 UTC): the futures day, or the regular hours of a stock. */
export function dailyBounds(date: number, equity: boolean, regularHours?: TradingHours): Span | undefined {
  if (isWeekend(date)) return undefined;
  if (!equity) return globexBounds(inNewYork(date, 12 * 60));
  const first = regularHours?.[hoursKey(date)]?.[0];
  const open = Array.isArray(first) && Number.isInteger(first[0]) ? first[0] : cashOpen;
  return ibkrEquityBounds(dayUnit, inNewYork(date, Math.max(cashOpen, open)), regularHours);
}

/** The end of the latest daily session that had ended by a time, within a week. */
export function ibkrDailyCutoff(
  now: number,
  equity: boolean,
  regularHours?: TradingHours,
): number | undefined {
  const today = newYorkDate(now);
  for (let back = 0; back < 8; back++) {
    const session = dailyBounds(today - back * calendarDay, equity, regularHours);
    if (session && session.end <= now) return session.end;
  }
  return undefined;
}

/** What tells the sessions of an instrument's candles. */
export interface ChartBarSessions extends EquityHours {
  equity: boolean;
  /** Candles of the hours around the regular session count, too. */
  extended?: boolean;
}

/** Gives a relay's candles, which come in rising time, their ends; only those that had closed by `before` stay. */
export function closedIbkrChartBars(
  rows: readonly Bar[],
  frame: Unit,
  before: number,
  { equity, extended, regularHours, extendedHours }: ChartBarSessions,
): Bar[] {
  const isDaily = frame.key === '1d';
  const sessionOf = (time: number): Span | undefined => {
    if (isDaily) return dailyBounds(slotStart(time, calendarDay), equity, regularHours);
    if (!equity) return globexBounds(time);
    return extended
      ? ibkrEquityExtendedBounds(frame, time, { regularHours, extendedHours })
      : ibkrEquityBounds(dayUnit, time, regularHours);
  };
  return rows.flatMap((row, index) => {
    const session = sessionOf(row.time);
    if (!session) return [];
    const next = rows[index + 1]?.time ?? Number.POSITIVE_INFINITY;
    const endTime = isDaily
      ? session.end
      : Math.min(session.end, row.time + (frame.minutes ?? 0) * minute, next);
    const time = isDaily ? session.start : row.time;
    return endTime <= before && endTime > row.time ? [{ ...row, time, endTime }] : [];
  });
}
