import { calendarDay, dateText, newYorkDate } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';

/** The date value (UTC midnight) of a text YYYY-MM-DD. */
export const dateValue = (text: string): number => Date.parse(`${text}T00:00:00Z`);

/** The New York date of a time, written YYYY-MM-DD. */
export const newYorkDay = (time: number): string => dateText(newYorkDate(time));

/** The earlier one of two dates written YYYY-MM-DD. */
export const earlierDate = (a: string, b: string): string => [a, b].sort()[0];

/** The Sunday (UTC midnight) that begins the week of a date value. */
const sundayOf = (date: number) => date - new Date(date).getUTCDay() * calendarDay;

/** The calendar week of a time: the UTC midnight of the Sunday that begins its New York week. */
export function calendarWeek(time: number): number {
  return sundayOf(newYorkDate(time));
}

/** The first day of the month that lies so many months after a date's. */
export function monthStart(date: number, months = 0): number {
  const day = new Date(date);
  return Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + months, 1);
}

/** Every month from one date to another, written YYYY-MM. Reversed or invalid dates give none. */
export function historicalMonths(from: string, to: string): string[] {
  const first = calendarDate(from);
  const last = calendarDate(to);
  const months: string[] = [];
  if (first === undefined || last === undefined || first > last) return months;
  for (let start = monthStart(first); start <= last; start = monthStart(start, 1))
    months.push(dateText(start).slice(0, 7));
  return months;
}

/** The periods that the calendar can show. */
export const periodOptions = [
  ['this-week', 'Cette semaine'],
  ['today', 'Aujourd’hui'],
  ['tomorrow', 'Demain'],
  ['yesterday', 'Hier'],
  ['last-week', 'Semaine précédente'],
  ['next-week', 'Semaine prochaine'],
  ['this-month', 'Ce mois-ci'],
  ['last-month', 'Mois précédent'],
  ['next-month', 'Mois prochain'],
] as const;

/** The first and last New York dates of a period. */
export function calendarViewDates(period: string, now: number): { from: string; to: string } {
  const today = newYorkDate(now);
  const offset = period.startsWith('last-') ? -1 : period.startsWith('next-') ? 1 : 0;
  const dates = (first: number, last: number) => ({ from: dateText(first), to: dateText(last) });
  if (period.endsWith('-month'))
    return dates(monthStart(today, offset), monthStart(today, offset + 1) - calendarDay);
  if (period.endsWith('-week')) {
    const sunday = sundayOf(today) + offset * 7 * calendarDay;
    return dates(sunday, sunday + 6 * calendarDay);
  }
  const day = today + (period === 'tomorrow' ? 1 : period === 'yesterday' ? -1 : 0) * calendarDay;
  return dates(day, day);
}
