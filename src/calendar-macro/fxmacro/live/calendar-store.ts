import { withLock } from '../../../shell/locks';
import { safeLink } from '../../../shell/net/parse-address';
import type { BulkArea } from '../../../shell/storage/bulk-area';
import { fieldsOf } from '../../../shell/values/records';
import { cleanText, isDate, isNumber, isRow, isToken } from '../answer-values';
import { type FxNewsItem, type FxScheduledEvent, hasCalendar, isSlug } from './calendar-records';

/** The publications of one currency. */
export interface FxSchedule {
  events: FxScheduledEvent[];
  fetchedAt: number;
  /** The window last read. */
  from?: string;
  to?: string;
}

/** The press releases of one currency. */
export interface FxPress {
  news: FxNewsItem[];
  fetchedAt: number;
}

const fxMacroCalendarCacheKey = 'fxMacroCalendarV1';

const isPast = (time: unknown, now: number): time is number => isNumber(time) && time <= now;

/** A value that the service confirmed at its release. */
function hasConfirmedValue(event: FxScheduledEvent, now: number): boolean {
  return (
    isNumber(event.actual) &&
    !event.allDay &&
    isPast(event.time, now) &&
    isPast(event.actualKnownAt, now) &&
    isPast(event.valuesFetchedAt, now) &&
    event.valueBasis === 'canonical-announcement' &&
    event.timeBasis === 'release' &&
    event.publicationTimeStatus === 'confirmed' &&
    event.timingVerified === true
  );
}

function withoutValue({ actual, previous, ...event }: FxScheduledEvent): FxScheduledEvent {
  return { ...event, status: 'scheduled' };
}

function restoreEvent(stored: unknown, currency: string, now: number): FxScheduledEvent | undefined {
  if (!isRow(stored)) return undefined;
  const { forecast, consensus, ...rest } = stored;
  const event = rest as unknown as FxScheduledEvent;
  const usable =
    event.provider === 'FXMacroData' &&
    event.currency === currency &&
    cleanText(event.title) &&
    isSlug(event.indicator) &&
    isDate(event.date) &&
    isPast(event.knownAt, now) &&
    isPast(event.fetchedAt, now) &&
    (event.allDay ? event.time === undefined : isNumber(event.time));
  if (!usable) return undefined;
  return event.actual === undefined || hasConfirmedValue(event, now) ? event : withoutValue(event);
}

function isUsableNews(stored: unknown, now: number): stored is FxNewsItem {
  if (!isRow(stored) || stored.provider !== 'FXMacroData') return false;
  const isDated = stored.timePrecision === 'day' && isDate(stored.articleDate);
  return Boolean(
    cleanText(stored.headline) &&
      safeLink(stored.link) &&
      isPast(stored.knownAt, now) &&
      (isDated || isPast(stored.time, now)),
  );
}

const pairs = (stored: unknown): [unknown, unknown][] =>
  Array.isArray(stored) ? stored.filter(pair => Array.isArray(pair) && pair.length === 2) : [];

const importanceOf: Record<string, number> = { High: 90, Medium: 60, Low: 30 };

/** The news that a published value makes. */
function releaseNews(event: FxScheduledEvent): FxNewsItem {
  const { currency, title, actual, unit, time, date, knownAt } = event;
  return {
    id: `fxrelease:${event.canonicalKey}`,
    provider: 'FXMacroData',
    source: event.source,
    publisher: event.publisher,
    headline: `${currency} · ${title} : ${actual}${unit ? ` ${unit}` : ''}`,
    time,
    timePrecision: 'minute',
    timeBasis: 'release',
    knownAt,
    articleDate: date,
    currency,
    symbols: [],
    category: 'macro',
    publicCategory: 'macro',
    licensed: true,
    importance: importanceOf[event.impact],
    importanceBasis: event.importanceBasis,
    link: event.url,
    tone: 'neutral',
    economicRelease: true,
  };
}

/**
 * A new listing of a window over what was known. A published value survives only for the very same publication:
 * one that moved by a minute is another.
 */
export function mergeListing(
  previous: readonly FxScheduledEvent[],
  listing: readonly FxScheduledEvent[],
  from: string,
  to: string,
): FxScheduledEvent[] {
  const released = new Map(
    previous.filter(({ status }) => status === 'released').map(event => [event.canonicalKey, event]),
  );
  const outside = previous.filter(({ date }) => date < from || date > to);
  const merged = listing.map((event): FxScheduledEvent => {
    const known = event.cancelled ? undefined : released.get(event.canonicalKey);
    if (!known) return event;
    const { actual, previous, knownAt, actualKnownAt, valuesFetchedAt, timeBasis } = known;
    return {
      ...known,
      ...event,
      unit: event.unit ?? known.unit,
      url: event.url ?? known.url,
      actual,
      previous,
      knownAt,
      actualKnownAt,
      valuesFetchedAt,
      timeBasis,
      status: 'released',
    };
  });
  return [...outside, ...merged];
}

/** The publications and press releases known to this window, kept on the device. */
export class FxCalendarStore {
  readonly schedules = new Map<string, FxSchedule>();
  readonly press = new Map<string, FxPress>();
  /** The last confirmed publication of the event stream, before the first that isn't. */
  lastEventId = '';
  /** Where the change feed was read to, by the currencies asked for. */
  readonly cursors = new Map<string, string>();
  private readonly storage: BulkArea;
  /** The entries as they were last read or written: another one was changed here since. */
  private known = new Map<string, unknown>();
  private restored?: Promise<void>;

  constructor(storage: BulkArea) {
    this.storage = storage;
  }

  /** Brings back what stands on the device; runs once. */
  restore(): Promise<void> {
    this.restored ??= this.readStorage().then(() => this.noteKnown());
    return this.restored;
  }

  private async readStorage(): Promise<void> {
    const stored = (await this.storage.get(fxMacroCalendarCacheKey))[fxMacroCalendarCacheKey];
    if (!isRow(stored)) return;
    const now = Date.now();
    const entries = (list: unknown) =>
      pairs(list).flatMap(([currency, entry]) =>
        typeof currency === 'string' && hasCalendar(currency) && isRow(entry) && isPast(entry.fetchedAt, now)
          ? [{ currency, entry, fetchedAt: entry.fetchedAt }]
          : [],
      );
    for (const { currency, entry, fetchedAt } of entries(stored.schedules)) {
      if (!Array.isArray(entry.events)) continue;
      const events = entry.events.flatMap(event => restoreEvent(event, currency, now) ?? []);
      this.schedules.set(currency, { ...(entry as unknown as FxSchedule), events, fetchedAt });
    }
    for (const { currency, entry, fetchedAt } of entries(stored.press))
      if (Array.isArray(entry.news))
        this.press.set(currency, { news: entry.news.filter(item => isUsableNews(item, now)), fetchedAt });
    if (isToken(stored.lastEventId, 999)) this.lastEventId = stored.lastEventId;
    for (const [scope, cursor] of pairs(stored.changesCursors))
      if (typeof scope === 'string' && /^[A-Z,]+$/.test(scope) && isToken(cursor, 4096))
        this.cursors.set(scope, cursor);
  }

  private lists(): Record<string, ReadonlyMap<string, unknown>> {
    return { schedules: this.schedules, press: this.press, changesCursors: this.cursors };
  }

  private noteKnown(): void {
    this.known = new Map(
      Object.entries(this.lists()).flatMap(([name, list]) =>
        Array.from(list, ([entry, value]) => [`${name} ${entry}`, value]),
      ),
    );
  }

  /**
   * Writes what has changed here over what stands there by now: other windows write, too. What can't be written serves
   * this window all the same.
   */
  save(): Promise<void> {
    return withLock(fxMacroCalendarCacheKey, async () => {
      const stored = fieldsOf((await this.storage.get(fxMacroCalendarCacheKey))[fxMacroCalendarCacheKey]);
      const lists = Object.entries(this.lists()).map(([name, list]) => {
        const changed = [...list].filter(([entry, value]) => this.known.get(`${name} ${entry}`) !== value);
        return [name, [...new Map([...list, ...pairs(stored[name]), ...changed])]];
      });
      this.noteKnown();
      const record = { ...Object.fromEntries(lists), lastEventId: this.lastEventId };
      await this.storage.set({ [fxMacroCalendarCacheKey]: record });
    }).catch(() => {});
  }

  /** Copies of all publications; a value is shown only once its moment has come. */
  readEvents(): FxScheduledEvent[] {
    const now = Date.now();
    const isEarly = ({ time = now, knownAt }: FxScheduledEvent) => time > now || knownAt > now;
    return [...this.schedules.values()].flatMap(({ events }) =>
      events.map(event =>
        event.actual !== undefined && isEarly(event) ? withoutValue(event) : { ...event },
      ),
    );
  }

  /** Copies of the press releases, then what the published values tell. */
  readNews(): FxNewsItem[] {
    const now = Date.now();
    const press = [...this.press.values()].flatMap(({ news }) =>
      news.filter(({ knownAt }) => knownAt <= now),
    );
    const releases = this.readEvents().filter(
      ({ cancelled, status, actual, time }) =>
        !cancelled && status === 'released' && isNumber(actual) && isPast(time, now),
    );
    return [...press.map(item => ({ ...item, symbols: [...item.symbols] })), ...releases.map(releaseNews)];
  }
}
