import { alphaVantageJson, alphaVantageText } from '../../calendar-macro/alpha-vantage-client';
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { sessionClock } from '../../market-time/time/clock';
import { isAndroid } from '../../shell/android';
import { originPatterns } from '../../shell/endpoints';
import { withLock } from '../../shell/locks';
import { isAllowed } from '../../shell/net/permission';
import { type AlphaVantageKey, createAlphaVantageKey } from './alpha-vantage-key';
import { parseEarnings } from './earnings-csv';
import { earningsDatabase, readStored, writeStored } from './earnings-database';
import { type EarningsEvent, releaseReference } from './earnings-event';
import { mergeEarnings, replaceWshEarnings } from './merge-earnings';
import { createResultChecks } from './published-results';

const newsBiasSpan = 3 * 3_600_000;
const roster = new Set(ndxConstituents.map(([symbol]) => symbol));

/** A result as the news bias weighs it. */
export interface EarningsNews {
  symbol: string;
  actual?: number;
  consensus?: number;
  source: string;
  /** When it was due at the latest. */
  time: number;
  /** When it was published, where that is known. */
  releaseTime: number | null;
  releaseConsensus: number | null;
  actualKnownAt?: number;
}

/** The earnings calendar of a window; all windows share what is stored. */
export interface Earnings {
  /** Reads the stored calendar, once until another window changes it. */
  loadEarnings(): Promise<readonly EarningsEvent[]>;
  /** The calendar by time. */
  getEarnings(): readonly EarningsEvent[];
  /** "change" tells of the calendar, "credentials" of the Alpha Vantage key. */
  readonly earningsChanges: EventTarget;
  readonly alphaKey: AlphaVantageKey;
  /** The key for every request to Alpha Vantage. */
  alphaVantageCredential(): Promise<string | undefined>;
  /** Puts the rows of the Wall Street Horizon calendar for some days in place of those before; gives their number. */
  importWshEarnings(incoming: readonly EarningsEvent[], start?: string, end?: string): Promise<number>;
  /** Downloads the announcements of the next three months; gives their number. */
  refreshAlphaCalendar(credential: string, signal: AbortSignal): Promise<number>;
  /** The calendar, after a look for results that are due between two dates. */
  loadCalendarEarnings(start?: string, end?: string): Promise<readonly EarningsEvent[]>;
  /** What was due in the last three hours; `refresh` also looks for missing results. */
  earningsForNewsBias(now: number, options?: { refresh?: boolean }): EarningsNews[];
}

/** Announcements of the next three months of the companies in the Nasdaq-100. */
async function alphaCalendar(credential: string, signal: AbortSignal): Promise<EarningsEvent[]> {
  const body = await alphaVantageText(
    { function: 'EARNINGS_CALENDAR', horizon: '3month' },
    { credential, signal, timeout: 20_000 },
  );
  const rows = parseEarnings(body, 'Alpha Vantage').filter(({ symbol }) => roster.has(symbol));
  if (!rows.length) throw new Error('Alpha Vantage n’a renvoyé aucune annonce Nasdaq-100.');
  return rows;
}

/** Opens the earnings calendar of this window. */
export function createEarnings(): Earnings {
  let events: EarningsEvent[] = [];
  let loading: Promise<readonly EarningsEvent[]> | undefined;
  /** The last change couldn't be stored: this window then goes on with what it has. */
  let isUnstored = false;
  const earningsChanges = new EventTarget();
  const tell = (type: 'change' | 'credentials') => earningsChanges.dispatchEvent(new Event(type));
  const channel = globalThis.BroadcastChannel && new BroadcastChannel(earningsDatabase);
  const alphaKey = createAlphaVantageKey(() => channel?.postMessage('alpha'));

  // Reads and changes of all windows follow one another, so that none is lost.
  const alone = <Value>(run: () => Promise<Value>) => withLock(earningsDatabase, run);

  async function readEvents(): Promise<readonly EarningsEvent[]> {
    try {
      const stored = await alone(() => readStored('events'));
      if (Array.isArray(stored)) events = stored;
      isUnstored = false;
      tell('change');
    } catch {}
    return events;
  }
  const loadEarnings = () => (loading ??= readEvents());

  async function change(update: (current: EarningsEvent[], today: string) => EarningsEvent[]): Promise<void> {
    await loadEarnings();
    await alone(async () => {
      const stored = isUnstored ? undefined : await readStored('events').catch(() => undefined);
      events = update(stored ?? events, sessionClock(Date.now()).date);
      try {
        await writeStored('events', events);
        isUnstored = false;
        channel?.postMessage('calendar');
      } catch {
        isUnstored = true;
      }
    });
    tell('change');
  }

  const mergeEvents = (incoming: readonly EarningsEvent[], replaceSource?: string) =>
    change((current, today) => mergeEarnings(current, incoming, today, replaceSource));

  channel?.addEventListener('message', ({ data }) => {
    if (data === 'calendar') loading = readEvents();
    else if (data === 'alpha') tell('credentials');
  });

  const checkResults = createResultChecks({
    async credential() {
      const origins = originPatterns('alphaVantage');
      const isGranted = await isAllowed({ origins }, 'allowed');
      return isGranted ? alphaKey.current() : undefined;
    },
    request: alphaVantageJson,
    events: () => events,
    merge: mergeEvents,
  });
  /** The phone leaves the few requests of a day to the desktop. */
  const refreshPublished: typeof checkResults = async (candidates, now) =>
    isAndroid ? undefined : checkResults(candidates, now);

  return {
    loadEarnings,
    getEarnings: () => events,
    earningsChanges,
    alphaKey,
    alphaVantageCredential: alphaKey.current,

    async importWshEarnings(incoming, start, end) {
      await change((current, today) => replaceWshEarnings(current, incoming, today, start, end));
      return incoming.length;
    },

    async refreshAlphaCalendar(credential, signal) {
      const rows = await alphaCalendar(credential, signal);
      signal.throwIfAborted();
      await mergeEvents(rows, 'Alpha Vantage');
      return rows.length;
    },

    async loadCalendarEarnings(start = '', end = '9999') {
      await loadEarnings();
      const candidates = events.filter(({ date }) => date >= start && date <= end);
      await refreshPublished(candidates, Date.now());
      return events;
    },

    earningsForNewsBias(now, { refresh = true } = {}) {
      const recent = events.filter(event => {
        const reference = event.releaseTime ?? releaseReference(event, true);
        return reference <= now && now - reference <= newsBiasSpan;
      });
      if (refresh) void refreshPublished(recent, now);
      return recent.map(event => ({
        symbol: event.symbol,
        actual: event.actual,
        consensus: event.consensus,
        source: event.releaseSource ?? event.resultSource ?? event.source,
        time: releaseReference(event, true),
        releaseTime: event.releaseTime ?? null,
        releaseConsensus: event.releaseConsensus ?? null,
        actualKnownAt: event.actualKnownAt,
      }));
    },
  };
}
