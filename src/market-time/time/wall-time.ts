import { dateText, hour, inNewYork, sessionClock } from './clock';

/** The date value (00:00 UTC) of a date written YYYY-MM-DD; undefined when the calendar has no such day. */
export function calendarDate(text: string): number | undefined {
  const date = /^\d{4}-\d\d-\d\d$/.test(text) ? Date.parse(`${text}T00:00:00Z`) : Number.NaN;
  return Number.isFinite(date) && dateText(date) === text ? date : undefined;
}

/**
 * The time at which New York clocks show a minute of a date written YYYY-MM-DD; undefined when they skip it or show it
 * twice, because the clocks change.
 */
export function newYorkWallTime(text: string, minute: number): number | undefined {
  const date = calendarDate(text);
  if (date === undefined) return undefined;
  const time = inNewYork(date, minute);
  const shows = (moment: number) => {
    const clock = sessionClock(moment);
    return clock.date === text && clock.minute === minute;
  };
  return shows(time) && !shows(time + hour) ? time : undefined;
}
