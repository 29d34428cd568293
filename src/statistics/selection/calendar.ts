import { calendarDay, trailingMonthStart } from '../../market-time/time/clock';

/** Where a trading date stands in the calendar. Sunday is weekday 0; `yearWeek` is the ISO week of `isoYear`. */
export interface CalendarParts {
  weekday: number;
  day: number;
  month: number;
  monthWeek: number;
  yearWeek: number;
  isoYear: number;
}

/** The calendar parts of a date written YYYY-MM-DD. */
export function calendarParts(date: string): CalendarParts {
  const midnight = new Date(date);
  const weekday = midnight.getUTCDay();
  const day = midnight.getUTCDate();
  const thursday = midnight.getTime() + (4 - (weekday || 7)) * calendarDay;
  const isoYear = new Date(thursday).getUTCFullYear();
  const yearWeek = 1 + Math.floor((thursday - Date.UTC(isoYear, 0, 1)) / (7 * calendarDay));
  return {
    weekday,
    day,
    month: midnight.getUTCMonth() + 1,
    monthWeek: Math.ceil(day / 7),
    yearWeek,
    isoYear,
  };
}

/** Whether a date lies between two others, both included; an empty one sets no limit. */
export const withinDates = (date: string, start = '', end = ''): boolean =>
  date >= start && (!end || date <= end);

/** The length of a window that trails a session: so many sessions, or so many calendar months. */
export interface Horizon {
  sessions?: number;
  months?: number;
}

/** The window that ends at each of some rising dates, as their places. There is none where the dates begin too late. */
export function trailingWindows(
  dates: readonly string[],
  { sessions = 1, months }: Horizon,
): [first: number, last: number][] {
  if (!months) return dates.slice(sessions - 1).map((_, first) => [first, first + sessions - 1]);
  const times = dates.map(date => Date.parse(date));
  const windows: [number, number][] = [];
  let first = 0;
  for (const [last, time] of times.entries()) {
    const boundary = trailingMonthStart(time, months);
    if (times[0] > boundary) continue;
    while (times[first] < boundary) first++;
    windows.push([first, last]);
  }
  return windows;
}
