import { calendarParts, withinDates } from '../selection/calendar';
import { twoDigits } from '../selection/choices';
import type { PerformanceDay } from './periods';

/** The first and the last trading day of a stretch. */
export interface DayRange {
  first: PerformanceDay;
  last: PerformanceDay;
}

/** A week with its five days or a year with its twelve months; a cell without a session is absent. */
export interface CalendarRow extends DayRange {
  label: string;
  cells: (DayRange | undefined)[];
}

function addToCalendar(
  rows: Map<string, CalendarRow>,
  label: string,
  [cell, cells]: [place: number, count: number],
  day: PerformanceDay,
): void {
  const row = rows.get(label) ?? { label, first: day, last: day, cells: Array(cells).fill(undefined) };
  row.cells[cell] = { first: row.cells[cell]?.first ?? day, last: day };
  row.last = day;
  rows.set(label, row);
}

/** The rising days between two dates, Monday to Friday, by ISO week and by year; newest first. */
export function calendarResults(
  days: readonly PerformanceDay[],
  from = '',
  to = '',
): Record<'weeks' | 'years', CalendarRow[]> {
  const weeks = new Map<string, CalendarRow>();
  const years = new Map<string, CalendarRow>();
  for (const day of days) {
    const { weekday, month, yearWeek, isoYear } = calendarParts(day.date);
    if (weekday < 1 || weekday > 5 || !withinDates(day.date, from, to)) continue;
    addToCalendar(weeks, `S${twoDigits(yearWeek)} · ${isoYear}`, [weekday - 1, 5], day);
    addToCalendar(years, day.date.slice(0, 4), [month - 1, 12], day);
  }
  return { weeks: [...weeks.values()].reverse(), years: [...years.values()].reverse() };
}
