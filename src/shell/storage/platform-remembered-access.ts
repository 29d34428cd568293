import { type DBSchema, type IDBPObjectStore, openDB } from 'idb';
import { type SealedRecord, seal, unseal } from './sealed-record';

const storeName = 'remembered-access';

interface AccessDatabase extends DBSchema {
  [storeName]: { key: string; value: SealedRecord };
}

type AccessStore<Mode extends IDBTransactionMode> = IDBPObjectStore<
  AccessDatabase,
  [typeof storeName],
  typeof storeName,
  Mode
>;

/** Keeps one record of credentials on this device, encrypted with a key that no code can read. */
export interface RememberedAccessVault {
  /** The credentials, or undefined when there are none or they can no longer be decrypted. */
  read(): Promise<unknown>;
  save(credentials: object): Promise<void>;
  clear(): Promise<void>;
}

/** Makes the vault of one record; undefined where the page has no local database or no cryptography. */
export function createPlatformRememberedAccess({
  recordKey = 'login',
} = {}): RememberedAccessVault | undefined {
  if (!globalThis.indexedDB || !globalThis.crypto?.subtle) return undefined;
  return {
    async read() {
      const record = await access('readonly', store => store.get(recordKey));
      return record && unseal(record);
    },
    async save(credentials) {
      const record = await seal(credentials);
      await access('readwrite', store => store.put(record, recordKey));
    },
    clear: () => access('readwrite', store => store.delete(recordKey)),
  };
}

/** Runs one request in a transaction of its own; a result counts only once the transaction is complete. */
async function access<Mode extends 'readonly' | 'readwrite', Value>(
  mode: Mode,
  request: (store: AccessStore<Mode>) => Promise<Value>,
): Promise<Value> {
  const database = await openDB<AccessDatabase>('quorvantelis-platform-access', 1, {
    upgrade: created => void created.createObjectStore(storeName),
  });
  try {
    const transaction = database.transaction(storeName, mode);
    try {
      const [value] = await Promise.all([request(transaction.store), transaction.done]);
      return value;
    } catch (error) {
      if (transaction.error) throw transaction.error;
      const aborted = error instanceof DOMException && error.name === 'AbortError';
      throw aborted ? new Error('Enregistrement local interrompu.') : error;
    }
  } finally {
    database.close();
  }
}
