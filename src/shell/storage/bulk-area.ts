import { openDB } from 'idb';
import type { StorageArea } from '../host';

/** Where caches and archives lie. Nobody is told of its changes. */
export interface BulkArea extends Pick<StorageArea, 'set'> {
  get(keys: string | string[]): Promise<Record<string, unknown>>;
}

// Opened when needed: on Android the name belongs to a profile that is chosen after this module is loaded.
async function begin<Mode extends IDBTransactionMode>(mode: Mode) {
  const database = await openDB<{ values: { key: string; value: string } }>('quorvantelis-bulk', 1, {
    upgrade: created => void created.createObjectStore('values'),
  });
  const transaction = database.transaction('values', mode);
  database.close();
  return transaction;
}

/**
 * Keeps big values in a database: on the phone the local area is web storage, and once that is full no setting can
 * be saved. A value that still lies in the local area is read there, and leaves it when it is next written.
 */
export function bulkArea(local: StorageArea): BulkArea {
  return {
    async get(request) {
      const keys = [request].flat();
      const { store } = await begin('readonly');
      const texts = await Promise.all(keys.map(key => store.get(key)));
      const found = await local.get(keys.filter((_, at) => texts[at] === undefined));
      for (const [at, text] of texts.entries()) if (text !== undefined) found[keys[at]] = JSON.parse(text);
      return found;
    },
    async set(values) {
      const given = Object.entries(values).filter(([, value]) => value !== undefined);
      const texts = given.map(([key, value]) => [key, JSON.stringify(value)]);
      const { store, done } = await begin('readwrite');
      await Promise.all([...texts.map(([key, text]) => store.put(text, key)), done]);
      await local.remove(texts.map(([key]) => key));
    },
  };
}
