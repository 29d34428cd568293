/*
 * Turns raw answers of the service into calendar events and news items, and puts published values
 * on events already built. A calendar row becomes an event with a status of scheduled, unannounced
 * time or cancelled; a later pass over a series' values can turn it into a released one. The two
 * meet on the exact millisecond, together with currency and indicator, so an event without a time
 * can't receive a value. Rows that lack what a record needs are dropped without an error, and
 * inputs are left unchanged. The caller may pass `fetchedAt`, which decides what counts as already
 * out.
 */
import { safeLink } from '../../../shell/net/parse-address';
import {
  type AnswerRow,
  answerRows,
  cleanText,
  isDate,
  isNumber,
  isRow,
  plainText,
  seriesUnit,
  stampTime,
  unixTime,
  utcDate,
} from '../answer-values';

/** One scheduled publication and, once the service confirms its release, the published value. */
export interface FxScheduledEvent {
  /**
   * Built from the service's event id, else its event key, else series and moment. Rows of one
   * answer with the same id collapse into one event, so a change to its form changes what counts
   * as a duplicate.
   */
  id: string;
  calendarEventId?: string;
  eventKey?: string;
  title: string;
  currency: string;
  country?: string;
  indicator: string;
  provider: 'FXMacroData';
  source: string;
  publisher?: string;
  sourceNotice?: string;
  sourceAttribution?: string;
  url?: string;
  /** Missing while the service only assumes it. */
  time?: number;
  /**
   * Set to the same value as `time` when the row is read; attaching a release leaves both as they
   * are.
   */
  scheduledTime?: number;
  /**
   * The day the service states, else the UTC day of the announcement timestamp. It also orders the
   * events that have no time.
   */
  date: string;
  allDay: boolean;
  dateOnly: boolean;
  timePrecision: 'day' | 'minute';
  /**
   * False for an all-day event or when the service calls the release time unknown; an attached
   * value sets it to true.
   */
  timingVerified: boolean;
  timeBasis: 'date' | 'schedule' | 'release';
  eventType: string;
  kind: 'Speech' | Impact;
  impact: Impact;
  importanceBasis: string;
  unit?: string;
  period?: string;
  frequency?: string;
  domain: string;
  fetchedAt: number;
  /**
   * The download time at first. With a value attached it becomes the moment the service collected
   * that value, if the row gives one.
   */
  knownAt: number;
  cancelled: boolean;
  status: 'cancelled' | 'time-unannounced' | 'scheduled' | 'released';
  /** The same for the same publication at the same moment. */
  canonicalKey: string;
  /** Numbers; in the schedule of US releases also texts with their unit. */
  actual?: number | string;
  previous?: number | string;
  observationDate?: string;
  valueBasis?: 'canonical-announcement';
  publicationTimeStatus?: 'confirmed';
  actualKnownAt?: number;
  /**
   * When the values were downloaded, which can differ from `fetchedAt`, the download time of the
   * calendar row.
   */
  valuesFetchedAt?: number;
}

type Impact = 'High' | 'Medium' | 'Low' | 'Unknown';

/** One news item of the service: a press release, or a published value. */
export interface FxNewsItem {
  id: string;
  provider: 'FXMacroData';
  source: string;
  publisher?: string;
  sourceNotice?: string;
  headline: string;
  summary?: string;
  link?: string;
  currency: string;
  symbols: string[];
  /** Missing where only the day is known. */
  time?: number;
  /**
   * A UTC day as year, month and day, so two of them can be compared as text.
   */
  articleDate: string;
  timePrecision: 'minute' | 'day';
  timeBasis: 'publication' | 'date' | 'release';
  knownAt: number;
  fetchedAt?: number;
  category: 'macro';
  publicCategory: 'macro';
  licensed: true;
  officialCommunication?: true;
  economicRelease?: true;
  importance?: number;
  importanceBasis?: string;
  tone: 'neutral';
}

/** What an answer is read for. */
export interface RecordOptions {
  currency?: string;
  fetchedAt?: number;
}

/**
 * Gate for the normalizers below: a currency outside this set gives an empty list, not an error.
 */
const supportedCurrencies = new Set(
  'AUD BRL CAD CHF CNH CNY COMM CZK DKK EUR GBP HUF IDR ILS JPY KRW MXN MYR NGN NOK NZD PEN PLN SEK THB TWD USD'.split(
    ' ',
  ),
);
const withoutPress = new Set('CNH CNY COMM KRW MXN MYR THB'.split(' '));

/** Whether the service has a calendar for a currency. */
export const hasCalendar = (currency: string): boolean => supportedCurrencies.has(currency);

/** Whether the service has press releases for a currency. */
export const hasPress = (currency: string): boolean => hasCalendar(currency) && !withoutPress.has(currency);

/** The chosen currencies that the service has a calendar for, each once. */
export function knownCurrencies(currencies: readonly string[]): string[] {
  // Upper case comes before the set, so `usd` and `USD` count as one. The order of first
  // appearance is kept.
  return [...new Set(currencies.map(currency => currency.toUpperCase()))].filter(hasCalendar);
}

/**
 * Currencies not listed here leave `country` undefined on their events.
 */
const countries: Record<string, string> = {
  USD: 'US',
  CAD: 'CA',
  EUR: 'EZ',
  JPY: 'JP',
  CNY: 'CN',
  CNH: 'CN',
  GBP: 'GB',
  AUD: 'AU',
  NZD: 'NZ',
  CHF: 'CH',
};

/** Whether a value can stand for a series in an address. */
export const isSlug = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]+$/.test(value);

/** A readable title made from the name of a series. */
export const slugTitle = (slug: string): string =>
  cleanText(slug)
    .replaceAll('_', ' ')
    .replace(/(^|\s)\S/g, first => first.toUpperCase());

/**
 * The importance named in words wins over the tier, whatever its case: `HIGH` gives High even with
 * tier 3, while an empty name with tier 2 gives Medium.
 */
function impactOf({ event_importance, market_tier }: AnswerRow): Impact {
  const named = ['High', 'Medium', 'Low'].find(
    impact => impact.toLowerCase() === cleanText(event_importance).toLowerCase(),
  );
  const byTier: Record<number, Impact> = { 1: 'High', 2: 'Medium', 3: 'Low' };
  // Tier 0 has no entry, so a missing or non-numeric tier ends as Unknown.
  return (named as Impact | undefined) ?? byTier[isNumber(market_tier) ? market_tier : 0] ?? 'Unknown';
}

/**
 * Builds one event, or gives undefined when the row has no usable series name, no day, or no time
 * although one is claimed. The series name must be a slug because it also serves as the event's
 * indicator, which stands in the address when its values are asked for.
 */
function readEvent(row: AnswerRow, currency: string, fetchedAt: number): FxScheduledEvent | undefined {
  const { release } = row;
  if (!isSlug(release)) return undefined;
  const allDay = row.release_time_assumed === true || row.time_announced === false;
  const announced = unixTime(row.announcement_datetime);
  // An assumed or unannounced time is left out altogether, which sorts the event last and keeps a
  // value from being matched to a guessed moment.
  const time = allDay ? undefined : announced;
  const stated = isDate(row.announcement_date) ? row.announcement_date : undefined;
  // An assumed time still names the day.
  const hasDay = !allDay || row.release_time_assumed === true;
  // The stated date comes first. For a row with an assumed time and no stated date, a timestamp of
  // 6 March 13:30 UTC gives 6 March; with `time_announced` false and no assumed time, the
  // timestamp isn't used and the row is dropped.
  const date = stated ?? (hasDay && announced ? utcDate(announced) : undefined);
  if (!date || (!allDay && !time)) return undefined;

  const calendarEventId = cleanText(row.calendar_event_id) || undefined;
  // Part of `canonicalKey`, and of the id when the service gives none: milliseconds for a timed
  // event, the day for an all-day one.
  const moment = time ?? date;
  const publisher = cleanText(row.source) || undefined;
  const eventType = cleanText(row.event_type);
  const impact = impactOf(row);
  const cancelled = row.cancelled === true || row.status === 'cancelled';
  return {
    id: `fxcalendar:${currency}:${calendarEventId ?? (plainText(row.event_key) || `${release}:${moment}`)}`,
    calendarEventId,
    eventKey: cleanText(row.event_key) || undefined,
    title: cleanText(row.name) || slugTitle(release),
    currency,
    country: countries[currency],
    indicator: release,
    provider: 'FXMacroData',
    source: publisher ? `FXMacroData · ${publisher}` : 'FXMacroData',
    publisher,
    sourceNotice: cleanText(row.source_notice) || undefined,
    sourceAttribution: cleanText(row.source_attribution) || undefined,
    url: safeLink(row.source_url) ?? safeLink(row.schedule_url),
    time,
    scheduledTime: time,
    date,
    allDay,
    dateOnly: allDay,
    timePrecision: allDay ? 'day' : 'minute',
    timingVerified: !allDay && row.release_time_status !== 'unknown',
    timeBasis: allDay ? 'date' : 'schedule',
    eventType,
    kind: eventType.toLowerCase() === 'speech' ? 'Speech' : impact,
    impact,
    importanceBasis: 'Importance classée par FXMacroData',
    unit: cleanText(row.value_unit) || cleanText(row.unit) || undefined,
    period: cleanText(row.reference_period) || undefined,
    frequency: cleanText(row.frequency) || undefined,
    domain: cleanText(row.domain) || 'announcements',
    fetchedAt,
    knownAt: fetchedAt,
    cancelled,
    status: cancelled ? 'cancelled' : allDay ? 'time-unannounced' : 'scheduled',
    canonicalKey: `${currency}:${release}:${moment}`,
  };
}

/**
 * The caller's currency wins over the one in the answer. With neither, the empty text fails
 * `hasCalendar`, so the normalizers return nothing.
 */
const currencyOf = (payload: unknown, { currency }: RecordOptions) =>
  (currency ?? (isRow(payload) ? plainText(payload.currency) : '')).toUpperCase();

/** The scheduled publications of a calendar answer by time, those without a time last. */
export function normalizeFxCalendar(payload: unknown, options: RecordOptions = {}): FxScheduledEvent[] {
  const { fetchedAt = Date.now() } = options;
  const currency = currencyOf(payload, options);
  if (!hasCalendar(currency) || !isNumber(fetchedAt)) return [];
  const events = new Map<string, FxScheduledEvent>();
  for (const row of answerRows(payload) ?? []) {
    const event = readEvent(row, currency, fetchedAt);
    // A repeated id overwrites the earlier row, so the last one in the answer counts.
    if (event) events.set(event.id, event);
  }
  return [...events.values()].sort((a, b) => {
    // One missing time makes the gap infinite and puts that event last. Two missing times give
    // `Infinity - Infinity`, which is NaN and falsy, so the dates decide, as they do for equal
    // times.
    const gap = (a.time ?? Infinity) - (b.time ?? Infinity);
    return gap || (a.date < b.date ? -1 : Number(a.date > b.date));
  });
}

/**
 * Precisions fine enough to match a value to an event's moment; `day`, for one, is refused.
 */
const precise = ['minute', 'second', 'millisecond', 'microsecond', 'exact'];

/** Whether a row's value was released at the very moment that it names, and was known by then. */
function isReleased(row: AnswerRow, fetchedAt: number): boolean {
  const time = unixTime(row.announcement_datetime);
  // A missing collection time doesn't rule the row out; only one later than the download does.
  const collected = stampTime(row.collected_at_iso);
  return (
    isNumber(row.val) &&
    time !== undefined &&
    time <= fetchedAt &&
    row.publication_time_status === 'confirmed' &&
    precise.includes(plainText(row.publication_time_precision)) &&
    row.release_time_assumed !== true &&
    row.release_time_upper_bound !== true &&
    !(collected && collected > fetchedAt)
  );
}

/**
 * Makes units comparable by dropping case, spaces and slashes: `% YoY` and `%yoy` both become
 * `%yoy`.
 */
const compactUnit = (unit: unknown) => cleanText(unit).toLowerCase().replace(/[\s/]/g, '');

/**
 * The events with the values that were published at exactly their moment. What the service forecasts is a model's view
 * and never becomes a consensus.
 */
export function attachFxReleaseValues(
  events: readonly FxScheduledEvent[],
  payload: unknown,
  options: RecordOptions & { indicator?: string } = {},
): FxScheduledEvent[] {
  const { fetchedAt = Date.now() } = options;
  const currency = currencyOf(payload, options);
  const rows = answerRows(payload);
  // An unreadable answer changes nothing, but the caller still gets new objects, as on the normal
  // path.
  if (!rows || !isRow(payload)) return events.map(event => ({ ...event }));
  const indicator = options.indicator ?? payload.indicator;
  const unit = seriesUnit(payload) || undefined;
  const byTime = new Map<number, AnswerRow>();
  for (const row of rows) {
    const time = unixTime(row.announcement_datetime);
    // The first row that passes for a moment is kept and later ones for it are ignored. A row that
    // fails doesn't take the place, so a later confirmed row can still fill it.
    if (time && !byTime.has(time) && isReleased(row, fetchedAt)) byTime.set(time, row);
  }
  return events.map(event => {
    const row = event.time === undefined ? undefined : byTime.get(event.time);
    // Any mismatch leaves the event as it was, including a value it already had. Units are
    // compared only when both sides name one, so a missing unit doesn't block the match.
    if (
      !row ||
      event.currency !== currency ||
      event.indicator !== indicator ||
      event.allDay ||
      event.cancelled ||
      (event.unit && unit && compactUnit(event.unit) !== compactUnit(unit))
    )
      return { ...event };
    const knownAt = stampTime(row.collected_at_iso) ?? fetchedAt;
    // The series' unit replaces the event's, since the value is expressed in it. A previous value
    // already on the event stays when the row has no number for it.
    return {
      ...event,
      actual: row.val as number,
      previous: isNumber(row.previous) ? row.previous : event.previous,
      unit: unit ?? event.unit,
      observationDate: isDate(row.date) ? row.date : undefined,
      valueBasis: 'canonical-announcement',
      timeBasis: 'release',
      timingVerified: true,
      status: 'released',
      publicationTimeStatus: 'confirmed',
      knownAt,
      actualKnownAt: knownAt,
      valuesFetchedAt: fetchedAt,
      url: safeLink(row.release_source_url) ?? safeLink(row.source_url) ?? event.url,
    };
  });
}

/** The press releases of an answer that are out, in its order. */
export function normalizeFxPressReleases(payload: unknown, options: RecordOptions = {}): FxNewsItem[] {
  const { fetchedAt = Date.now() } = options;
  const currency = currencyOf(payload, options);
  if (!hasCalendar(currency) || !isRow(payload)) return [];
  const publisher = cleanText(payload.source) || undefined;
  return (answerRows(payload) ?? []).flatMap(row => {
    const headline = cleanText(row.title);
    const link = safeLink(row.url);
    const time = stampTime(row.date);
    // A full timestamp is reduced to its UTC day; otherwise the raw text must itself be a date,
    // which the next check enforces.
    const articleDate = time === undefined ? row.date : utcDate(time);
    if (!headline || !link || !isDate(articleDate)) return [];
    // With only a day known, the item is out from the start of that UTC day. For a download on 6
    // March at 14:00, `2026-03-06` stays and `2026-03-07` goes, and so does a timestamp of
    // 14:00:01 on 6 March.
    if (time === undefined ? articleDate > utcDate(fetchedAt) : time > fetchedAt) return [];
    const item: FxNewsItem = {
      id: `fxpress:${currency}:${link}`,
      provider: 'FXMacroData',
      source: `FXMacroData · ${publisher ?? 'Banque centrale'}`,
      publisher,
      sourceNotice: cleanText(payload.source_notice) || undefined,
      headline,
      summary: cleanText(row.summary) || undefined,
      link,
      currency,
      symbols: [],
      time,
      articleDate,
      timePrecision: time === undefined ? 'day' : 'minute',
      timeBasis: time === undefined ? 'date' : 'publication',
      knownAt: fetchedAt,
      fetchedAt,
      category: 'macro',
      publicCategory: 'macro',
      licensed: true,
      officialCommunication: true,
      tone: 'neutral',
    };
    return [item];
  });
}
