import { type DBSchema, openDB } from 'idb';
import type { RelayHistoryPage } from '../../feeds/relays/history-page';

interface PageDatabase extends DBSchema {
  pages: { key: string; value: RelayHistoryPage };
}

/** Keeps pages of IBKR history. Neither operation ever fails: what can't be kept is read from TWS again. */
export type HistoryPageCache = ReturnType<typeof ibkrArchiveCache>;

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

/** The pages of IBKR history that were read, the latest in memory and all of them in a local database. */
export function ibkrArchiveCache() {
  const memory = new Map<string, RelayHistoryPage>();

  /** Works in the database; without one nothing comes of it. */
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
