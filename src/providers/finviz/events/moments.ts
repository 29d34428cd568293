import { calendarDay, dateText, sessionClock } from '../../../market-time/time/clock';
import { calendarDate, newYorkWallTime } from '../../../market-time/time/wall-time';
import { cleanText, type EventMoment } from './event';

const monthNames = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const two = (value: string | number) => String(value).padStart(2, '0');

/** The two-digit month of an English month name or its beginning. */
export function monthOf(name: string): string | undefined {
  const index = monthNames.indexOf(name.slice(0, 3).toLowerCase());
  return index < 0 ? undefined : two(index + 1);
}

const clock =
  /^\s*T?\s*(\d{1,2}):([0-5]\d)(?::([0-5]\d)(?:\.(\d{1,9}))?)?\s*(?:([ap])m)?\s*(Z|UTC|GMT|E[SD]?T|[+-]\d\d:?\d\d)?\s*$/i;

/** Minutes by which a written zone is ahead of UTC; undefined for New York clocks. */
function zoneOffset(zone = 'ET'): number | undefined {
  const name = zone.toUpperCase();
  if (name === 'ET') return undefined;
  if (name === 'EST') return -300;
  if (name === 'EDT') return -240;
  const [, sign, hours, minutes] = name.match(/^([+-])(\d\d):?(\d\d)$/) ?? [];
  return sign ? Number(`${sign}1`) * (Number(hours) * 60 + Number(minutes)) : 0;
}

/** A clock time on a date; undefined when the text is none, or when New York clocks don't show it exactly once. */
export function reportedTime(date: string, text: string): EventMoment | undefined {
  const [, hours, minutes, seconds, fraction = '', half, zone] = text.match(clock) ?? [];
  const isHalf = half !== undefined;
  if (!hours || (isHalf ? +hours < 1 || +hours > 12 : +hours > 23)) return undefined;
  const hour = isHalf ? (+hours % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : +hours;
  const minute = hour * 60 + +minutes;
  const rest = Number(seconds ?? 0) * 1000 + Number(fraction.slice(0, 3).padEnd(3, '0'));
  const offset = zoneOffset(zone);
  const start = offset === undefined ? newYorkWallTime(date, minute) : utcTime(date, minute - offset);
  if (start === undefined) return undefined;
  const time = start + rest;
  return { date: sessionClock(time).date, time, timePrecision: seconds ? 'second' : 'minute' };
}

function utcTime(text: string, minute: number): number | undefined {
  const date = calendarDate(text);
  return date === undefined ? undefined : date + minute * 60_000;
}

const slots = new Map<string, EventMoment['timing']>([
  ['b', 'bmo'],
  ['bmo', 'bmo'],
  ['before market open', 'bmo'],
  ['before open', 'bmo'],
  ['a', 'amc'],
  ['amc', 'amc'],
  ['after market close', 'amc'],
  ['after close', 'amc'],
  ['d', 'dmt'],
  ['dmt', 'dmt'],
  ['during market hours', 'dmt'],
]);

const isoDate = /^(\d{4}-\d\d-\d\d)(.*)$/;
const exportDate = /^(\d{1,2})\/(\d{1,2})\/(\d{4})(?!\d)(.*)$/;
/** The exports write these two clocks for every company: they name a part of the day, not a time. */
const exportSlots = new Map<string, EventMoment['timing']>([
  ['8:30:00 am', 'bmo'],
  ['4:30:00 pm', 'amc'],
]);
const englishDate = /^([a-z]{3,9})[-\s]+(\d{1,2})(?:(?:,\s*|\s+['’]?|[-/])(\d{4}|\d\d)(?![\d:]))?(.*)$/i;

/** The same day of the year that lies nearest to a moment. */
function nearestDate(monthDay: string, observedAt: number): string | undefined {
  const today = sessionClock(observedAt).date;
  const now = calendarDate(today)!;
  const year = Number(today.slice(0, 4));
  const dates = [year - 1, year, year + 1].flatMap(one => calendarDate(`${one}-${monthDay}`) ?? []);
  const [nearest] = dates.sort((a, b) => Math.abs(a - now) - Math.abs(b - now) || a - b);
  return nearest === undefined ? undefined : dateText(nearest);
}

/** A date as Finviz writes it, with its part of the day or its clock time. Without a year, the nearest one counts. */
export function earningsDate(
  value: string,
  observedAt: number,
  { allowYearless = true } = {},
): EventMoment | undefined {
  const text = cleanText(value);
  let [, date, rest] = text.match(isoDate) ?? ([] as (string | undefined)[]);
  const exported = text.match(exportDate);
  if (exported) {
    date = `${exported[3]}-${two(exported[1])}-${two(exported[2])}`;
    rest = exported[4];
  } else if (!date) {
    const [, name, day, year, more] = text.match(englishDate) ?? [];
    const month = name && monthOf(name);
    if (!month || (!year && !allowYearless)) return undefined;
    const monthDay = `${month}-${two(day)}`;
    date = year ? `${year.padStart(4, '20')}-${monthDay}` : nearestDate(monthDay, observedAt);
    rest = more;
  }
  if (!date || calendarDate(date) === undefined) return undefined;
  const detail = rest!.trim().replace(/^\//, '').trim().toLowerCase();
  const timing = slots.get(detail) ?? (exported && exportSlots.get(detail));
  return timing ? { date, timing } : (reportedTime(date, detail) ?? { date });
}

/** The New York date so many days after a date. */
export function dayAfter(date: string, days: number): string {
  return dateText(calendarDate(date)! + days * calendarDay);
}
