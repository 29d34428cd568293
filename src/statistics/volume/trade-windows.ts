import { calendarDay, inNewYork, minute } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import type { Horizon } from '../selection/calendar';

const opening = 18 * 60;
const closing = 17 * 60;

/** The date on which a minute of the New York day falls in the session that opens on `date`. */
const dayOf = (date: number, minuteOfDay: number) => (minuteOfDay >= opening ? date : date + calendarDay);

/** Globex doesn't open on Fridays and Saturdays. */
const opensGlobex = (date: number) => new Date(date).getUTCDay() < 5;

function nearestOpening(date: number, step: 1 | -1): number {
  return opensGlobex(date) ? date : nearestOpening(date + step * calendarDay, step);
}

const globexDays = (first: number, last: number): Span => ({
  start: inNewYork(first, opening),
  end: inNewYork(last + calendarDay, closing),
});

/** What of a Globex day is asked for. */
export interface WindowChoice {
  /** The date on which the day opens, written YYYY-MM-DD. */
  date: string;
  /** A named session, in minutes of the New York day; the whole day without one. */
  session?: Span;
  /** The length; everything from the start on without one. */
  minutes?: number;
  /** The start as HH:MM or HH:MM:SS, or empty. */
  time: string;
  /** Given for the live market, whose window ends now at the latest. */
  now?: number;
}

/** The times of a window inside one Globex day; nothing for an invalid date or a start outside it. */
export function volumeStatWindow({ date, session, minutes, time, now }: WindowChoice): Span | undefined {
  const day = Date.parse(date);
  if (!Number.isFinite(day)) return undefined;
  const on = session && dayOf(day, session.start);
  const bounds = session
    ? { start: inNewYork(on!, session.start), end: inNewYork(on!, session.end) }
    : globexDays(day, day);
  const end = Math.min(bounds.end, (now ?? Infinity) + 1);
  const width = (minutes ?? Infinity) * minute;
  if (!time)
    return now === undefined
      ? { start: bounds.start, end: Math.min(end, bounds.start + width) }
      : { start: Math.max(bounds.start, end - width), end };

  const [hours, past, seconds = 0] = time.split(':').map(Number);
  const at = hours * 60 + past;
  const start = inNewYork(dayOf(day, at), at) + seconds * 1000;
  return start >= bounds.start && start < end ? { start, end: Math.min(end, start + width) } : undefined;
}

/** The day before the same day some months later, which a short month may lack. */
function lastOfMonths(date: number, months: number): number {
  const from = new Date(date);
  const [year, month] = [from.getUTCFullYear(), from.getUTCMonth() + months];
  return Math.min(Date.UTC(year, month, from.getUTCDate()), Date.UTC(year, month + 1, 0)) - calendarDay;
}

/** The times of several sessions from a date on, up to `now` where that is given; nothing for an invalid date. */
export function volumeStatHorizon(
  date: string,
  { sessions = 1, months }: Horizon,
  now = Infinity,
): Span | undefined {
  const day = Date.parse(date);
  if (!Number.isFinite(day)) return undefined;
  const first = nearestOpening(day, 1);
  let last = months ? nearestOpening(lastOfMonths(day, months), -1) : first;
  for (let count = 1; count < sessions; count++) last = nearestOpening(last + calendarDay, 1);
  const { start, end } = globexDays(first, last);
  return { start, end: Math.min(end, now + 1) };
}
