import { calendarDay } from '../../market-time/time/clock';
import { calendarWeek, newYorkDay } from './dates';
import { announcementName, eventCategory, impactLabels, isSpeech } from './event-names';
import type { CalendarRow, MonthArchive, TimedEvent } from './types';
import { isPublicationValue } from './values';

/** How long older weeks of the weekly feed are kept. */
const retention = 90 * calendarDay;

const isText = (value: unknown): value is string => typeof value === 'string';

/** The time of a date text; NaN unless the text tells its zone. */
export function zonedTime(date: unknown): number {
  return isText(date) && /(Z|[+-]\d\d:\d\d)$/.test(date) ? Date.parse(date) : Number.NaN;
}

const timeOf = (row: CalendarRow) => Date.parse(row.date);

/** No publication lies outside these years, and the calendar can't reckon with every time that a `Date` holds. */
const [earliest, latest] = [Date.UTC(1970, 0, 1), Date.UTC(2200, 0, 1)];

const isCode = (value: unknown) =>
  value === undefined || value === null || isText(value) || typeof value === 'number';

function isCalendarRow(row: Partial<Record<keyof CalendarRow, unknown>> | null): boolean {
  const { title, country, date, impact, source, category, event_type, eventType } = row ?? {};
  const time = zonedTime(date);
  return (
    isText(title) &&
    title.trim() !== '' &&
    isText(country) &&
    time >= earliest &&
    time < latest &&
    isText(impact) &&
    Object.hasOwn(impactLabels, impact) &&
    (source === undefined || isText(source)) &&
    [category, event_type, eventType].every(isCode)
  );
}

/** The rows of an outside list that the calendar can use. The weekly feed has a word of its own for bank holidays. */
export function readCalendarRows(list: unknown): CalendarRow[] {
  if (!Array.isArray(list)) throw new TypeError('Format du calendrier invalide.');
  return list
    .map(row => (row?.impact === 'Holiday' ? { ...row, impact: 'Non-Economic' } : row))
    .filter(isCalendarRow);
}

/** Calendar rows as events, by time; of two rows of one publication the later one counts. */
export function normalizeCalendar(rows: unknown): TimedEvent[] {
  const events = new Map<string, TimedEvent>();
  for (const row of readCalendarRows(rows)) {
    if (/\btentative\b/i.test(row.title)) continue;
    const title = row.title.trim().replace(/\s+/g, ' ');
    const { impact, country: currency, source = 'Forex Factory', actual, forecast, previous } = row;
    events.set(calendarKey(row), {
      time: timeOf(row),
      title,
      currency,
      impact,
      kind: isSpeech(title) ? 'Speech' : impact,
      source,
      allDay: row.allDay === true,
      category: eventCategory(row),
      actual,
      forecast,
      previous,
    });
  }
  return [...events.values()].sort((a, b) => a.time - b.time);
}

const calendarKey = (row: CalendarRow) =>
  JSON.stringify([timeOf(row), announcementName(row.title), row.country]);

/** A newer row over an older one of the same publication: a missing value never erases a known one. */
function combine(older: CalendarRow | undefined, newer: CalendarRow): CalendarRow {
  const value = (field: 'actual' | 'forecast' | 'previous') =>
    isPublicationValue(newer[field]) ? newer[field] : older?.[field];
  return {
    ...older,
    ...newer,
    actual: value('actual'),
    forecast: value('forecast'),
    previous: value('previous'),
  };
}

const byKey = (rows: readonly CalendarRow[]) => new Map(rows.map(row => [calendarKey(row), row]));

/** The rows of the weekly feed completed by those of a page, which win field by field. */
export function mergeWeeklyPublications(
  feed: readonly CalendarRow[],
  page: readonly CalendarRow[],
): CalendarRow[] {
  const rows = byKey(feed);
  for (const row of page) {
    const key = calendarKey(row);
    rows.set(key, combine(rows.get(key), row));
  }
  return [...rows.values()];
}

/** Weekly rows, month pages and official release dates as one list of events. */
export function mergeCalendarSources(
  weekly: readonly CalendarRow[],
  archive: MonthArchive,
  now: number,
): TimedEvent[] {
  const day = (row: CalendarRow) => newYorkDay(timeOf(row));
  // A month page replaces the weekly rows of its days up to the moment when it was read.
  const coveredUntil = new Map<string, number>();
  for (const { checkedAt, rows } of archive.values()) {
    const cutoff = Math.min(now, checkedAt);
    for (const row of rows)
      if (row.source !== 'BLS' && timeOf(row) <= cutoff) coveredUntil.set(day(row), cutoff);
  }
  const current = weekly.filter(row => timeOf(row) > (coveredUntil.get(day(row)) ?? -Infinity));

  const usDays = new Set(weekly.filter(({ country }) => country === 'USD').map(day));
  const scheduledDays = new Set(current.filter(row => timeOf(row) > now).map(day));
  const weeklyRows = byKey(weekly);
  const history = [...archive.values()]
    .flatMap(({ rows }) => rows)
    .filter(row =>
      row.source === 'BLS' ? !usDays.has(day(row)) : timeOf(row) <= now || !scheduledDays.has(day(row)),
    )
    .map(row => {
      const newer = weeklyRows.get(calendarKey(row));
      return newer ? combine(row, newer) : row;
    });
  return normalizeCalendar(mergeWeeklyPublications(current, history));
}

/** The week that most events of a list belong to. */
function mainWeek(events: readonly TimedEvent[]): number | undefined {
  const counts = new Map<number, number>();
  for (const { time } of events) {
    const week = calendarWeek(time);
    counts.set(week, (counts.get(week) ?? 0) + 1);
  }
  const most = Math.max(...counts.values());
  return [...counts].find(([, count]) => count === most)?.[0];
}

/** A new weekly list with the older weeks that are still kept, and with values that it no longer shows. */
export function retainCalendarData(
  previous: readonly CalendarRow[],
  current: readonly CalendarRow[],
  now: number,
): CalendarRow[] {
  const feedWeek = mainWeek(normalizeCalendar(current));
  const exactKey = (row: CalendarRow) => JSON.stringify([timeOf(row), row.title, row.country]);
  const listed = new Set(current.map(exactKey));
  const retained = previous.filter(
    row =>
      timeOf(row) >= now - retention && calendarWeek(timeOf(row)) !== feedWeek && !listed.has(exactKey(row)),
  );
  const known = byKey(previous);
  return [...retained, ...current.map(row => combine(known.get(calendarKey(row)), row))];
}
