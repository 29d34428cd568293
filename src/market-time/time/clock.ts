import { firstBarFrom } from '../candles/bars';
import type { Bar, Frame, Span } from '../types';

/** One calendar day in ms. Arithmetic on date values moves by whole multiples of it. */
export const calendarDay = 86_400_000;

/** One hour in ms. */
export const hour = 3_600_000;

/** One minute in ms. */
export const minute = 60_000;
/** For the functions below that name a minute of the day. */
const minuteLength = minute;

/** The New York wall clock at a time. */
export interface SessionClockReading {
  /** New York date, written YYYY-MM-DD. */
  date: string;
  /** Minute of the New York day, 0 to 1439. */
  minute: number;
}

/** The futures trading day of a time. */
export interface GlobexTradingDay {
  /** Date value (00:00 UTC) of the New York date on which the day closes at 17:00. */
  date: number;
  /** False in the daily break and over the weekend. */
  open: boolean;
}

const marketClock = new Intl.DateTimeFormat('en-US', {
  timeZone: 'America/New_York',
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

// The platform formatter costs microseconds, and the clock is read for nearly every bar of decades. New York changes
// its offset only at whole UTC hours and at least two months apart, so one reading holds for the hour, and for all four
// weeks or the whole day when both ends agree.
const spans = [28 * calendarDay, calendarDay, hour].map(length => ({
  length,
  known: new Map<number, number | undefined>(),
}));

function readOffset(start: number): number {
  const part: Record<string, string> = {};
  for (const { type, value } of marketClock.formatToParts(start)) part[type] = value;
  return Date.UTC(+part.year, +part.month - 1, +part.day, +part.hour, +part.minute) - start;
}

/** The span that answered last: mostly it answers the next question, too. */
const latest = { start: Number.NaN, end: Number.NaN, offset: 0 };

function offsetAt(time: number): number {
  if (time >= latest.start && time < latest.end) return latest.offset;
  for (const { length, known } of spans) {
    const index = Math.floor(time / length);
    const start = index * length;
    let offset = known.get(index);
    if (offset === undefined && !known.has(index)) {
      const first = readOffset(start);
      if (length === hour || first === readOffset(start + length - hour)) offset = first;
      known.set(index, offset);
    }
    if (offset === undefined) continue;
    latest.start = start;
    latest.end = start + length;
    latest.offset = offset;
    break;
  }
  return latest.offset;
}

/** New York wall time written as if it were UTC: its UTC fields are those of the New York clock. */
function wallTime(time: number): number {
  return time + offsetAt(time);
}

const startOfDay = (wall: number) => Math.floor(wall / calendarDay) * calendarDay;
const minuteOfWall = (wall: number) => Math.floor((wall - startOfDay(wall)) / minuteLength);
const weekday = (date: number) => new Date(date).getUTCDay();

const dateTexts = new Map<number, string>();

/** The text YYYY-MM-DD of a date value. */
export function dateText(date: number): string {
  let text = dateTexts.get(date);
  if (text === undefined) dateTexts.set(date, (text = new Date(date).toISOString().slice(0, 10)));
  return text;
}

/** The New York wall clock at a time. Fails with a range error when the time is not a finite number. */
export function sessionClock(time: number): SessionClockReading {
  const wall = wallTime(time);
  return { date: dateText(startOfDay(wall)), minute: minuteOfWall(wall) };
}

/** The date value of the New York date of a time. */
export function newYorkDate(time: number): number {
  return startOfDay(wallTime(time));
}

/**
 * The time of a minute of a New York day; 1440 is the next midnight. A minute that happens twice gives its first
 * occurrence, one that the clocks skip is read on standard time.
 */
export function inNewYork(day: number, minute: number): number {
  const daylight = day + (minute + 240) * minuteLength;
  return minuteOfWall(wallTime(daylight)) === minute % 1440 ? daylight : daylight + hour;
}

const globexOpen = 18 * 60;
const globexClose = 17 * 60;

/** The futures trading day of a time; the weekend closure belongs to the Friday before it. */
export function globexSession(time: number): GlobexTradingDay {
  const wall = wallTime(time);
  const date = startOfDay(wall);
  const minute = minuteOfWall(wall);
  const day = weekday(date);
  if (day === 6) return { date: date - calendarDay, open: false };
  if (day === 0 && minute < globexOpen) return { date: date - 2 * calendarDay, open: false };
  if (day === 5 && minute >= globexClose) return { date, open: false };
  return {
    date: minute < globexOpen ? date : date + calendarDay,
    open: minute < globexClose || minute >= globexOpen,
  };
}

/**
 * From 18:00 New York before a trading date to 17:00 on it. In the break and at weekends this is the day that has
 * just closed: test `time < end` to know whether a time lies inside.
 */
export function globexBounds(time: number): Span {
  const { date } = globexSession(time);
  return { start: inNewYork(date - calendarDay, globexOpen), end: inNewYork(date, globexClose) };
}

/** The futures open that follows a 17:00 close. */
export function globexStartAfterClose(close: number): number {
  const date = newYorkDate(close);
  return inNewYork(weekday(date) === 5 ? date + 2 * calendarDay : date, globexOpen);
}

const dailyBounds = new WeakMap<Pick<Bar, 'time'>, Span>();

/** The span of a bar: its known end, else the length of its unit, else its trading day. */
export function candleBounds(
  frame: Pick<Frame, 'key' | 'minutes'>,
  bar: Pick<Bar, 'time' | 'endTime'>,
): Span {
  if (frame.key !== 'tick' && Number.isFinite(bar.endTime)) return { start: bar.time, end: bar.endTime! };
  if (frame.key !== '1d') return { start: bar.time, end: bar.time + (frame.minutes ?? NaN) * minuteLength };
  let bounds = dailyBounds.get(bar);
  if (!bounds) dailyBounds.set(bar, (bounds = globexBounds(bar.time)));
  return bounds;
}

/**
 * The end of a bar of any unit. For a 100-tick bar that is the time of its latest trade, which still belongs to
 * it; every other end is exclusive. A bar without a unit has no other end than the one that it names.
 */
export function barEnd(
  frame: Pick<Frame, 'key' | 'minutes'> | undefined,
  bar: Pick<Bar, 'time' | 'endTime'>,
): number {
  return !frame || frame.key === 'tick' ? (bar.endTime ?? bar.time) : candleBounds(frame, bar).end;
}

/** The first time after a bar of any unit. */
export function barEndExclusive(
  frame: Pick<Frame, 'key' | 'minutes'>,
  bar: Pick<Bar, 'time' | 'endTime'>,
): number {
  return frame.key === 'tick' ? barEnd(frame, bar) + 1 : barEnd(frame, bar);
}

/**
 * For each of some rising times, the place of the last bar that had ended by then; -1 before the first one. The search
 * stops at a bar whose end is unknown.
 */
export function lastEnded(
  frame: Pick<Frame, 'key' | 'minutes'>,
  bars: readonly Pick<Bar, 'time' | 'endTime'>[],
  times: readonly number[],
): number[] {
  const hasEnded = (place: number, time: number) => barEnd(frame, bars[place]) <= time;
  let next = firstBarFrom(bars, times[0]);
  while (next > 0 && !hasEnded(next - 1, times[0])) next--;
  return times.map(time => {
    while (next < bars.length && hasEnded(next, time)) next++;
    return next - 1;
  });
}

/** The trading week (key "1w") or, for any other key, the trading month that holds a time. */
export function calendarCandleBounds(key: string, time: number): Span {
  const { date } = globexSession(time);
  let first: number;
  let last: number;
  if (key === '1w') {
    first = weekOf(date);
    last = first + 4 * calendarDay;
  } else {
    first = monthStart(date);
    last = monthStart(date, 1) - calendarDay;
    while (isWeekend(first)) first += calendarDay;
    while (isWeekend(last)) last -= calendarDay;
  }
  return { start: inNewYork(first - calendarDay, globexOpen), end: inNewYork(last, globexClose) };
}

/** Whether a date is a Saturday or a Sunday. */
export const isWeekend = (date: number): boolean => weekday(date) % 6 === 0;

/** The first day of a date's month, or of the month so many months after it. */
function monthStart(date: number, months = 0): number {
  const day = new Date(date);
  return Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + months, 1);
}

/** The date value of a time's trading date. Unlike `globexSession` it leaves the weekend unfolded. */
export function tradingDate(time: number): number {
  const wall = wallTime(time);
  return startOfDay(wall) + (minuteOfWall(wall) >= globexOpen ? calendarDay : 0);
}

const barTradingDates = new WeakMap<Pick<Bar, 'time'>, number>();

/** The trading date of a bar, remembered with the bar. */
export function barTradingDate(bar: Pick<Bar, 'time'>): number {
  let date = barTradingDates.get(bar);
  if (date === undefined) barTradingDates.set(bar, (date = tradingDate(bar.time)));
  return date;
}

/** The Monday of a date's week; a Sunday belongs to the Monday six days before. */
export function weekOf(date: number): number {
  return date - ((weekday(date) + 6) % 7) * calendarDay;
}

const fortnight = 14 * calendarDay;
const firstFortnight = Date.UTC(1970, 0, 5);

/** The first date of the week, month or fortnight that holds a date. */
export function fixedPeriodStart(frame: Pick<Frame, 'week' | 'period'>, date: number): number {
  if (frame.week) return weekOf(date);
  if (frame.period === 'month') return monthStart(date);
  return firstFortnight + Math.floor((date - firstFortnight) / fortnight) * fortnight;
}

/** The day after the same day one month (or more) earlier: the first date of a trailing window. */
export function trailingMonthStart(date: number, months = 1): number {
  const target = new Date(monthStart(date, -months));
  const days = new Date(monthStart(date, 1 - months) - calendarDay).getUTCDate();
  return target.getTime() + Math.min(new Date(date).getUTCDate(), days) * calendarDay;
}
