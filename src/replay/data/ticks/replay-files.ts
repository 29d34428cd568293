import { type DBSchema, openDB } from 'idb';
import type { TickCoverage, TickZone } from './types';

/** What is known of an imported file. */
export interface CatalogRecord {
  key: string;
  coverage: Partial<Record<TickZone, TickCoverage>>;
  /** The contract that the trader gave a file whose name tells none. */
  contract?: string;
}

/** An imported file with its record. */
export interface TickEntry extends CatalogRecord {
  file: File;
  /** The file itself is in the store already. */
  saved?: boolean;
}

interface ReplayDatabase extends DBSchema {
  files: { key: string; value: { key: string; file: File } };
  catalog: { key: string; value: CatalogRecord };
}

const stores = ['files', 'catalog'] as const;

/** The same for a file that is imported again. */
export const tickFileKey = ({ name, size, lastModified }: File): string =>
  JSON.stringify([name, size, lastModified]);

const openReplayFiles = () =>
  openDB<ReplayDatabase>('velcarrow-replay', 1, {
    upgrade(created) {
      for (const store of stores) created.createObjectStore(store, { keyPath: 'key' });
    },
  });

/** Every record of the catalog, with its file where the store has it. */
export async function storedReplayFiles(): Promise<(CatalogRecord & { file?: File })[]> {
  const database = await openReplayFiles();
  try {
    const transaction = database.transaction(stores);
    const [records, kept] = await Promise.all([
      transaction.objectStore('catalog').getAll(),
      transaction.objectStore('files').getAll(),
      transaction.done,
    ]);
    const files = new Map(kept.map(({ key, file }) => [key, file]));
    return records.map(record => ({ ...record, file: files.get(record.key) }));
  } finally {
    database.close();
  }
}

/** Stores all of some entries or none. */
export async function saveReplayFiles(entries: readonly TickEntry[]): Promise<void> {
  const database = await openReplayFiles();
  const transaction = database.transaction(stores, 'readwrite');
  // A request that fails ends the transaction, which tells why.
  const queue = (request: Promise<unknown>) => void request.catch(() => {});
  try {
    for (const { file, saved, ...record } of entries) {
      if (!saved) queue(transaction.objectStore('files').put({ key: record.key, file }));
      queue(transaction.objectStore('catalog').put(record));
    }
  } catch (error) {
    queue(transaction.done);
    transaction.abort();
    throw error;
  } finally {
    // It closes once the transaction is over.
    database.close();
  }
  await transaction.done.catch(error => {
    const isFull = error instanceof DOMException && error.name === 'QuotaExceededError';
    const text = isFull ? 'L’espace de stockage de cet appareil est plein.' : 'Enregistrement interrompu.';
    throw new Error(text, { cause: error });
  });
}
