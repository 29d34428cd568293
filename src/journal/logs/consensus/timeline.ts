import type { Span } from '../../../market-time/types';
import { isSameScope } from '../../reasons/past-view';
import { isTime } from '../../reasons/stored-values';
import type { LogScope } from '../../reasons/types';
import { journalEntryInvalidated } from '../../trade/entry/tracked-entry';
import { packReasons } from '../packed-reasons';
import type { ConsensusLogRow, ConsensusObservation, ConsensusSetup } from '../types';
import { blocksSignal, type Ending, ended, endedUnseen, endingOf } from './endings';
import {
  expiryOf,
  historyLimit,
  isScope,
  measured,
  newestFirst,
  retainRows,
  scopeKey,
  storedRow,
  technicalRiskRecord,
} from './rows';
import { analysisLife, type ConsensusReading, isSameProposal, readConsensus } from './setup';

/** The proposals of the consensus, one after the other, in each market that this window has shown. */
export interface ConsensusTimeline {
  /** Adds stored proposals; true when there were new ones. */
  restore(values: unknown): boolean;
  /** Takes a pass of the journal; true when the list may have changed. */
  observe(observation: ConsensusObservation): boolean;
  /** The open proposal of the market on screen, and whether the consensus can't be read meanwhile. */
  readonly active: ConsensusLogRow | undefined;
  readonly paused: boolean;
  /** The trading session on screen and the time of the last pass. */
  readonly session: (Span & { clock: number }) | undefined;
  /** The proposals of the market on screen, from the newest on; of a replay none from later than now. */
  list(): readonly ConsensusLogRow[];
  /** The proposals that this window has opened or changed. */
  owned(): readonly ConsensusLogRow[];
}

/** What the timeline may be told. */
export interface ConsensusTimelineOptions {
  limit?: number;
  wallTime?(): number;
  /** Tells the proposals of this window from those of others. */
  instance?: string;
}

const riskFields = ['allowed', 'unavailable', 'accountLabel', 'timeframe', 'condition'] as const;

const isWithin = (time: number, span: Span | undefined) =>
  span !== undefined && time >= span.start && time < span.end;

/** Takes the newest verdict of the account's filter; the same row when it is the same. */
function withRisk(row: ConsensusLogRow, { technicalRisk }: ConsensusObservation): ConsensusLogRow {
  if (!technicalRisk) return row;
  const risk = technicalRiskRecord(technicalRisk[row.side]);
  if (riskFields.every(field => risk?.[field] === row.technicalRisk?.[field])) return row;
  const lastTechnicalBlock = risk?.allowed === false ? risk : row.lastTechnicalBlock;
  return { ...row, technicalRisk: risk, lastTechnicalBlock };
}

/** Takes the reasons of this moment, once in the life of a proposal; the same row when there are none. */
function withReasons(row: ConsensusLogRow, observation: ConsensusObservation, at: number): ConsensusLogRow {
  const reasons = row.packedReasons ? undefined : observation.reasons?.();
  return reasons?.length ? { ...row, packedReasons: packReasons(reasons), reasonsAt: at } : row;
}

/** A timeline that knows no proposal. */
export function createConsensusTimeline({
  limit = historyLimit,
  wallTime = Date.now,
  instance = crypto.randomUUID(),
}: ConsensusTimelineOptions = {}): ConsensusTimeline {
  const prefix = `${instance}:`;
  const open = new Map<string, ConsensusLogRow>();
  /** By market, the last proposal whose signal may not come again. */
  const blocked = new Map<string, ConsensusLogRow>();
  const ownedIds = new Set<string>();
  let history: readonly ConsensusLogRow[] = [];
  let count = 0;
  let current: string | undefined;
  let market: LogScope | undefined;
  let session: Span | undefined;
  let clock = Number.NaN;
  let paused = false;

  function keepOpen(key: string, row: ConsensusLogRow): void {
    ownedIds.add(row.id);
    open.set(key, row);
  }

  function addToHistory(rows: readonly ConsensusLogRow[]): void {
    const all = [...rows, ...history];
    history = retainRows(all, limit, wallTime());
    const kept = new Set(history);
    for (const row of all) {
      if (kept.has(row)) continue;
      ownedIds.delete(row.id);
      const key = scopeKey(row);
      if (blocked.get(key) === row) blocked.delete(key);
    }
  }

  function close(key: string, row: ConsensusLogRow, ending: Ending, setup?: ConsensusSetup): ConsensusLogRow {
    let finished = ended(row, ending);
    if (blocksSignal(finished)) {
      const newestKey = setup?.side === row.side ? setup.signalKey : undefined;
      finished = { ...finished, blockedSignalKey: newestKey ?? row.signalKey };
      blocked.set(key, finished);
    }
    open.delete(key);
    ownedIds.add(row.id);
    addToHistory([finished]);
    return finished;
  }

  /** Follows the open proposal; gives it back with its end when it has one. */
  function follow(
    key: string,
    known: ConsensusLogRow,
    observation: ConsensusObservation,
    reading: ConsensusReading,
  ): { row: ConsensusLogRow; changed: boolean } {
    const { at, fresh, directional, setup } = reading;
    let row = fresh ? withRisk(known, observation) : known;
    let changed = row !== known;
    const ending = endingOf(row, observation, reading);
    const isSame = isSameProposal(row, setup);
    if (ending) {
      const explained =
        isSame && at <= Math.max(row.lastSeen, ending.time) ? withReasons(row, observation, at) : row;
      if (explained !== row) row = { ...explained, lastSeen: at };
      return { row: close(key, row, ending, setup), changed: true };
    }
    if (directional && at > row.lastSeen) row = measured({ ...row, lastSeen: at });
    const explained = isSame ? withReasons(row, observation, at) : row;
    changed ||= explained !== row;
    if (explained !== known) keepOpen(key, explained);
    return { row: explained, changed };
  }

  /** Whether the signal of a setup has had its proposal already. */
  function isBlocked(key: string, { side, signalKey }: ConsensusSetup, at: number): boolean {
    const last = blocked.get(key);
    if (last?.side !== side || last.end! > at) return false;
    return last.end === at || !signalKey || signalKey === last.blockedSignalKey;
  }

  /** Opens the proposal of a setup, unless the market has already gone past it. */
  function begin(key: string, setup: ConsensusSetup, at: number, observation: ConsensusObservation): boolean {
    const { scope, time, price, priceTime = time } = observation;
    const { instrument, mode, session: feed } = scope!;
    const within = isWithin(at, session) ? session : undefined;
    const row = measured({
      ...setup,
      id: `${prefix}${++count}`,
      instrument,
      mode,
      session: feed,
      sessionStart: within?.start,
      sessionEnd: within?.end,
      start: at,
      lastSeen: at,
      expiresAt: expiryOf(at, setup.plannedDurationMs),
    });
    if (journalEntryInvalidated(row, priceTime <= time ? price : undefined, time)) return false;
    keepOpen(key, withReasons(row, observation, at));
    return true;
  }

  function observe(observation: ConsensusObservation): boolean {
    const { scope, time, observed, session: given, invalidatedSide } = observation;
    const key = isScope(scope) ? scopeKey(scope) : undefined;
    const shown = key !== undefined && given && given.start <= time ? given : undefined;
    const isBack = scope?.mode === 'replay' && time < clock;
    let changed = key !== current || shown?.start !== session?.start || isBack;
    current = key;
    market = scope;
    session = shown;
    clock = time;
    paused = false;
    if (key === undefined || !isTime(time)) return changed;

    let row = open.get(key);
    if (row && time < row.lastSeen) {
      // A live clock that was set back: this analysis tells nothing new.
      if (row.mode === 'live') return changed;
      close(key, row, { reason: 'interrupted', time: row.lastSeen });
      row = undefined;
      changed = true;
    }
    const reading = readConsensus(observation, row?.lastSeen);
    const { at, fresh, neutral, directional, setup } = reading;
    if (row) {
      const isUnread = fresh ? !directional && !neutral : time - row.lastSeen > analysisLife;
      paused = !observed || isUnread;
      const followed = follow(key, row, observation, reading);
      changed ||= followed.changed;
      if (followed.row.end === undefined) return changed;
      paused = false;
      row = followed.row;
    }
    const endsAfter = (finished: ConsensusLogRow | undefined) => (finished?.end ?? 0) > at;
    if (!setup || endsAfter(row)) {
      if (neutral && !endsAfter(blocked.get(key))) blocked.delete(key);
      return changed;
    }
    if (invalidatedSide === setup.side || isBlocked(key, setup, at)) return changed;
    return begin(key, setup, at, observation) || changed;
  }

  return {
    restore(values) {
      if (!Array.isArray(values)) return false;
      const known = new Set([...open.values(), ...history].map(({ id }) => id));
      const found = values
        .flatMap(value => storedRow(value) ?? [])
        .filter(({ id }) => !known.has(id) && !id.startsWith(prefix))
        .sort(newestFirst);
      const finished: ConsensusLogRow[] = [];
      for (const stored of found) {
        const key = scopeKey(stored);
        const row = endedUnseen(stored, wallTime());
        // Else it would stay open in the storage for ever.
        if (row !== stored) ownedIds.add(row.id);
        if (row.end === undefined && !open.has(key)) {
          open.set(key, row);
          continue;
        }
        finished.push(
          row.end === undefined ? ended(row, { reason: 'interrupted', time: row.lastSeen }) : row,
        );
        if (blocksSignal(row) && !blocked.has(key)) blocked.set(key, row);
      }
      addToHistory(finished);
      return found.length > 0;
    },
    observe,
    get active() {
      return current === undefined ? undefined : open.get(current);
    },
    get paused() {
      return paused;
    },
    get session() {
      return session && { ...session, clock };
    },
    list() {
      if (current === undefined || !isTime(clock)) return [];
      const active = open.get(current);
      const rows = history.filter(row => isSameScope(row, market));
      return [...(active ? [active] : []), ...rows].filter(
        ({ mode, end, lastSeen }) => mode === 'live' || (end ?? lastSeen) <= clock,
      );
    },
    owned: () => [...open.values(), ...history].filter(({ id }) => ownedIds.has(id)),
  };
}
