import { nyCashClose } from '../../../market-time/time/cash-calendar';
import { calendarDay, dateText, inNewYork, newYorkDate, sessionClock } from '../../../market-time/time/clock';

/** One day of the stock market. */
export interface CashSession {
  /** UTC midnight of its New York date. */
  day: number;
  /** The same date, YYYY-MM-DD. */
  date: string;
  start: number;
  end: number;
}

const opening = 9 * 60 + 30;

/** The session of a date; undefined when the stock market stays closed. */
export function cashSessionOf(day: number): CashSession | undefined {
  const date = dateText(day);
  const close = nyCashClose(date, day);
  return close ? { day, date, start: inNewYork(day, opening), end: inNewYork(day, close) } : undefined;
}

/** The session that runs at a time, or the last one before it. */
export function historySession(time: number): CashSession {
  let day = newYorkDate(time);
  if (sessionClock(time).minute < opening) day -= calendarDay;
  let session = cashSessionOf(day);
  while (!session) session = cashSessionOf((day -= calendarDay));
  return session;
}

/** The New York date of a time at which the stock market trades. */
export function finvizHeatmapSessionDate(time = Date.now()): string | undefined {
  const { date, start, end } = historySession(time);
  return time >= start && time < end ? date : undefined;
}
