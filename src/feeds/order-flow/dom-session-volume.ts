import { normalizeBars } from '../../market-time/candles/bars';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { tickPrice } from '../../market-time/levels/price-grid';
import { createSessionVolume } from '../../market-time/levels/session-volume';
import { globexBounds, minute } from '../../market-time/time/clock';
import type { Bar, Span } from '../../market-time/types';
import { type HistoryRequest, historyRequest, isFinal } from '../history-request';
import type { VolumeSnapshot } from '../types';

const gapLimit = 4 * 3_600_000;
const second = 1000;
/** Below this a tick carries no volume: what is left are the rounding errors of added and taken weights. */
const noWeight = 1e-9;

/** A stretch of the session without captured trades, at most 4 hours long. */
export interface VolumeGap {
  from: number;
  /** Exclusive. */
  to: number;
}

/** Volume by price since the session's open, as the ladder reads it. */
export interface VolumeProfile {
  firstTrade: number;
  lastTrade: number;
  /** Some volume is spread over the range of history bars, not counted from trades. */
  estimated: boolean;
  /** The capture did not run without a break since the session's first second. */
  partial: boolean;
  /** Captured trades of this session exist. */
  live: boolean;
  /** The captured price with the most volume. */
  poc?: number;
  volumeAtTick(tick: number): number;
  estimatedAtTick(tick: number): boolean;
  tradedTicks(): number[];
}

/** What is known of one session beside its captured trades. */
interface SessionCapture {
  bounds: Span;
  /** Start of the open capture window. */
  openAt?: number;
  /** Start of the span that is neither captured nor queued. */
  missingFrom: number;
  lastLive?: number;
  /** Trades up to this time are counted already. */
  acceptAfter: number;
  /** Nothing is missing since the session's first second. */
  isWhole: boolean;
  gaps: VolumeGap[];
  /** Estimated volume as changes from one tick to the next, so that a bar costs two entries whatever its range. */
  changes: Map<number, number>;
  estimate?: Map<number, number>;
  historicalFirst?: number;
  historicalLast?: number;
  restoredLast?: number;
}

const emptyCapture = (bounds: Span): SessionCapture => ({
  bounds,
  missingFrom: bounds.start,
  acceptAfter: -Infinity,
  isWhole: false,
  gaps: [],
  changes: new Map(),
});

function queueGaps({ gaps }: SessionCapture, start: number, end: number): void {
  for (let from = start; from < end; from += gapLimit)
    gaps.push({ from, to: Math.min(end, from + gapLimit) });
}

function estimatedByTick(session: SessionCapture): Map<number, number> {
  if (session.estimate) return session.estimate;
  const estimate = new Map<number, number>();
  let weight = 0;
  let from = 0;
  for (const [tick, change] of [...session.changes].sort(([a], [b]) => a - b)) {
    if (weight > noWeight) for (; from < tick; from++) estimate.set(from, weight);
    weight += change;
    from = tick;
  }
  session.estimate = estimate;
  return estimate;
}

/** The session volume of one contract and feed, kept while the page lives. */
export type DomSessionVolume = ReturnType<typeof createDomSessionVolume>;

/**
 * Counts the volume traded at each price since the futures session opened. What was not captured is queued as gaps,
 * for which the caller brings history bars; `saved` continues an earlier capture of the same session.
 */
export function createDomSessionVolume(tickSize: number, saved?: unknown, now = Date.now()) {
  const captured = createSessionVolume(tickSize);
  let session: SessionCapture | undefined;

  function restore({ firstTrade, lastTrade, levels }: VolumeSnapshot): void {
    for (const level of levels) {
      if (!Array.isArray(level)) continue;
      const [tick, volume] = level;
      if (Number.isSafeInteger(tick) && Number.isFinite(volume) && volume > 0)
        captured.add(tickPrice(tick, tickSize), volume, firstTrade);
    }
    if (!captured.lastProfile()) return;
    const bounds = globexBounds(now);
    session = {
      ...emptyCapture(bounds),
      restoredLast: lastTrade,
      acceptAfter: lastTrade,
      missingFrom: Math.min(bounds.end, slotStart(lastTrade, second) + second),
    };
    queueGaps(session, bounds.start, slotStart(firstTrade, second));
  }

  function start(time: number): void {
    const bounds = globexBounds(time);
    if (session && session.bounds.start > bounds.start) return;
    if (session?.bounds.start !== bounds.start)
      session = { ...emptyCapture(bounds), isWhole: slotStart(time, second) === bounds.start };
    if (session.openAt !== undefined) return;
    const { end } = session.bounds;
    const boundary = Math.min(end, slotStart(time, second));
    queueGaps(session, session.missingFrom, boundary);
    session.missingFrom = Math.max(session.missingFrom, boundary);
    if (boundary < end) session.openAt = boundary;
  }

  function stop(): void {
    if (session?.openAt === undefined) return;
    const { bounds, openAt, lastLive, missingFrom, acceptAfter } = session;
    session.isWhole = false;
    if (lastLive === undefined) session.missingFrom = Math.max(missingFrom, openAt);
    else {
      session.acceptAfter = Math.max(acceptAfter, lastLive);
      session.missingFrom = Math.max(missingFrom, Math.min(bounds.end, slotStart(lastLive, second) + second));
    }
    session.openAt = session.lastLive = undefined;
  }

  /** Counts a live trade; false when it was counted before or belongs to no open session. */
  function add(price: number, volume: number, time: number): boolean {
    if (!Number.isFinite(time)) return false;
    if (session?.openAt === undefined || time >= session.bounds.end) start(time);
    if (session?.openAt === undefined) return false;
    const { openAt, acceptAfter, bounds, lastLive = time } = session;
    if (time < openAt || time <= acceptAfter || time >= bounds.end) return false;
    captured.add(price, volume, time);
    session.lastLive = Math.max(lastLive, time);
    return true;
  }

  /** Spreads the volume of each bar evenly over its ticks and ends the oldest gap. */
  function finishGap(gap: VolumeGap, bars: readonly Bar[]): void {
    if (!session || gap !== session.gaps[0]) return;
    const { bounds, changes } = session;
    for (const { time, h, l, v = 0 } of bars) {
      if (time < gap.from || time >= gap.to || time < bounds.start || time >= bounds.end) continue;
      const low = Math.round(l / tickSize);
      const above = Math.round(h / tickSize) + 1;
      if (!(v > 0) || !Number.isSafeInteger(low) || !Number.isSafeInteger(above) || above <= low) continue;
      const weight = v / (above - low);
      changes.set(low, (changes.get(low) ?? 0) + weight);
      changes.set(above, (changes.get(above) ?? 0) - weight);
      session.historicalFirst = Math.min(session.historicalFirst ?? time, time);
      session.historicalLast = Math.max(session.historicalLast ?? time, time);
      session.estimate = undefined;
    }
    session.gaps.shift();
  }

  function capturedProfile() {
    const profile = captured.lastProfile();
    return session && profile && profile.firstTrade >= session.bounds.start ? profile : undefined;
  }

  /** The profile of the session of `now`, or nothing when nothing is known of it. */
  function lastProfile(now: number, { includeEstimates = true } = {}): VolumeProfile | undefined {
    if (session?.bounds.start !== globexBounds(now).start) return undefined;
    const { historicalFirst, historicalLast, restoredLast, isWhole } = session;
    const live = capturedProfile();
    const history = includeEstimates && historicalFirst !== undefined;
    if (!live && !history) return undefined;
    const estimated: ReadonlyMap<number, number> = includeEstimates ? estimatedByTick(session) : new Map();
    return {
      firstTrade: Math.min(history ? historicalFirst! : Infinity, live?.firstTrade ?? Infinity),
      lastTrade: Math.max(
        history ? historicalLast! : -Infinity,
        live?.lastTrade ?? -Infinity,
        restoredLast ?? -Infinity,
      ),
      estimated: estimated.size > 0,
      partial: !isWhole,
      live: Boolean(live),
      poc: live?.poc,
      volumeAtTick: tick => (estimated.get(tick) ?? 0) + (live?.volumeAtTick(tick) ?? 0),
      estimatedAtTick: tick => estimated.has(tick),
      tradedTicks: () => [...new Set([...estimated.keys(), ...(live?.tradedTicks() ?? [])])],
    };
  }

  /** The captured trades to save; estimates are made again from the history. */
  function snapshot(): VolumeSnapshot | undefined {
    const live = capturedProfile();
    if (!session || !live) return undefined;
    return {
      tickSize,
      sessionStart: session.bounds.start,
      firstTrade: live.firstTrade,
      lastTrade: Math.max(live.lastTrade, session.restoredLast ?? -Infinity),
      levels: [...live.tradedTicks()].map(tick => [tick, live.volumeAtTick(tick)]),
    };
  }

  if (continuesSession(saved, tickSize, now)) restore(saved);

  return {
    start,
    stop,
    add,
    /** The oldest stretch to back-fill. */
    nextGap: (): VolumeGap | undefined => session?.gaps[0],
    finishGap,
    lastProfile,
    snapshot,
    /** The price with the most captured volume, when the capture is of the session of `now`. */
    read: captured.read,
  };
}

function continuesSession(saved: unknown, tickSize: number, now: number): saved is VolumeSnapshot {
  if (!saved || typeof saved !== 'object') return false;
  const { sessionStart, firstTrade, lastTrade, levels, tickSize: savedTick } = saved as VolumeSnapshot;
  const { start, end } = globexBounds(now);
  return (
    sessionStart === start &&
    savedTick === tickSize &&
    Number.isFinite(firstTrade) &&
    Number.isFinite(lastTrade) &&
    firstTrade >= start &&
    lastTrade >= firstTrade &&
    lastTrade < end &&
    lastTrade <= now &&
    Array.isArray(levels)
  );
}

/**
 * Reads the bars of a gap: by the second, else by the minute. Fails at once where a second try would be wrong
 * (cancelled, session refused, rate limit).
 */
export async function loadDomVolumeGap(
  { from, to }: VolumeGap,
  retrieve: (request: HistoryRequest) => Promise<{ bars?: unknown }>,
): Promise<Bar[]> {
  const read = async (unit: number, step: number, start: number, end: number): Promise<Bar[]> => {
    if (end <= start) return [];
    const limit = Math.ceil((end - start) / step) + 1;
    const { bars } = await retrieve(historyRequest({ unit, size: 1 }, start, end, limit));
    if (!Array.isArray(bars)) throw new Error('Historique des volumes indisponible.');
    return normalizeBars(bars).filter(({ time }) => time >= start && time + step <= end);
  };
  try {
    const bars = await read(1, second, from, to);
    if (bars.length) return bars;
  } catch (error) {
    if (isFinal(error)) throw error;
  }
  return read(2, minute, Math.ceil(from / minute) * minute, slotStart(to, minute));
}
