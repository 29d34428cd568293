import { type DBSchema, type IDBPDatabase, openDB } from 'idb';
import type { HourlyStatisticsRow } from '../../../market-time/minute-file/globex-hours';
import type { StoredNqArchive } from '../types';

/** The channel on which windows tell each other that a history for the statistics changed. */
export const statisticsHistoryChannel = 'velcarrow-statistics-history';

interface ArchiveDatabase extends DBSchema {
  archives: { key: 'active'; value: StoredNqArchive };
}

async function withDatabase<Value>(run: (database: IDBPDatabase<ArchiveDatabase>) => Promise<Value>) {
  const database = await openDB<ArchiveDatabase>('quorvantelis-nq-history', 1, {
    upgrade: created => void created.createObjectStore('archives'),
  });
  try {
    return await run(database);
  } finally {
    database.close();
  }
}

/** Changes the kept archive in one step, so that no other window can write in between. */
async function write(
  change: (stored: StoredNqArchive | undefined) => StoredNqArchive | 'delete' | undefined,
) {
  await withDatabase(async database => {
    const transaction = database.transaction('archives', 'readwrite');
    const next = change(await transaction.store.get('active'));
    if (next === 'delete') await transaction.store.delete('active');
    else if (next) await transaction.store.put(next, 'active');
    try {
      await transaction.done;
    } catch (error) {
      throw error ?? new Error('Enregistrement local interrompu.');
    }
  });
}

/** The trader's file as it is kept on this machine; nothing when there is none. */
export function storedHistoricalNq(): Promise<StoredNqArchive | undefined> {
  return withDatabase(database => database.get('archives', 'active'));
}

/** Keeps the trader's file, or forgets it when there is no record, and tells every window. Gives back what is kept now. */
export async function saveHistoricalNq(
  record?: Omit<StoredNqArchive, 'savedAt'>,
): Promise<StoredNqArchive | undefined> {
  const saved = record && { ...record, savedAt: Date.now() };
  await write(() => saved ?? 'delete');
  try {
    const channel = new BroadcastChannel(statisticsHistoryChannel);
    channel.postMessage('nq-changed');
    channel.close();
  } catch {
    // The file is kept; the others find it when they next look.
  }
  return saved;
}

/** A text that is the same for two records exactly when they are of the same import. */
export const archiveIdentity = ({ savedAt, start, end, count, zone, file }: StoredNqArchive): string =>
  [savedAt, start, end, count, zone, file.name, file.size, file.lastModified].join('\n');

/** Whether two records are of the same import. */
export function sameHistoricalNqArchive(
  left: StoredNqArchive | undefined,
  right: StoredNqArchive | undefined,
): boolean {
  return Boolean(left?.file && right?.file) && archiveIdentity(left!) === archiveIdentity(right!);
}

/** Adds the hourly rows to the kept archive, unless another one took its place or it has them already. */
export function cacheHistoricalNqStatistics(
  archive: StoredNqArchive,
  rows: readonly HourlyStatisticsRow[],
): Promise<void> {
  return write(stored =>
    stored && !stored.rows && sameHistoricalNqArchive(stored, archive) ? { ...stored, rows } : undefined,
  );
}
