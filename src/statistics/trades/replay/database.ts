/*
 * Keeps replay sessions and trade charts in IndexedDB. All operations go through `openJournal`,
 * which shares one connection; a failed opening or a terminated connection clears it, so the next
 * operation opens a new one.
 */
import { type DBSchema, type IDBPDatabase, openDB } from 'idb';
import type { TradeChart } from '../types';
import type { ReplaySessionSnapshot } from './types';

interface JournalSchema extends DBSchema {
  sessions: { key: string; value: ReplaySessionSnapshot };
  tradeCharts: { key: string; value: TradeChart };
}

/** Where the replays are kept. Each operation fails when the database does. */
export interface JournalStore {
  sessions(): Promise<ReplaySessionSnapshot[]>;
  saveSession(snapshot: ReplaySessionSnapshot): Promise<unknown>;
  chart(key: string): Promise<TradeChart | undefined>;
  saveCharts(charts: ReadonlyMap<string, TradeChart>): Promise<unknown>;
}

let opened: Promise<IDBPDatabase<JournalSchema>> | undefined;

async function openJournal(): Promise<IDBPDatabase<JournalSchema>> {
  const forget = () => void (opened = undefined);
  // The promise itself is kept, so calls made during the opening wait for the same one.
  opened ??= openDB<JournalSchema>('velcarrow-replay-journal', 2, {
    upgrade(database, version) {
      if (version < 1) database.createObjectStore('sessions', { keyPath: 'id' });
      // Runs for a new database and for version 1, which has only the sessions. A later version
      // must guard this line, since creating an existing store throws.
      database.createObjectStore('tradeCharts');
    },
    terminated: forget,
  }).catch(error => {
    forget();
    throw error;
  });
  return opened;
}

/** The journal in this browser's database, which opens at its first use. */
export const journalDatabase: JournalStore = {
  sessions: async () => (await openJournal()).getAll('sessions'),
  saveSession: async snapshot => (await openJournal()).put('sessions', snapshot),
  chart: async key => (await openJournal()).get('tradeCharts', key),
  async saveCharts(charts) {
    const { store, done } = (await openJournal()).transaction('tradeCharts', 'readwrite');
    // `done` settles when the whole batch is committed, not merely when each put is accepted.
    await Promise.all([done, ...[...charts].map(async ([key, chart]) => store.put(chart, key))]);
  },
};
