import { type DBSchema, openDB } from 'idb';
import {
  type HistoryPageOptions,
  type HistorySource,
  type RelayHistoryPage,
  readIbkrHistoryPage,
} from '../../feeds/relays/history-page';
import { RelayError } from '../../feeds/relays/relay-error';

interface PageDatabase extends DBSchema {
  pages: { key: string; value: RelayHistoryPage };
}

const memoryLimit = 12;

const openPages = () =>
  new Promise<Awaited<ReturnType<typeof openDB<PageDatabase>>>>((resolve, reject) => {
    let isBlocked = false;
    openDB<PageDatabase>('quorvantelis-ibkr-history', 2, {
      upgrade(database) {
        // Pages of the first version may lack candles.
        if (database.objectStoreNames.contains('pages')) database.deleteObjectStore('pages');
        database.createObjectStore('pages');
      },
      blocked() {
        isBlocked = true;
        reject(new Error('blocked'));
      },
    }).then(database => (isBlocked ? database.close() : resolve(database)), reject);
  });

/** Works in the database. Never fails: what can't be kept is read from TWS again. */
async function stored<Result>(
  run: (database: Awaited<ReturnType<typeof openPages>>) => Promise<Result>,
): Promise<Result | undefined> {
  try {
    const database = await openPages();
    try {
      return await run(database);
    } finally {
      database.close();
    }
  } catch {
    return undefined;
  }
}

/** The pages that were read, the latest in memory and all of them in a local database. */
function ibkrArchiveCache() {
  const memory = new Map<string, RelayHistoryPage>();
  return {
    get: async (key: string) => memory.get(key) ?? stored(database => database.get('pages', key)),
    async set(key: string, page: RelayHistoryPage): Promise<void> {
      const [earliest] = memory.keys();
      if (memory.size >= memoryLimit) memory.delete(earliest);
      memory.set(key, page);
      await stored(database => database.put('pages', page, key));
    },
  };
}

/** The history of an instrument in one unit, as the trader browses it. */
export interface UnitHistory {
  readonly symbol: string;
  readonly source: HistorySource;
  readonly frame: string;
  /** The page with which it began; its contract is the one of all others. */
  first?: RelayHistoryPage;
}

interface PageRead {
  before: number;
  signal: AbortSignal;
  /** The page will never change, so it may come from the cache and go there. */
  cacheable: boolean;
  /** Runs just before the relay is updated. */
  onUpdate?(): void;
}

/** Gives what reads a page of a unit's history, from the cache where it can. */
export function createArchiveReader(options: HistoryPageOptions) {
  const cache = ibkrArchiveCache();

  return async function read(
    { symbol, source, frame, first }: UnitHistory,
    { before, signal, cacheable, onUpdate }: PageRead,
  ): Promise<RelayHistoryPage> {
    const conId = first?.conId;
    const key = cacheable && conId !== undefined ? `${conId}:${frame}:${before}` : undefined;
    const kept = key && (await cache.get(key));
    signal.throwIfAborted();
    if (kept) return kept;
    const page = await readIbkrHistoryPage(
      { symbol, source, frame, before, signal },
      { ...options, onUpdate },
    );
    if (conId !== undefined && page.conId !== conId)
      throw new RelayError(
        'Le contrat IBKR a changé. Rouvre son historique pour charger la nouvelle échéance.',
      );
    if (key && page.before === before) await cache.set(key, page);
    return page;
  };
}
