import { type DBSchema, openDB } from 'idb';
import type { StorageArea } from '../../shell/host';
import { auditGroupKey, mergeCopies, normalizeAuditRecord, overlaps } from './record';
import type { ForecastRecord } from './types';

/** Where all windows keep their forecasts. */
export interface AuditStore {
  load(limit: number): Promise<unknown[]>;
  /** Answers for each record the one that stands: itself, its first copy, or the one that it would overlap. */
  save(records: readonly ForecastRecord[], limit: number): Promise<ForecastRecord[]>;
}

interface AuditDatabase extends DBSchema {
  /** Keyed in the order of logging. */
  forecasts: {
    key: number;
    value: { key?: number; group: string; record: ForecastRecord };
    indexes: { id: string; target: [string, number] };
  };
}

const formerKey = 'marketForecastAuditV1';

/** Records read in one task of the page. */
const batch = 500;

// Opened when needed: on Android the name belongs to a profile that is chosen after this module is loaded.
const open = () =>
  openDB<AuditDatabase>('quorvantelis-forecast-audit', 1, {
    upgrade(database) {
      const store = database.createObjectStore('forecasts', { keyPath: 'key', autoIncrement: true });
      store.createIndex('id', 'record.id', { unique: true });
      store.createIndex('target', ['group', 'record.targetTime']);
    },
  });

async function save(records: readonly ForecastRecord[], limit: number): Promise<ForecastRecord[]> {
  const database = await open();
  const { store, done } = database.transaction('forecasts', 'readwrite');
  database.close();
  async function saveOne(record: ForecastRecord): Promise<ForecastRecord> {
    const first = await store.index('id').get(record.id);
    if (first) {
      const merged = mergeCopies(first.record, record);
      if (merged !== first.record) await store.put({ ...first, record: merged });
      return merged;
    }
    const group = auditGroupKey(record);
    const next = await store
      .index('target')
      .get(IDBKeyRange.bound([group, record.originTime], [group, Infinity], true));
    if (next && overlaps(next.record, record)) return next.record;
    await store.add({ group, record });
    return record;
  }
  async function saveAll(): Promise<ForecastRecord[]> {
    const standing: ForecastRecord[] = [];
    for (const record of records) standing.push(await saveOne(record));
    const excess = (await store.count()) - limit;
    if (excess > 0) await store.delete(IDBKeyRange.upperBound((await store.getAllKeys(null, excess)).at(-1)));
    return standing;
  }
  return (await Promise.all([saveAll(), done]))[0];
}

/** The log once lay whole in the local area, which it nearly filled. */
async function moveFormerLog(local: Pick<StorageArea, 'get' | 'remove'>, limit: number): Promise<void> {
  const former = (await local.get(formerKey))[formerKey] as { records?: unknown } | undefined;
  if (!former) return;
  const records = Array.isArray(former.records)
    ? former.records.flatMap(one => normalizeAuditRecord(one) ?? [])
    : [];
  await save(records.sort((a, b) => a.originTime - b.originTime).slice(-limit), limit);
  await local.remove(formerKey);
}

/** The forecasts in an indexed database, one entry each. */
export function createAuditStore(local: Pick<StorageArea, 'get' | 'remove'>): AuditStore {
  return {
    save,
    async load(limit) {
      await moveFormerLog(local, limit);
      const database = await open();
      const records: ForecastRecord[] = [];
      try {
        for (let after = 0; ; ) {
          const entries = await database.getAll('forecasts', IDBKeyRange.lowerBound(after, true), batch);
          records.push(...entries.map(entry => entry.record));
          if (entries.length < batch) return records;
          after = entries.at(-1)!.key!;
        }
      } finally {
        database.close();
      }
    },
  };
}
