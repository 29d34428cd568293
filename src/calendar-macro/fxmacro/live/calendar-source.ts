import { calendarDay } from '../../../market-time/time/clock';
import { originPatterns } from '../../../shell/endpoints';
import { isAllowed } from '../../../shell/net/permission';
import { ServiceError } from '../../../shell/net/service-error';
import type { BulkArea } from '../../../shell/storage/bulk-area';
import { answerRows, cleanText, isDate, isRow, unixTime, utcDate } from '../answer-values';
import type { FxQuery } from '../datasets';
import { asFailure, type FxLoadFailure } from '../failures';
import { createOneRun } from '../one-run';
import { createFxRequests, type FxRequests, readToken } from '../requests';
import { createAnnouncements } from './announcements';
import {
  attachFxReleaseValues,
  type FxNewsItem,
  type FxScheduledEvent,
  hasPress,
  knownCurrencies,
  normalizeFxCalendar,
  normalizeFxPressReleases,
  slugTitle,
} from './calendar-records';
import { FxCalendarStore, mergeListing } from './calendar-store';
import { createEventStream, type EventStream, type StreamMode } from './event-stream';
import { createLiveChecks, type FxCheckResult } from './live-checks';

/** Who asks the calendar for what. */
export interface FxCalendarOptions {
  currencies: readonly string[];
  /** Gives the trader's key; empty for the public access. */
  credential: () => string | Promise<string>;
  signal?: AbortSignal;
  onStatus?(message: string): void;
  /** A publication was confirmed, or there are new press releases. */
  onUpdate?(): void;
}

/** The dates that a load is to bring. */
export interface FxWindowOptions extends FxCalendarOptions {
  from?: string;
  to?: string;
  /** Reads again what is still fresh. */
  force?: boolean;
}

/** What a load of the calendar brought. */
export interface FxCalendarResult {
  /** Currencies read, and currencies that were still fresh. */
  loaded: number;
  cached: number;
  failures: FxLoadFailure[];
  partial: boolean;
  publicMode: boolean;
  message: string;
}

/** How the calendar follows new publications. */
export interface FxCalendarStatus {
  mode: StreamMode;
  connected: boolean;
  message: string;
  lastUpdateAt?: number;
}

/** The scheduled publications of the chosen currencies with their published values, and the central banks' news. */
export interface FxMacroCalendar extends EventStream {
  /** Brings back what stands on the device; runs once. */
  restore(): Promise<void>;
  readEvents(): FxScheduledEvent[];
  readNews(): FxNewsItem[];
  /** Reads a window of dates; while a load runs, it is the answer. Fails only when it is cancelled. */
  load(options: FxWindowOptions): Promise<FxCalendarResult>;
  /** One look for new publications; while one runs, it is the answer. Fails only when it is cancelled. */
  pollUpdates(options: FxCalendarOptions): Promise<FxCheckResult>;
  status(): FxCalendarStatus;
}

/** What the live publications share with the loads. */
export interface CalendarReads {
  store: FxCalendarStore;
  status: FxCalendarStatus;
  requests: FxRequests;
  /** Restores, checks the permission and gives the trader's key, in this order. */
  begin(options: FxCalendarOptions): Promise<string>;
  readPress(
    currency: string,
    token: string,
    signal?: AbortSignal,
    unlessSame?: boolean,
  ): Promise<FxNewsItem[]>;
  /** Takes over the confirmed values of one series, also of publications that no listing has yet. */
  readValues(currency: string, indicator: string, token: string, signal?: AbortSignal): Promise<void>;
}

const second = 1000;
const minute = 60 * second;

/** How long a refusal for too many requests blocks, by what the service says in seconds or as a date. */
function blockFor(asked: number | undefined): number {
  return Math.max(second, asked ?? minute);
}

/** Whether an event's value is to be asked for: a published figure whose moment has come. */
const isDue = ({ time, cancelled, eventType, domain }: FxScheduledEvent) =>
  time !== undefined &&
  time <= Date.now() &&
  !cancelled &&
  domain === 'announcements' &&
  ['', 'release', 'economic', 'data_release'].includes(eventType);

/** Calendar rows for the latest values of a series: its publication may come before the listing that has it. */
function releaseRows(payload: unknown, indicator: string): object[] {
  if (!isRow(payload)) return [];
  const provenance = isRow(payload.provenance) ? payload.provenance : {};
  const now = Date.now();
  return (answerRows(payload) ?? []).flatMap(row => {
    const time = unixTime(row.announcement_datetime);
    const isConfirmed =
      row.publication_time_status === 'confirmed' &&
      row.release_time_assumed !== true &&
      row.release_time_upper_bound !== true;
    if (!time || time > now || time < now - 14 * calendarDay || !isConfirmed) return [];
    return {
      release: indicator,
      name: cleanText(payload.source_series_name) || slugTitle(indicator),
      unit: payload.unit,
      source: payload.source || provenance.publisher,
      source_url: payload.source_url || provenance.publisher_url,
      announcement_datetime: row.announcement_datetime,
      time_announced: true,
      release_time_status: 'confirmed',
    };
  });
}

/** Makes the calendar source; what it knows is kept in a storage area. */
export function createFxMacroCalendar(storage: BulkArea): FxMacroCalendar {
  const store = new FxCalendarStore(storage);
  const status: FxCalendarStatus = { mode: 'rest', connected: false, message: '' };
  const requests = createFxRequests(storage, {
    blocked: 'Quota FXMacroData atteint ; cache et Forex Factory conservés.',
    publicLimit: 'Limite publique FXMacroData atteinte : 100 requêtes/jour.',
    blockFor,
  });
  /** When each window of a currency was last read. */
  const readAt = new Map<string, number>();

  async function begin({ credential, signal }: FxCalendarOptions): Promise<string> {
    await store.restore();
    const granted = await isAllowed({ origins: originPatterns('fxMacroData') }, 'allowed');
    if (!granted)
      throw new ServiceError('rights', 'Connexion FXMacroData : autorise cette source depuis API Data.');
    const token = await readToken(credential);
    signal?.throwIfAborted();
    return token;
  }

  async function readValues(
    currency: string,
    indicator: string,
    token: string,
    signal?: AbortSignal,
  ): Promise<void> {
    const query: FxQuery = {
      limit: 100,
      fields: 'full',
      revisions: 'latest',
      official_only: true,
      value_mode: 'normalized',
    };
    const path = `/v1/announcements/${currency.toLowerCase()}/${indicator}`;
    const payload = await requests.get(path, query, { token, signal });
    if (!answerRows(payload)) throw new ServiceError('invalid', 'Valeurs canoniques FXMacroData invalides.');
    const fetchedAt = Date.now();
    const schedule = store.schedules.get(currency) ?? { events: [], fetchedAt };
    const known = new Set(schedule.events.map(({ canonicalKey }) => canonicalKey));
    const listed = { data: releaseRows(payload, indicator) };
    const unlisted = normalizeFxCalendar(listed, { currency, fetchedAt }).filter(
      ({ canonicalKey }) => !known.has(canonicalKey),
    );
    const events = attachFxReleaseValues([...schedule.events, ...unlisted], payload, {
      currency,
      indicator,
      fetchedAt,
    });
    store.schedules.set(currency, { ...schedule, events });
    await store.save();
  }

  async function readPress(
    currency: string,
    token: string,
    signal?: AbortSignal,
    unlessSame = false,
  ): Promise<FxNewsItem[]> {
    const path = `/v1/press-releases/${currency.toLowerCase()}`;
    const payload = await requests.get(path, { limit: 20, offset: 0 }, { token, signal, unlessSame });
    if (!answerRows(payload)) throw new ServiceError('invalid', 'Communiqués FXMacroData invalides.');
    return normalizeFxPressReleases(payload, { currency });
  }

  /** Reads one currency; notes what fails on the way and fails itself when the others needn't be tried. */
  async function loadCurrency(
    currency: string,
    token: string,
    { from, to }: { from: string; to: string },
    signal: AbortSignal | undefined,
    fail: (error: unknown, indicator?: string) => FxLoadFailure,
  ): Promise<void> {
    const path = `/v1/calendar/${currency.toLowerCase()}`;
    const payload = await requests.get(path, { start_date: from, end_date: to }, { token, signal });
    if (!answerRows(payload)) throw new ServiceError('invalid', 'Calendrier FXMacroData invalide.');
    const fetchedAt = Date.now();
    const listing = normalizeFxCalendar(payload, { currency, fetchedAt });
    const events = mergeListing(store.schedules.get(currency)?.events ?? [], listing, from, to);
    store.schedules.set(currency, { events, fetchedAt, from, to });
    await store.save();
    if (isRow(payload) && payload.history_truncated)
      fail(
        new ServiceError(
          'coverage',
          `${currency} : calendrier passé partiel ; historique de publications distinct.`,
        ),
      );

    for (const indicator of new Set(listing.filter(isDue).map(event => event.indicator)))
      try {
        await readValues(currency, indicator, token, signal);
      } catch (error) {
        const { kind } = fail(error, indicator);
        if (kind === 'rights' || kind === 'quota') break;
      }

    if (hasPress(currency))
      try {
        store.press.set(currency, { news: await readPress(currency, token, signal), fetchedAt: Date.now() });
        await store.save();
      } catch (error) {
        fail(error);
      }
    else
      fail(
        new ServiceError(
          'coverage',
          `${currency} : endpoint de communiqués non déclaré dans le schéma de production ; calendrier conservé.`,
        ),
      );
  }

  async function load(options: FxWindowOptions): Promise<FxCalendarResult> {
    const { currencies, signal, onStatus, force } = options;
    const failures: FxLoadFailure[] = [];
    let token = '';
    let loaded = 0;
    let cached = 0;
    const noteFor = (currency?: string) => (error: unknown, indicator?: string) => {
      signal?.throwIfAborted();
      const failure = asFailure(error, { currency, indicator });
      failures.push(failure);
      return failure;
    };
    try {
      token = await begin(options);
      const now = Date.now();
      const from = isDate(options.from) ? options.from : utcDate(now - calendarDay);
      const to = isDate(options.to) ? options.to : utcDate(now + 7 * calendarDay);
      if (from > to) throw new ServiceError('invalid', 'Période du calendrier FXMacroData invalide.');
      for (const currency of knownCurrencies(currencies)) {
        const fail = noteFor(currency);
        if (!token && currency !== 'USD') {
          fail(new ServiceError('rights', `${currency} : clé FXMacroData requise.`));
          continue;
        }
        const window = `${currency}:${from}:${to}`;
        const age = Date.now() - (readAt.get(window) ?? Number.NEGATIVE_INFINITY);
        if (!force && age >= 0 && age < (token ? minute : 15 * minute)) {
          cached++;
          continue;
        }
        onStatus?.(`Calendrier FXMacroData · ${currency}…`);
        try {
          await loadCurrency(currency, token, { from, to }, signal, fail);
          loaded++;
          readAt.set(window, Date.now());
        } catch (error) {
          const { kind } = fail(error);
          if (kind === 'rights' || kind === 'quota') break;
        }
      }
    } catch (error) {
      noteFor()(error);
    }

    status.lastUpdateAt = Date.now();
    const live = status.connected
      ? 'Publications par flux SSE ; valeurs confirmées par REST. '
      : token
        ? 'Actualisation REST à la demande (cache 1 min). '
        : 'Mode public USD : données retardées de 15 min, cache 15 min. ';
    const told =
      failures.map(({ message }) => message).join(' ') ||
      'Communiqués officiels de banques centrales ; aucun fil d’agence inclus.';
    status.message = `FXMacroData : ${loaded} calendrier(s) chargé(s), ${cached} en cache. ${live}${told}`;
    onStatus?.(status.message);
    return {
      loaded,
      cached,
      failures,
      partial: failures.length > 0,
      publicMode: !token,
      message: status.message,
    };
  }

  const reads: CalendarReads = { store, status, requests, begin, readPress, readValues };
  const announcements = createAnnouncements(reads);
  return {
    ...createEventStream(reads, announcements),
    pollUpdates: createLiveChecks(reads, announcements),
    restore: () => store.restore(),
    readEvents: () => store.readEvents(),
    readNews: () => store.readNews(),
    load: createOneRun(load),
    status: () => ({ ...status }),
  };
}
