import { withBand } from './errors/band';
import { createForecastLog } from './log';
import { mergeCopies, normalizeAuditRecord, withoutOutcome } from './record';
import type { AuditStore } from './store';
import type { ForecastCandidate, ForecastRecord, TimedClose } from './types';

const writeDelay = 1500;
const noExactClose = 'Clôture exacte absente à l’échéance (pause ou historique incomplet).';

/** Gives the closed minutes, rising in time. It stays the same function as long as they stay the same. */
export type AuditMinutes = () => readonly TimedClose[];

/** The log as it stood at a time. */
export interface AuditView {
  records: readonly Readonly<ForecastRecord>[];
  revision: number;
  loaded: boolean;
  /** French; empty when all is well. */
  status: string;
}

/** Freezes each forecast before its outcome exists, and scores it against the exact close at its target. */
export interface ForecastAudit {
  /** Settles once the stored log is merged or its read has failed. */
  ready: Promise<void>;
  /** The record that stands for a forecast; nothing when it is unsound or overlaps another of its group. */
  observe(candidate: ForecastCandidate | undefined): Readonly<ForecastRecord> | undefined;
  /** Scores the due records of a scope, and tells how many changed. */
  settle(market: { scope: string; bars: AuditMinutes; now: number }): number;
  /** Every scope without one. */
  read(view?: { scope?: string; now?: number }): AuditView;
  flush(): Promise<void>;
}

function asKnownAt(record: ForecastRecord, now: number): ForecastRecord {
  if (record.observedAt! > now) return withoutOutcome(record);
  return record.unscorableReason && record.targetTime > now
    ? { ...record, unscorableReason: undefined }
    : record;
}

/** An audit over a store; without one it lives in memory. */
export function createForecastAudit(
  store?: AuditStore,
  { limit = 6000, onChange }: { limit?: number; onChange?(): void } = {},
): ForecastAudit {
  let log = createForecastLog(limit);
  const state = { revision: 0, loaded: false, status: '' };
  const unsaved = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let settledWith: AuditMinutes | undefined;

  function notify(): void {
    state.revision++;
    onChange?.();
  }

  function keep(record: ForecastRecord): void {
    log.put(record);
    if (store) unsaved.add(record.id);
    notify();
    if (state.loaded && store) timer ??= setTimeout(flush, writeDelay);
  }

  /** Takes a stored record, which holds over what this window logged for the same time. */
  function adopt(stored: ForecastRecord): void {
    const own = log.get(stored.id);
    log.put(own ? mergeCopies(stored, own) : stored);
    settledWith = undefined;
  }

  async function load(): Promise<void> {
    try {
      const stored = ((await store?.load(limit)) ?? []).flatMap(one => normalizeAuditRecord(one) ?? []);
      const early = log.all();
      log = createForecastLog(limit);
      for (const record of stored.sort((a, b) => a.originTime - b.originTime).slice(-limit)) adopt(record);
      for (const record of early) {
        const first = log.get(record.id);
        if (first || !log.isTaken(record)) log.put(first ? mergeCopies(first, record) : record);
      }
    } catch {
      state.status = 'Historique local indisponible ; mesures conservées pendant cette session.';
    }
    state.loaded = true;
    notify();
    if (unsaved.size) timer = setTimeout(flush, writeDelay);
  }

  async function flush(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    if (!store || !state.loaded || !unsaved.size) return;
    const records = [...unsaved].flatMap(id => log.get(id) ?? []);
    unsaved.clear();
    try {
      for (const [index, standing] of (await store.save(records, limit)).entries()) {
        if (standing === records[index]) continue;
        if (standing.id !== records[index].id) log.remove(records[index]);
        adopt(standing);
      }
      state.status = '';
    } catch {
      for (const { id } of records) unsaved.add(id);
      state.status = 'Historique des prévisions non sauvegardé : stockage indisponible.';
    }
    notify();
  }

  return {
    ready: load(),
    flush,
    observe(candidate) {
      const offered = normalizeAuditRecord(candidate);
      if (!offered) return undefined;
      const known = log.get(offered.id);
      if (known || log.isTaken(offered)) return known;
      const record = offered.reference ? offered : withBand(withoutOutcome(offered), log.group(offered));
      keep(record);
      return record;
    },
    settle({ scope, bars, now }) {
      // A target in the daily break stays due for good: only other minutes can change that.
      if (bars === settledWith || !Number.isFinite(now)) return 0;
      settledWith = bars;
      const due = log
        .all()
        .filter(
          one => one.scope === scope && !one.reference && one.actual === undefined && one.targetTime <= now,
        );
      if (!due.length) return 0;
      const closes = new Map(bars().map(({ endTime, c }) => [endTime, c]));
      const lastEnd = bars().at(-1)?.endTime ?? -Infinity;
      const changed = due.flatMap(({ unscorableReason, ...record }): ForecastRecord | [] => {
        const actual = closes.get(record.targetTime);
        if (actual !== undefined) return { ...record, actual, observedAt: now };
        return !unscorableReason && lastEnd > record.targetTime
          ? { ...record, unscorableReason: noExactClose }
          : [];
      });
      changed.forEach(keep);
      return changed.length;
    },
    read({ scope, now = Infinity } = {}) {
      const records = log
        .all()
        .filter(record => (!scope || record.scope === scope) && record.originTime <= now)
        .map(record => asKnownAt(record, now));
      return { records, revision: state.revision, loaded: state.loaded, status: state.status };
    },
  };
}
