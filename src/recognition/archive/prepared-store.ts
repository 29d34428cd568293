import { type DBSchema, openDB } from 'idb';
import type { PreparedArchive } from './snapshot';
import { archiveIdentity } from './store';
import type { StoredNqArchive } from './types';

interface PreparedDatabase extends DBSchema {
  prepared: { key: 'active'; value: { identity: string; archive: PreparedArchive } };
}

/** Raise it when a column or an index changes its meaning: what is kept is then made anew. */
const version = 1;

const openPrepared = () =>
  openDB<PreparedDatabase>('quorvantelis-nq-prepared', version, {
    upgrade(database) {
      for (const name of database.objectStoreNames) database.deleteObjectStore(name);
      database.createObjectStore('prepared');
    },
  });

/**
 * The kept archive as it was when it was last prepared. Reading years of minutes from the trader's file takes a while, and
 * the page is opened often.
 */
export async function readPrepared(stored: StoredNqArchive): Promise<PreparedArchive | undefined> {
  const database = await openPrepared();
  try {
    const kept = await database.get('prepared', 'active');
    return kept?.identity === archiveIdentity(stored) ? kept.archive : undefined;
  } finally {
    database.close();
  }
}

/** Keeps what was prepared from the kept archive, in place of what was there. */
export async function keepPrepared(stored: StoredNqArchive, archive: PreparedArchive): Promise<void> {
  const database = await openPrepared();
  try {
    await database.put('prepared', { identity: archiveIdentity(stored), archive }, 'active');
  } finally {
    database.close();
  }
}
