import { calendarDay, dateText, weekOf } from '../../../market-time/time/clock';
import { monthName } from '../../../shell/formats';
import type { Closing } from '../types';
import { resultOf } from './result';

/** The closings of one trading day: their number, and the results of the long and of the short ones. */
export interface DayRow {
  count: number;
  long: number;
  short: number;
}

/** The result of a day. */
export const dayNet = ({ long, short }: DayRow): number => resultOf({ net: long + short });

/** The days of some closings, in the order in which they first appear. */
export function dayRows(closings: readonly Closing[]): Map<string, DayRow> {
  const days = new Map<string, DayRow>();
  for (const closing of closings) {
    const row = days.get(closing.day) ?? { count: 0, long: 0, short: 0 };
    days.set(closing.day, row);
    row.count++;
    row[closing.direction > 0 ? 'long' : 'short'] += resultOf(closing);
  }
  return days;
}

/** A cell of the calendar; `day` is absent outside the month. */
export interface CalendarDay {
  day?: number;
  key: string;
  net: number;
  count: number;
}

/** A month of results. Only Monday to Friday have cells, but the sums count the weekend too. */
export interface CalendarMonth {
  /** YYYY-MM. */
  key: string;
  label: string;
  total: number;
  weeks: { weekdays: CalendarDay[]; net: number; count: number }[];
}

/** The month some months after another, both YYYY-MM. */
export function shiftMonth(month: string, by: number): string {
  const first = new Date(`${month}-01`);
  return dateText(first.setUTCMonth(first.getUTCMonth() + by)).slice(0, 7);
}

/** Lays the days out in the weeks of a month. */
export function calendarMonth(days: ReadonlyMap<string, DayRow>, month: string): CalendarMonth {
  const first = Date.parse(`${month}-01`);
  const end = Date.parse(`${shiftMonth(month, 1)}-01`);
  function cell(date: number): CalendarDay {
    const key = dateText(date);
    if (date < first || date >= end) return { key, net: 0, count: 0 };
    const row = days.get(key);
    return { day: new Date(date).getUTCDate(), key, net: row ? dayNet(row) : 0, count: row?.count ?? 0 };
  }
  const weeks: CalendarMonth['weeks'] = [];
  let total = 0;
  for (let monday = weekOf(first); monday < end; monday += 7 * calendarDay) {
    const cells = Array.from({ length: 7 }, (_, index) => cell(monday + index * calendarDay));
    const net = resultOf({ net: cells.reduce((sum, day) => sum + day.net, 0) });
    const count = cells.reduce((sum, day) => sum + day.count, 0);
    total += net;
    if (monday + 4 * calendarDay >= first) weeks.push({ weekdays: cells.slice(0, 5), net, count });
  }
  return { key: month, label: monthName(month), total: resultOf({ net: total }), weeks };
}
