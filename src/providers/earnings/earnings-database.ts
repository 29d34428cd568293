import { type DBSchema, openDB } from 'idb';
import type { SealedRecord } from '../../shell/storage/sealed-record';
import type { EarningsEvent } from './earnings-event';

/** The name of the database that all windows share, and of the channel on which they tell what they changed in it. */
export const earningsDatabase = 'vevozudu-earnings-v1';

/** What the database holds, by key. */
export interface StoredEarnings {
  events: EarningsEvent[];
  /** The remembered Alpha Vantage key; an open record is what earlier versions wrote. */
  'alpha-vantage': SealedRecord | { apiKey: string; fetchedAt?: number };
  /** The local configuration file has been read, or must not be any more. */
  'alpha-config-imported': true;
}

interface Schema extends DBSchema {
  calendar: { key: string; value: StoredEarnings[keyof StoredEarnings] };
}

const openEarnings = () =>
  openDB<Schema>(earningsDatabase, 1, {
    upgrade: created => void created.createObjectStore('calendar'),
  });

/** Reads a value of the earnings database. */
export async function readStored<Key extends keyof StoredEarnings>(
  key: Key,
): Promise<StoredEarnings[Key] | undefined> {
  const database = await openEarnings();
  try {
    return (await database.get('calendar', key)) as StoredEarnings[Key] | undefined;
  } finally {
    database.close();
  }
}

/** Writes a value of the earnings database; without one it is erased. */
export async function writeStored<Key extends keyof StoredEarnings>(
  key: Key,
  value?: StoredEarnings[Key],
): Promise<void> {
  const database = await openEarnings();
  try {
    if (value === undefined) await database.delete('calendar', key);
    else await database.put('calendar', value, key);
  } finally {
    database.close();
  }
}
