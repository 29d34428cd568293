import type { StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
import { packReasons } from '../packed-reasons';
import type { ConsensusLogRow } from '../types';
import { setReasonsAside } from './reasons-database';
import { consensusLogStorageKey, historyLimit, mergeRecordedRow, retainRows, validStoredRow } from './rows';

/** Wait before the next attempt after a write that failed. */
const retryDelay = 5000;

/** Finished proposals that keep their reasons once the storage has refused the whole log. */
const explained = 20;

/** The stored log, which all windows share. */
export interface ConsensusStore {
  /** What is stored; nothing when it can't be read. Only from then on this window writes. */
  load(): Promise<readonly ConsensusLogRow[] | undefined>;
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

/** The same proposals with their reasons as texts; those of an older version are packed now. */
async function packed(rows: readonly ConsensusLogRow[]): Promise<ConsensusLogRow[]> {
  const texts: ConsensusLogRow[] = [];
  // One after the other: the page goes on in between.
  for (const { reasons, packedReasons = reasons?.length ? packReasons(reasons) : undefined, ...row } of rows)
    texts.push({ ...row, packedReasons: await packedReasons });
  return texts;
}

async function readRows(area: ConsensusStoreNeeds['area']): Promise<ConsensusLogRow[]> {
  const stored = (await area.get(consensusLogStorageKey))[consensusLogStorageKey];
  return packed(Array.isArray(stored) ? stored.filter(validStoredRow) : []);
}

/** The same proposals without the reasons of the older ones: they are nearly all that the log weighs. */
function lighten(rows: readonly ConsensusLogRow[]): ConsensusLogRow[] {
  let left = explained;
  return rows.map(row =>
    !Number.isFinite(row.end) || left-- > 0
      ? row
      : { ...row, packedReasons: undefined, reasonsAt: undefined },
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
    const rows = new Map((await readRows(area)).map(row => [row.id, row]));
    for (const row of owned()) rows.set(row.id, mergeRecordedRow(rows.get(row.id), row));
    const kept = await setReasonsAside(
      await packed(retainRows([...rows.values()], historyLimit, wallTime())),
    );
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
        return await readRows(area);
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
