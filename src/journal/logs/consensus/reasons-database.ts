import { type DBSchema, openDB } from 'idb';
import type { ConsensusLogRow } from '../types';

interface ReasonsDatabase extends DBSchema {
  reasons: { key: string; value: string };
}

/** Stands in a stored proposal in place of reasons that lie in the database. */
const setAside = '@';

const keyOf = ({ id, reasonsAt }: ConsensusLogRow) => `${id} ${reasonsAt}`;

// Opened when needed: on Android the name belongs to a profile that is chosen after this module is loaded.
const open = () =>
  openDB<ReasonsDatabase>('quorvantelis-consensus-reasons', 1, {
    upgrade: database => void database.createObjectStore('reasons'),
  });

/**
 * Moves the reasons of the whole log into the database, and drops there those of proposals that are gone. They are
 * nearly all that the log weighs, and it is rewritten at each change. Without a database they stay in their rows.
 */
export async function setReasonsAside(rows: readonly ConsensusLogRow[]): Promise<readonly ConsensusLogRow[]> {
  try {
    const database = await open();
    const { store, done } = database.transaction('reasons', 'readwrite');
    database.close();
    const move = async () => {
      const stale = new Set(await store.getAllKeys());
      const writes: Promise<unknown>[] = [];
      for (const row of rows) {
        const { packedReasons } = row;
        if (typeof packedReasons !== 'string' || stale.delete(keyOf(row))) continue;
        if (packedReasons !== setAside) writes.push(store.put(packedReasons, keyOf(row)));
      }
      await Promise.all([...writes, ...[...stale].map(key => store.delete(key))]);
    };
    await Promise.all([move(), done]);
    return rows.map(row => (row.packedReasons ? { ...row, packedReasons: setAside } : row));
  } catch {
    return rows;
  }
}

/** The packed reasons of a proposal, wherever they lie. */
export async function packedReasonsOf(row: ConsensusLogRow): Promise<string | undefined> {
  if (row.packedReasons !== setAside) return row.packedReasons;
  const database = await open().catch(() => undefined);
  const text = await database?.get('reasons', keyOf(row)).catch(() => undefined);
  database?.close();
  return text;
}
