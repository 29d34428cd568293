import { calendarDay, isWeekend, weekOf } from './clock';

const regularClose = 16 * 60;
const shortenedClose = 13 * 60;

/** Closures that no rule foretells. */
const listedClosures = new Set(['2012-10-29', '2012-10-30', '2018-12-05', '2025-01-09']);

interface CashCalendar {
  holidays: Set<number>;
  shortened: Set<number>;
  goodFriday: number;
  /** Holidays on which the futures may rest all day, too. */
  restDays: Set<number>;
}

const calendars = new Map<number, CashCalendar>();

function calendarOf(date: number): CashCalendar {
  const year = new Date(date).getUTCFullYear();
  let calendar = calendars.get(year);
  if (!calendar) calendars.set(year, (calendar = cashCalendar(year)));
  return calendar;
}

/**
 * The minute of the New York day at which the stock market closes on a date: 960, or 780 on shortened days; nothing
 * when it does not open. `date` is written YYYY-MM-DD and `civil` is its UTC midnight.
 */
export function nyCashClose(date: string, civil: number): number | undefined {
  if (isWeekend(civil) || listedClosures.has(date)) return undefined;
  const { holidays, shortened } = calendarOf(civil);
  if (holidays.has(civil)) return undefined;
  return shortened.has(civil) ? shortenedClose : regularClose;
}

/** Whether a date is Good Friday. */
export const isGoodFriday = (date: number): boolean => calendarOf(date).goodFriday === date;

/** Whether New Year's Day, Good Friday or Christmas Day is kept on a date: the futures, too, may rest all day. */
export const isRestDay = (date: number): boolean => calendarOf(date).restDays.has(date);

function cashCalendar(year: number): CashCalendar {
  const thanksgiving = nthWeekday(year, 10, 4, 4);
  const firstDay = Date.UTC(year, 0, 1);
  // A New Year's Day on a Saturday is not made up for on the Friday before.
  const newYear = new Date(firstDay).getUTCDay() === 6 ? firstDay : observed(firstDay);
  const goodFriday = easter(year) - 2 * calendarDay;
  const christmas = observed(Date.UTC(year, 11, 25));
  const holidays = new Set([
    newYear,
    nthWeekday(year, 0, 1, 3),
    nthWeekday(year, 1, 1, 3),
    goodFriday,
    // The last Monday of May.
    weekOf(Date.UTC(year, 4, 31)),
    observed(Date.UTC(year, 6, 4)),
    nthWeekday(year, 8, 1, 1),
    thanksgiving,
    christmas,
  ]);
  if (year >= 2022) holidays.add(observed(Date.UTC(year, 5, 19)));
  const shortened = new Set([thanksgiving + calendarDay, Date.UTC(year, 6, 3), Date.UTC(year, 11, 24)]);
  return { holidays, shortened, goodFriday, restDays: new Set([newYear, goodFriday, christmas]) };
}

/** The weekday on which a holiday is kept: the Friday before a Saturday, the Monday after a Sunday. */
function observed(date: number): number {
  const day = new Date(date).getUTCDay();
  if (day === 6) return date - calendarDay;
  return day === 0 ? date + calendarDay : date;
}

/** The date value of the nth weekday (0 is Sunday) of a month; months count from 0. */
export function nthWeekday(year: number, month: number, weekday: number, nth: number): number {
  const first = Date.UTC(year, month, 1);
  return first + (((weekday - new Date(first).getUTCDay() + 7) % 7) + (nth - 1) * 7) * calendarDay;
}

/** Easter Sunday of the Gregorian calendar. */
function easter(year: number): number {
  const a = year % 19;
  const b = Math.floor(year / 100);
  const c = year % 100;
  const d = Math.floor(b / 4);
  const e = b % 4;
  const f = Math.floor((b + 8) / 25);
  const g = Math.floor((b - f + 1) / 3);
  const h = (19 * a + b - d - g + 15) % 30;
  const i = Math.floor(c / 4);
  const k = c % 4;
  const l = (32 + 2 * e + 2 * i - h - k) % 7;
  const m = Math.floor((a + 11 * h + 22 * l) / 451);
  const month = Math.floor((h + l - 7 * m + 114) / 31);
  return Date.UTC(year, month - 1, ((h + l - 7 * m + 114) % 31) + 1);
}
