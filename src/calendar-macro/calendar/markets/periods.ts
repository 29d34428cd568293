import { calendarDay, dateText, weekOf } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import { monthStart } from '../dates';

/** How much of the agenda is shown. */
export type AgendaView = 'day' | 'week' | 'month';

/** The views in the order of their tabs. */
export const agendaViews: readonly AgendaView[] = ['day', 'week', 'month'];

function read(date: string): number {
  const value = calendarDate(date);
  if (value === undefined) throw new Error('Date du calendrier invalide.');
  return value;
}

/** The New York dates that a view shows around a date: `end` is the first one after them. */
export function calendarPeriod(date: string, view: AgendaView): { start: string; end: string } {
  const day = read(date);
  const start = view === 'day' ? day : view === 'week' ? weekOf(day) : monthStart(day);
  const end = view === 'month' ? monthStart(day, 1) : start + (view === 'day' ? 1 : 7) * calendarDay;
  return { start: dateText(start), end: dateText(end) };
}

/** The date to go to for the next (1) or the previous (-1) day, week or month. */
export function shiftCalendarDate(date: string, view: AgendaView, direction: 1 | -1): string {
  const day = read(date);
  if (view === 'month') return dateText(monthStart(day, direction));
  return dateText(day + direction * (view === 'day' ? 1 : 7) * calendarDay);
}

/** The last date of a period. */
export const lastDay = (end: string): string => dateText(read(end) - calendarDay);
