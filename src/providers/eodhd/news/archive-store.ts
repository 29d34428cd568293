import { type DBSchema, openDB } from 'idb';
import type { NewsArticle } from '../../../news/types';
import type { StorageArea } from '../../../shell/host';
import { isRecord } from '../../../shell/values/records';

/** What the key of a company's entry begins with. */
export const eodhdJournalArchivePrefix = 'eodhdJournalNewsV1:';

/** The news of one company, and the window that was last read for it. */
export interface EodhdArchiveEntry {
  symbol: string;
  days: number;
  /** UTC dates. */
  from: string;
  to: string;
  fetchedAt: number;
  /** Those of the window, and older ones of earlier readings. */
  news: NewsArticle[];
  /** False when one day held more articles than can be asked for. */
  complete: boolean;
}

/** Where the entries are kept. */
export interface ArchiveStore {
  read(symbols: readonly string[]): Promise<EodhdArchiveEntry[]>;
  write(entry: EodhdArchiveEntry): Promise<void>;
}

interface Schema extends DBSchema {
  entries: { key: string; value: EodhdArchiveEntry };
}

const open = () =>
  openDB<Schema>('vevozudu-eodhd-news-v1', 1, {
    upgrade: created => void created.createObjectStore('entries'),
  });

/**
 * A year of news of a hundred companies would fill the area of the settings: they have a database. What an earlier
 * version left in that area is still read, and leaves it when the company is next written.
 */
export const archiveDatabase = (local: Pick<StorageArea, 'get' | 'remove'>): ArchiveStore => ({
  async read(symbols) {
    const keys = symbols.map(symbol => eodhdJournalArchivePrefix + symbol);
    const database = await open();
    try {
      const { store } = database.transaction('entries');
      const stored = await Promise.all(keys.map(key => store.get(key)));
      const earlier = await local.get(keys.filter((_, place) => !stored[place]));
      return keys
        .map((key, place) => stored[place] ?? (earlier[key] as EodhdArchiveEntry | undefined))
        .filter(
          (entry, place): entry is EodhdArchiveEntry =>
            entry?.symbol === symbols[place] && Array.isArray(entry.news) && Number.isFinite(entry.fetchedAt),
        )
        .map(entry => ({ ...entry, news: entry.news.filter(isRecord) }));
    } finally {
      database.close();
    }
  },
  async write(entry) {
    const key = eodhdJournalArchivePrefix + entry.symbol;
    const database = await open();
    try {
      await database.put('entries', entry, key);
    } finally {
      database.close();
    }
    await local.remove(key);
  },
});
