import { type DBSchema, openDB } from 'idb';
import type { NewsArticle } from '../../../news/types';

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

/** A year of news of a hundred companies would fill the area of the settings: they have a database. */
export const archiveDatabase: ArchiveStore = {
  async read(symbols) {
    const database = await open();
    try {
      const { store } = database.transaction('entries');
      const stored = await Promise.all(symbols.map(symbol => store.get(eodhdJournalArchivePrefix + symbol)));
      return stored.filter(
        (entry, place): entry is EodhdArchiveEntry =>
          entry?.symbol === symbols[place] && Array.isArray(entry.news) && Number.isFinite(entry.fetchedAt),
      );
    } finally {
      database.close();
    }
  },
  async write(entry) {
    const database = await open();
    try {
      await database.put('entries', entry, eodhdJournalArchivePrefix + entry.symbol);
    } finally {
      database.close();
    }
  },
};
