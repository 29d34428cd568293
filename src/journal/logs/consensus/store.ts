import type { StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
import type { ConsensusLogRow } from '../types';
import { consensusLogStorageKey, historyLimit, mergeRecordedRow, retainRows, validStoredRow } from './rows';

/** Wait before the next attempt after a write that failed. */
const retryDelay = 5000;

/** Finished proposals that keep their reasons once the storage has refused the whole log. */
const explained = 20;

/** The stored log, which all windows share. */
export interface ConsensusStore {
  /** What is stored; nothing when it can't be read. Only from then on this window writes. */
  load(): Promise<unknown>;
  /** Stores what this window has recorded, together with what the others have stored meanwhile. */
  save(): Promise<void>;
  /** Tries again what couldn't be written, once its wait is over. */
  retry(): Promise<void>;
  /** The last attempt to write failed. */
  readonly failed: boolean;
}

/** What the store needs. */
export interface ConsensusStoreNeeds {
  area: Pick<StorageArea, 'get' | 'set'>;
  /** The proposals that this window has opened or changed. */
  owned(): readonly ConsensusLogRow[];
  wallTime(): number;
}

const readList = async (area: ConsensusStoreNeeds['area']) =>
  (await area.get(consensusLogStorageKey))[consensusLogStorageKey];

/** The same proposals without the reasons of the older ones: they are nearly all that the log weighs. */
function lighten(rows: readonly ConsensusLogRow[]): ConsensusLogRow[] {
  let left = explained;
  return rows.map(row =>
    !Number.isFinite(row.end) || left-- > 0 ? row : { ...row, reasons: undefined, reasonsAt: undefined },
  );
}

/** The store of one window. */
export function createConsensusStore({ area, owned, wallTime }: ConsensusStoreNeeds): ConsensusStore {
  let isLoaded = false;
  let isDirty = false;
  let isWriting = false;
  let isLight = false;
  let retryAt = 0;
  let failed = false;

  async function merge(): Promise<void> {
    const stored = await readList(area);
    const rows = new Map<string, ConsensusLogRow>();
    for (const row of Array.isArray(stored) ? stored.filter(validStoredRow) : []) rows.set(row.id, row);
    for (const row of owned()) rows.set(row.id, mergeRecordedRow(rows.get(row.id), row));
    const kept = retainRows([...rows.values()], historyLimit, wallTime());
    const write = (list: readonly ConsensusLogRow[]) => area.set({ [consensusLogStorageKey]: list });
    if (!isLight) {
      try {
        return await write(kept);
      } catch {
        // It may be too much for the storage.
      }
    }
    await write(lighten(kept));
    isLight = true;
  }

  async function write(): Promise<void> {
    if (!isLoaded || !isDirty || isWriting || wallTime() < retryAt) return;
    isWriting = true;
    try {
      while (isDirty) {
        isDirty = false;
        await withLock(consensusLogStorageKey, merge);
      }
      failed = false;
    } catch {
      isDirty = true;
      failed = true;
      retryAt = wallTime() + retryDelay;
    }
    isWriting = false;
  }

  return {
    async load() {
      try {
        return await readList(area);
      } catch {
        return undefined;
      } finally {
        isLoaded = true;
      }
    },
    save() {
      isDirty = true;
      return write();
    },
    retry: write,
    get failed() {
      return failed;
    },
  };
}
