/*
 * Turns EODHD's economic rows into calendar events and reads the windows of days that supply them.
 * `parseEodhdEconomicEvents` passes each row through `readRow`, which drops those without a type,
 * a mapped country or a usable time, then compares the result with the events already held to keep
 * first-known times. `readEconomicWindow` does the paging on its own and returns raw rows, with a
 * flag when some may be missing.
 */
import type { CalendarEvent, Impact, ReleaseValue } from '../../../calendar-macro/calendar/types';
import { calendarDay, dateText, sessionClock } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import { fieldsOf } from '../../../shell/values/records';
import { dayOf, type Fields, present, textOf } from '../answers';
import type { EodhdQuery } from '../client';

/** A publication as EODHD tells it. */
export interface EodhdEvent extends Omit<CalendarEvent, 'kind' | 'category'> {
  id: string;
  importanceBasis: string;
  period?: unknown;
  comparison?: unknown;
}

/**
 * This map is also the country filter: a row from a country absent here is dropped.
 */
const currencies = new Map([
  ...Object.entries({ US: 'USD', CA: 'CAD', GB: 'GBP', JP: 'JPY', CN: 'CNY' }),
  ...['EU', 'EA', 'DE', 'FR', 'IT', 'ES', 'NL'].map(country => [country, 'EUR'] as const),
]);
/**
 * Tested before `medium`, so a title that matches both is High. The word boundaries keep `fed`
 * from matching "federal".
 */
const high =
  /\b(?:inflation|cpi|consumer price|pce|nonfarm|non farm|payrolls|interest rate|fed|fomc|gdp growth|unemployment rate)\b/i;
const medium =
  /\b(?:pmi|ism|retail sales|jobless|employment|producer price|industrial production|consumer confidence)\b/i;
const pageSize = 1000;

const impactOf = (type: string): Impact =>
  high.test(type) ? 'High' : medium.test(type) ? 'Medium' : 'Unknown';

/**
 * Placeholders for a missing figure become undefined, while 0 stays a real value. Text is trimmed
 * for the test only and returned as it came.
 */
function meaningful(value: unknown): ReleaseValue | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  return typeof value === 'string' && !/^(?:null|n\/a|—)?$/i.test(value.trim()) ? value : undefined;
}

/** The provider's times without an offset are UTC. */
function timing(text: string): Pick<CalendarEvent, 'time' | 'date' | 'allDay' | 'timePrecision'> | undefined {
  if (!dayOf(text.slice(0, 10))) return undefined;
  if (dayOf(text)) return { date: text, allDay: true, timePrecision: 'day' };
  // "2025-01-10 13:30:00" becomes "2025-01-10T13:30:00Z"; other shapes pass unchanged.
  const date = text.replace(/^(.{10}) (\d\d:\d\d:\d\d)$/, '$1T$2Z');
  // A time still without an offset is refused, because `Date.parse` would read it in the machine's
  // own zone.
  const time = /(?:Z|[+-]\d\d:?\d\d)$/.test(date) ? Date.parse(date) : Number.NaN;
  return Number.isFinite(time) ? { time, date, timePrecision: 'second' } : undefined;
}

function readRow(row: Fields, now: number): EodhdEvent[] {
  const { country, comparison, period } = row;
  const type = textOf(row.type)?.trim();
  const currency = currencies.get(String(country));
  const dated = String(row.date).trim();
  const when = timing(dated);
  if (!type || !currency || !when) return [];
  // A day without a time is due from the start of that session date; ISO days compare correctly as
  // text.
  const isDue = when.time === undefined ? dated <= sessionClock(now).date : when.time <= now;
  // A figure given ahead of its due time is withheld.
  const actual = isDue ? meaningful(row.actual) : undefined;
  // "YoY" becomes "y/y", "QoQ" becomes "q/q".
  const compared = textOf(comparison)
    ?.toLowerCase()
    .replace(/([ymq])o\1/, '$1/$1');
  // The id leaves out the figures, so a revised result still finds its held event; a changed date
  // or period makes a new one.
  const event: EodhdEvent = {
    id: JSON.stringify([country, row.type, comparison, period, dated]),
    title: [type, compared, period && `(${period})`].filter(Boolean).join(' '),
    currency,
    // One currency has several countries: a German figure is not one of the whole euro zone.
    country: /^E[AU]$/.test(String(country)) ? 'EZ' : String(country),
    ...when,
    impact: impactOf(type),
    importanceBasis: 'Classement estimé selon le type de publication ; importance non fournie par EODHD',
    source: 'EODHD Economic Events',
    provider: 'EODHD',
    fetchedAt: now,
    knownAt: now,
    forecast: meaningful(row.estimate),
    previous: meaningful(row.previous),
    ...(actual !== undefined && { actual, actualKnownAt: now }),
    period,
    comparison,
  };
  return [present(event)];
}

/** The publications of six currencies in an answer. What `held` already told alike keeps the time when it was first known. */
export function parseEodhdEconomicEvents(
  payload: unknown,
  now = Date.now(),
  held: readonly EodhdEvent[] = [],
): EodhdEvent[] {
  if (!Array.isArray(payload))
    throw new ServiceError('invalid', 'EODHD Économie : format de réponse incompatible.');
  const before = new Map(held.map(event => [event.id, event]));
  // Rows with the same id collapse into one, the last read winning.
  const events = new Map(payload.flatMap(row => readRow(fieldsOf(row), now)).map(event => [event.id, event]));
  return [...events.values()].map(event => {
    const old = before.get(event.id);
    // A new or revised result keeps the fresh times. With an unchanged one, `actualKnownAt` is
    // carried over, and `knownAt` too if forecast and previous also match.
    if (!old || old.actual !== event.actual) return event;
    const isSame = old.forecast === event.forecast && old.previous === event.previous;
    return present({ ...event, actualKnownAt: old.actualKnownAt, ...(isSame && { knownAt: old.knownAt }) });
  });
}

/** The rows between two date values. The route gives two pages at most: a window that fills both is read in halves. */
export async function readEconomicWindow(
  ask: (query: EodhdQuery) => Promise<unknown>,
  start: number,
  end: number,
): Promise<{ rows: unknown[]; truncated: boolean }> {
  const rows: unknown[] = [];
  for (const offset of [0, pageSize]) {
    const page = await ask({ from: dateText(start), to: dateText(end), limit: pageSize, offset });
    if (!Array.isArray(page)) throw new ServiceError('invalid', 'Format Économie EODHD incompatible.');
    rows.push(...page);
    // A short page proves the end of the window, so exactly 2,000 rows count as full and lead to a
    // split.
    if (page.length < pageSize) return { rows, truncated: false };
  }
  // One day can't be halved, so its first two pages are returned as incomplete.
  if (start === end) return { rows, truncated: true };
  // Both bounds are days included in the window, and the split falls on whole days: days 0 to 4
  // become 0 to 2 and 3 to 4. Two days become one and one, so the recursion ends. The rows read so
  // far are dropped, since the halves read them again.
  const middle = start + Math.floor((end - start) / calendarDay / 2) * calendarDay;
  const early = await readEconomicWindow(ask, start, middle);
  const late = await readEconomicWindow(ask, middle + calendarDay, end);
  return { rows: [...early.rows, ...late.rows], truncated: early.truncated || late.truncated };
}
