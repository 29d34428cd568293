import {
  calendarDay,
  dateText,
  globexSession,
  hour,
  sessionClock,
  trailingMonthStart,
} from '../../../market-time/time/clock';
import type { Closing } from '../types';

/** The trading day of a time, YYYY-MM-DD. */
export const dayKey = (time: number): string => dateText(globexSession(time).date);

function earliestDay(period: string, anchor: number): string {
  const { date } = globexSession(anchor);
  if (period === 'month') return dateText(trailingMonthStart(date) - calendarDay);
  return /^[1-9]\d*$/.test(period) ? dateText(date - (Number(period) - 1) * calendarDay) : '';
}

/** The test of a quick period that ends at `anchor`: "hour", "month" or a number of days; any other keeps all. */
export function quickPeriod(period: string, anchor: number): (time: number, day: string) => boolean {
  const earliest = earliestDay(period, anchor);
  return (time, day) => day >= earliest && (period !== 'hour' || time >= anchor - hour);
}

/** The closings of a quick period, which ends at the latest of them, and of one New York hour of exit. */
export function replayPeriodTrades<Row extends Closing>(
  closings: readonly Row[],
  period: string,
  exitHour: string,
): Row[] {
  const anchor = closings.reduce((latest, { exit }) => Math.max(latest, exit.time), -Infinity);
  if (!Number.isFinite(anchor)) return [];
  const inPeriod = quickPeriod(period, anchor);
  return closings.filter(
    ({ exit, day }) =>
      inPeriod(exit.time, day) &&
      (!exitHour || Math.floor(sessionClock(exit.time).minute / 60) === Number(exitHour)),
  );
}
