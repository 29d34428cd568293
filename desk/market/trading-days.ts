import { dateText, globexBounds, globexSession, minute } from '../../src/market-time/time/clock';
import { sessionMinutes } from './day-shape';

/** Dates on which the simulated futures market stays closed. Where no date is written, it trades on every weekday. */
const closedDays = new Set([
  '2026-01-01', // New Year's Day
  '2026-04-03', // Good Friday
  '2026-12-25', // Christmas Day
  '2027-01-01', // New Year's Day
]);

/** Dates on which it closes at 13:00 New York. */
const earlyCloses = new Set([
  '2026-01-19', // Martin Luther King Day
  '2026-02-16', // Presidents' Day
  '2026-05-25', // Memorial Day
  '2026-06-19', // Juneteenth
  '2026-07-03', // Independence Day, kept on the Friday
  '2026-09-07', // Labor Day
  '2026-11-26', // Thanksgiving
  '2026-11-27', // the day after it
  '2026-12-24', // Christmas Eve
]);

const shortenedMinutes = 19 * 60;

/** For how many minutes the market trades on a date, from 18:00 on the evening before. */
export function tradedMinutes(date: number): number {
  const text = dateText(date);
  if (closedDays.has(text)) return 0;
  return earlyCloses.has(text) ? shortenedMinutes : sessionMinutes;
}

/** Whether the market trades at a time. */
export function isTrading(time: number): boolean {
  const { date, open } = globexSession(time);
  return open && time < globexBounds(time).start + tradedMinutes(date) * minute;
}
