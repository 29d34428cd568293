/*
 * Collects the news of the companies in `universe` one after another and keeps them in memory and
 * in the store. Stored entries are loaded at creation; `start` waits for them, then launches
 * `collect` in the background, and `check` reads, merges, stores and holds one company at a time.
 * Progress goes through `tell`, which updates the shared state and informs `onChange`. A new start
 * or a pause aborts the current collection through its controller, while entries already held
 * stay.
 */
import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { hour, minute } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import { pause as wait } from '../../../shell/abortable';
import { originPatterns } from '../../../shell/endpoints';
import { host } from '../../../shell/host';
import { askFor } from '../../../shell/net/permission';
import { ServiceError } from '../../../shell/net/service-error';
import { mostArchiveDays, readArchiveEntry, withHistory } from './archive-reading';
import { type ArchiveStore, archiveDatabase, type EodhdArchiveEntry } from './archive-store';

/** How far the collection has come. */
export interface EodhdArchiveStatus {
  /**
   * Stays true between two companies, when `busy` is false.
   */
  running: boolean;
  /** A company is being read. */
  busy: boolean;
  done: number;
  total: number;
  /**
   * `done` and `pending` add up to `total` once a collection has begun; before that both are 0.
   */
  pending: number;
  message: string;
  days: number;
  /** The companies that have an entry. */
  loaded: number;
}

/** What the archive is built with. */
export interface EodhdArchiveOptions {
  /** Asks a route of EODHD with the trader's key. */
  json(route: 'news', parameters: Record<string, string>, options: { signal: AbortSignal }): Promise<unknown>;
  onChange?(status: EodhdArchiveStatus): void;
  storage?: ArchiveStore;
  /** Asks the trader for the access to EODHD. */
  permit?(): Promise<boolean>;
  clock?(): number;
  /**
   * The companies are read in this order.
   */
  universe?: readonly string[];
}

/** The news of each company of the Nasdaq-100 over up to a year, collected when the trader asks. */
export interface EodhdJournalArchive {
  /** Settles once the stored entries are read. */
  ready: Promise<void>;
  status(): EodhdArchiveStatus;
  /** The same list until an entry changes. */
  read(): readonly NewsArticle[];
  /** Begins at the first company again. Only a click may lead here. */
  start(days?: number): Promise<EodhdArchiveStatus>;
  pause(): void;
  dispose(): void;
}

const stepPause = 1200;
const freshFor = 30 * minute;
/**
 * Keyed by the `kind` of a `ServiceError`; other failures get the text below.
 */
const suspended: Record<string, string> = {
  rights: 'Historique suspendu : clé ou droits EODHD News à vérifier.',
  quota: 'Historique suspendu : quota EODHD atteint ; les titres reçus restent disponibles.',
};
const interrupted = 'Historique suspendu : réception interrompue ; les titres reçus restent disponibles.';

/** Creates the archive and reads what is stored of it. */
export function createEodhdJournalArchive({
  json,
  onChange,
  storage = archiveDatabase(host().storage.local),
  permit = () => askFor({ origins: originPatterns('eodhd') }, 'allowed'),
  clock = Date.now,
  universe = ndxConstituents.map(([symbol]) => symbol),
}: EodhdArchiveOptions): EodhdJournalArchive {
  const total = universe.length;
  const entries = new Map<string, EodhdArchiveEntry>();
  const state = {
    running: false,
    busy: false,
    done: 0,
    pending: 0,
    days: 30,
    message: 'Historique EODHD non chargé.',
  };
  // The flat list that `read` gives out, or `undefined` when it must be built again.
  let articles: NewsArticle[] | undefined;
  let collection: AbortController | undefined;
  let blockedUntil = 0;
  let disposed = false;

  // A fresh copy each time, so a caller can't alter the state through it.
  const status = () => ({ ...state, total, loaded: entries.size });
  function tell(change: Partial<typeof state>): EodhdArchiveStatus {
    Object.assign(state, change);
    if (!disposed) onChange?.(status());
    return status();
  }
  // Every change of `entries` goes through here, because the list built from them must be dropped
  // with it.
  function hold(entry: EodhdArchiveEntry): void {
    entries.set(entry.symbol, entry);
    articles = undefined;
  }

  async function check(symbol: string, days: number, signal: AbortSignal): Promise<void> {
    const known = entries.get(symbol);
    // A complete entry serves any shorter window for 30 minutes: one of 365 days read 10 minutes
    // ago satisfies a request for 30. A partial entry is read again.
    if (known?.complete && known.days >= days && clock() - known.fetchedAt < freshFor) return;
    const read = await readArchiveEntry(symbol, days, query => json('news', query, { signal }), clock);
    // Another window may have stored a longer history than this one knows.
    const [stored = known] = await storage.read([symbol]);
    signal.throwIfAborted();
    const entry = withHistory(read, stored);
    // Stored before it is held, so a failed write leaves the entry in memory unchanged.
    await storage.write(entry);
    signal.throwIfAborted();
    hold(entry);
  }

  function progressText(done: number): string {
    // With 3 of 100 done this gives `3/100` and 97 still to load.
    if (done < total) return `${done}/${total} titres vérifiés · ${total - done} à charger`;
    const partial = [...entries.values()].filter(({ complete }) => !complete).length;
    return `Historique terminé · ${done}/${total} titres · ${partial} réponse(s) partielle(s)`;
  }

  async function collect(days: number, signal: AbortSignal): Promise<void> {
    try {
      for (const [place, symbol] of universe.entries()) {
        // No pause before the first company; an abort also ends the wait.
        if (place) await wait(stepPause, signal);
        tell({
          busy: true,
          message: `Historique EODHD · ${symbol} · ${place}/${total} titres vérifiés · fenêtre ${days} jours`,
        });
        // Any failure other than an abort ends the whole collection, not just this company.
        await check(symbol, days, signal);
        signal.throwIfAborted();
        const done = place + 1;
        tell({
          busy: false,
          running: done < total,
          done,
          pending: total - done,
          message: progressText(done),
        });
      }
    } catch (error) {
      // The pause, disposal or new start that aborted this has already set the state; telling more
      // would overwrite it.
      if (signal.aborted) return;
      const failure = error instanceof ServiceError ? error : undefined;
      // Without a time from the service, a quota failure blocks new starts for an hour. Other
      // failures block nothing.
      blockedUntil = failure?.kind === 'quota' ? (failure.retryAt ?? clock() + hour) : 0;
      tell({ busy: false, running: false, message: suspended[failure?.kind ?? ''] ?? interrupted });
    }
  }

  function pause(): void {
    collection?.abort();
    tell({ running: false, busy: false, message: 'Historique en pause · données reçues conservées.' });
  }

  // A store that can't be read counts as empty, so `ready` never rejects. The message is set
  // without a call to `onChange`; await `ready` before asking for the status.
  const ready = storage.read(universe).then(
    stored => {
      stored.forEach(hold);
      if (stored.length)
        state.message = `${entries.size}/${total} titres avec des archives mémorisées. Charge l’horizon pour compléter ou actualiser.`;
    },
    () => {},
  );

  return {
    ready,
    status,
    read: () => (articles ??= [...entries.values()].flatMap(({ news }) => news)),
    async start(wanted = 30) {
      // A permission request that throws counts as a refusal.
      if (!(await permit().catch(() => false))) return tell({ message: 'Accès EODHD refusé.' });
      // The stored entries must be in memory first, or `check` would read fresh companies again.
      await ready;
      if (disposed) return status();
      if (clock() < blockedUntil)
        return tell({ message: 'Quota EODHD : attends la reprise autorisée par le fournisseur.' });
      collection?.abort();
      collection = new AbortController();
      // Whole days from 1 to 365: 400 becomes 365, while 0 and `NaN` become 1.
      const days = Math.min(mostArchiveDays, Math.max(1, Math.round(wanted) || 1));
      Object.assign(state, { running: total > 0, done: 0, pending: total, days });
      // Not awaited: the caller gets the status of the beginning, and the rest comes through
      // `onChange`.
      void collect(days, collection.signal);
      return status();
    },
    pause,
    dispose() {
      // Set before `pause`, so that its message no longer reaches `onChange`.
      disposed = true;
      pause();
    },
  };
}
