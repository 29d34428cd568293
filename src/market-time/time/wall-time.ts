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

/** The New York wall time as a date and time field holds it: 2026-03-06T09:30, or with its seconds. */
export function nyInputTime(time: number, includeSeconds = false): string {
  const clock = sessionClock(time);
  const seconds = Math.floor(time / 1000) - Math.floor(time / 60_000) * 60;
  const parts = [Math.floor(clock.minute / 60), clock.minute % 60, ...(includeSeconds ? [seconds] : [])];
  return `${clock.date}T${parts.map(part => String(part).padStart(2, '0')).join(':')}`;
}

/** The time of a New York wall time in the form of such a field; null when the clocks never show it, or twice. */
export function replayStart(value: string): number | null {
  const [, date, hours, minutes, seconds = '0'] =
    /^(\d{4}-\d\d-\d\d)T([01]\d|2[0-3]):([0-5]\d)(?::([0-5]\d))?$/.exec(value) ?? [];
  const time = date ? newYorkWallTime(date, Number(hours) * 60 + Number(minutes)) : undefined;
  return time === undefined ? null : time + Number(seconds) * 1000;
}

/**
 * Finds the time at which the clocks of a zone show a wall time, written as if it were UTC; undefined when they never do.
 * Nothing for a zone that the platform doesn't know.
 */
export function zoneClock(timeZone: string): ((wall: number) => number | undefined) | undefined {
  let format: Intl.DateTimeFormat;
  try {
    format = new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
  } catch {
    return undefined;
  }
  const shown = (time: number) => {
    const [month, day, year, hours, minutes, seconds] = format.format(time).match(/\d+/g)!.map(Number);
    return Date.UTC(year, month - 1, day, hours, minutes, seconds);
  };
  return wall => {
    let time = wall;
    for (let attempt = 0; attempt < 3 && shown(time) !== wall; attempt++) time += wall - shown(time);
    return shown(time) === wall ? time : undefined;
  };
}
