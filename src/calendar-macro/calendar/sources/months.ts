import { pause } from '../../../shell/abortable';
import type { StorageArea } from '../../../shell/host';
import { newYorkDay } from '../dates';
import { readCalendarRows } from '../rows';
import type { CalendarRow, MonthArchive, MonthEntry } from '../types';
import { archivedBls } from './bls-archive';
import {
  canReadForexFactoryPages,
  loadForexFactoryMonth,
  readForexFactoryCalendarFile,
} from './forex-factory';
import { createSharedLoads } from './shared-loads';
import { CalendarSourceError } from './source-error';

const second = 1000;
const hour = 3600 * second;
const pageSpacing = 1.5 * second;
const refusalPause = 60 * second;
const failureMemory = 600 * second;
/** The site's answers to a reader that asks too much. */
const refusals = [401, 403, 429, 503];

const isOfficial = ({ source }: CalendarRow) => source === 'BLS';
const storageKey = (month: string) => `economicCalendarForexFactoryMonth:${month}`;

/** Whether a month needs no new reading. */
function isFresh(entry: MonthEntry | undefined, month: string, retry: boolean): boolean {
  if (!entry?.rows.length) return false;
  const age = Date.now() - entry.checkedAt;
  if (entry.rows.some(isOfficial)) return !retry && age < 6 * hour;
  // A month that was read before its end lacks the results of its last days.
  return month < newYorkDay(entry.checkedAt).slice(0, 7) || age < hour;
}

function readEntry(stored: unknown): MonthEntry | undefined {
  const { checkedAt, rows } = (stored ?? {}) as Partial<MonthEntry>;
  return Number.isFinite(checkedAt) && Array.isArray(rows)
    ? { checkedAt: checkedAt!, rows: readCalendarRows(rows) }
    : undefined;
}

/** Past and coming months of the calendar: each is read once, one after the other, and kept. */
export function createMonthHistory(area: StorageArea) {
  const archive = new Map<string, MonthEntry>();
  const failures = new Map<string, { error: unknown; until: number }>();
  const loads = createSharedLoads<boolean>();
  let queue: Promise<unknown> = Promise.resolve();
  let lastRequest = -Infinity;
  let pausedUntil = -Infinity;

  function keep(month: string, rows: CalendarRow[], store: boolean): void {
    const own = rows.filter(({ date }) => newYorkDay(Date.parse(date)).startsWith(month));
    if (!own.length) throw new CalendarSourceError('Aucune annonce horaire pour ce mois Forex Factory.');
    const entry = { checkedAt: Date.now(), rows: own };
    archive.set(month, entry);
    failures.delete(month);
    if (store) void area.set({ [storageKey(month)]: entry }).catch(() => {});
  }

  async function readStored(month: string): Promise<MonthEntry | undefined> {
    try {
      return readEntry((await area.get(storageKey(month)))[storageKey(month)]);
    } catch {
      return undefined;
    }
  }

  async function readPage(month: string, signal: AbortSignal): Promise<CalendarRow[]> {
    if (!canReadForexFactoryPages)
      throw new CalendarSourceError(
        'Le téléchargement du calendrier Forex Factory est indisponible sur Android.',
      );
    if (Date.now() < pausedUntil)
      throw new CalendarSourceError('Forex Factory bloque temporairement l’accès aux archives.');
    await pause(lastRequest + pageSpacing - Date.now(), signal);
    lastRequest = Date.now();
    try {
      return await loadForexFactoryMonth(month);
    } catch (error) {
      if (error instanceof CalendarSourceError && refusals.includes(error.status!))
        pausedUntil = Date.now() + refusalPause;
      throw error;
    }
  }

  async function load(month: string, retry: boolean, signal: AbortSignal): Promise<boolean> {
    if (!archive.has(month)) {
      const stored = await readStored(month);
      // Even an old copy knows more than the official dates that would stand in for it.
      if (stored?.rows.length) archive.set(month, stored);
      if (isFresh(stored, month, retry)) return true;
    }
    signal.throwIfAborted();
    const failure = failures.get(month);
    if (!retry && failure && failure.until > Date.now()) throw failure.error;
    try {
      keep(month, await readPage(month, signal), true);
      return true;
    } catch (error) {
      signal.throwIfAborted();
      // The official dates only stand in where the site has told nothing yet.
      const known = archive.get(month)?.rows ?? [];
      const official = known.length && !known.some(isOfficial) ? [] : archivedBls(month);
      if (official.length) {
        keep(month, official, false);
        return true;
      }
      failures.set(month, { error, until: Date.now() + failureMemory });
      throw error;
    }
  }

  return {
    archive: archive as MonthArchive,
    /** Whether a month is only known by its official release dates. */
    isOfficialOnly: (month: string): boolean => Boolean(archive.get(month)?.rows.some(isOfficial)),
    /** Loads a month unless it is fresh; tells whether the archive has changed. */
    async load(
      month: string,
      { signal, retry = false }: { signal?: AbortSignal; retry?: boolean },
    ): Promise<boolean> {
      if (isFresh(archive.get(month), month, retry)) return false;
      return loads.join(
        month,
        cancelled => {
          const turn = queue.then(() => {
            cancelled.throwIfAborted();
            return load(month, retry, cancelled);
          });
          queue = turn.catch(() => {});
          return turn;
        },
        signal,
      );
    },
    /** Keeps the publications of a month page that the trader has saved. */
    importPage(month: string, html: string): void {
      keep(month, readForexFactoryCalendarFile(html, month), true);
    },
  };
}
