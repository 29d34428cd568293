import { calendarDay } from '../../market-time/time/clock';
import { withLock } from '../../shell/locks';
import type { BulkArea } from '../../shell/storage/bulk-area';
import type { NewsArticle } from '../types';
import { replayNewsRecord, revisionKey } from './record';

const storageKey = 'chartReplayNewsV1';
const mostRecords = 2000;
const longestKept = 90 * calendarDay;
const captureGap = 10_000;

/** The headlines that all windows have seen live. */
export interface SeenNews {
  records(): readonly NewsArticle[];
  /** Keeps the new ones among these rows; it looks at them every ten seconds at most. */
  capture(rows: readonly NewsArticle[]): void;
}

/** Opens the archive; `loaded` is called once what is stored has been read, or couldn't be. */
export function openSeenNews(storage: BulkArea, clock: () => number, loaded: () => void): SeenNews {
  let held = new Map<string, NewsArticle>();
  let records: readonly NewsArticle[] = [];
  let lastCapture = -Infinity;

  /** Tells whether one of the rows is now held that wasn't before. */
  function merge(rows: readonly unknown[]): boolean {
    const oldest = clock() - longestKept;
    const added: string[] = [];
    for (const row of rows) {
      const record = replayNewsRecord(row);
      if (!record || record.time! < oldest) continue;
      const key = revisionKey(record);
      if (held.has(key)) continue;
      held.set(key, record);
      added.push(key);
    }
    if (held.size > mostRecords)
      held = new Map([...held].sort(([, a], [, b]) => b.time! - a.time!).slice(0, mostRecords));
    const grew = added.some(key => held.has(key));
    if (grew) records = [...held.values()];
    return grew;
  }

  async function mergeStored(): Promise<void> {
    const stored = (await storage.get(storageKey))[storageKey];
    if (Array.isArray(stored)) merge(stored);
  }

  const firstRead = mergeStored().then(loaded, loaded);

  async function write(): Promise<void> {
    await firstRead;
    await withLock(storageKey, async () => {
      await mergeStored();
      await storage.set({ [storageKey]: records });
    });
  }

  return {
    records: () => records,
    capture(rows) {
      const now = clock();
      if (!rows.length || now - lastCapture < captureGap) return;
      lastCapture = now;
      const floor = held.size < mostRecords ? -Infinity : Math.min(...records.map(({ time }) => time!));
      const fresh = rows.filter(row => row.time! <= now && row.time! > floor && !held.has(revisionKey(row)));
      if (merge(fresh)) void write().catch(() => {});
    },
  };
}
