import { type DBSchema, openDB } from 'idb';
import type { TickIndex } from './tick-index';
import type { TickZone } from './types';

interface MinutesDatabase extends DBSchema {
  /** By the key of a file and its zone. */
  minutes: { key: [string, TickZone]; value: TickIndex };
}

/** Beside the files' own database: a load needs megabytes of it, and the catalog nothing. */
const openMinutes = () =>
  openDB<MinutesDatabase>('velcarrow-replay-minutes', 1, {
    upgrade: created => void created.createObjectStore('minutes'),
  });

/** Keeps the noted minutes of a file. Without them a load reads the file from its start, so a full store is no failure. */
export async function storeMinutes(key: string, zone: TickZone, index: TickIndex): Promise<void> {
  try {
    const database = await openMinutes();
    await database.put('minutes', index, [key, zone]).finally(() => database.close());
  } catch {}
}

/** The noted minutes of a file; nothing when there are none, or when they can't be read. */
export async function storedMinutes(key: string, zone: TickZone): Promise<TickIndex | undefined> {
  try {
    const database = await openMinutes();
    return await database.get('minutes', [key, zone]).finally(() => database.close());
  } catch {
    return undefined;
  }
}
