import { type DBSchema, openDB } from 'idb';
import type { PreparedArchive } from '../snapshot';
import type { SessionOddsCounts, StoredNqArchive } from '../types';
import { archiveIdentity } from './store';

interface PreparedDatabase extends DBSchema {
  prepared: { key: 'active'; value: { identity: string; archive: PreparedArchive } };
  sessionOdds: { key: 'active'; value: { identity: string; counts: SessionOddsCounts } };
}

/** Raise it when a column, an index or a count changes its meaning: what is kept is then made anew. */
const version = 2;

const openPrepared = () =>
  openDB<PreparedDatabase>('quorvantelis-nq-prepared', version, {
    upgrade(database) {
      for (const name of database.objectStoreNames) database.deleteObjectStore(name);
      database.createObjectStore('prepared');
      database.createObjectStore('sessionOdds');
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

/** What was counted over an archive, by the identity of its import. */
export async function readSessionOdds(identity: string): Promise<SessionOddsCounts | undefined> {
  const database = await openPrepared();
  try {
    const kept = await database.get('sessionOdds', 'active');
    return kept?.identity === identity ? kept.counts : undefined;
  } finally {
    database.close();
  }
}

/** Keeps what was counted over an archive, in place of what was there. */
export async function keepSessionOdds(identity: string, counts: SessionOddsCounts): Promise<void> {
  const database = await openPrepared();
  try {
    await database.put('sessionOdds', { identity, counts }, 'active');
  } finally {
    database.close();
  }
}
