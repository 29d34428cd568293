import { auditGroupKey, overlaps } from './record';
import type { ForecastRecord } from './types';

/** The forecasts in memory, in the order of logging. A record is replaced whole, never changed. */
export interface ForecastLog {
  get(id: string): ForecastRecord | undefined;
  all(): ForecastRecord[];
  /** Those that are comparable with a record. */
  group(record: ForecastRecord): readonly ForecastRecord[];
  /** Whether another of its group runs at the same time. */
  isTaken(record: ForecastRecord): boolean;
  /** Adds a record, or replaces the one of its id; the oldest beyond the limit goes. */
  put(record: ForecastRecord): void;
  remove(record: ForecastRecord): void;
}

/** An empty log. */
export function createForecastLog(limit: number): ForecastLog {
  const byId = new Map<string, ForecastRecord>();
  const groups = new Map<string, ForecastRecord[]>();
  const group = (record: ForecastRecord) => groups.get(auditGroupKey(record)) ?? [];

  function remove(record: ForecastRecord): void {
    byId.delete(record.id);
    const rest = group(record).filter(({ id }) => id !== record.id);
    if (rest.length) groups.set(auditGroupKey(record), rest);
    else groups.delete(auditGroupKey(record));
  }

  return {
    get: id => byId.get(id),
    all: () => [...byId.values()],
    group,
    // From the end: what a new forecast meets is nearly always the last one.
    isTaken: record => group(record).findLast(other => overlaps(other, record)) !== undefined,
    put(record) {
      const key = auditGroupKey(record);
      const members = groups.get(key) ?? [];
      const former = byId.get(record.id);
      members[former ? members.lastIndexOf(former) : members.length] = record;
      groups.set(key, members);
      byId.set(record.id, record);
      if (byId.size > limit) remove(byId.values().next().value!);
    },
    remove,
  };
}
