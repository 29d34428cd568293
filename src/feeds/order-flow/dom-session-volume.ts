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

/** The session volume of one contract and feed, kept while the page lives. */
export type DomSessionVolume = ReturnType<typeof createDomSessionVolume>;

/**
 * Counts the volume traded at each price since the futures session opened. What was not captured is queued as gaps,
 * for which the caller brings history bars; `saved` continues an earlier capture of the same session.
 */
export function createDomSessionVolume(tickSize: number, saved?: unknown, now = Date.now()) {
  const captured = createSessionVolume(tickSize);
  let session: Span | undefined;
  /** Start of the open capture window. */
  let openAt: number | undefined;
  /** Start of the span that is neither captured nor queued. */
  let missingFrom = 0;
  let lastLive: number | undefined;
  /** Trades up to this time are counted already. */
  let acceptAfter = -Infinity;
  let exactCoverage = false;
  let gaps: VolumeGap[] = [];
  /** Estimated volume as changes from one tick to the next, so that a bar costs two entries whatever its range. */
  let changes = new Map<number, number>();
  let estimate: Map<number, number> | undefined;
  let historicalFirst: number | undefined;
  let historicalLast: number | undefined;
  let restoredLast: number | undefined;

  const queueGaps = (start: number, end: number) => {
    for (let from = start; from < end; from += gapLimit)
      gaps.push({ from, to: Math.min(end, from + gapLimit) });
  };

  function restore(snapshot: VolumeSnapshot): void {
    const bounds = globexBounds(now);
    const { firstTrade, lastTrade } = snapshot;
    for (const level of snapshot.levels) {
      if (!Array.isArray(level)) continue;
      const [tick, volume] = level;
      if (Number.isSafeInteger(tick) && Number.isFinite(volume) && volume > 0)
        captured.add(tickPrice(tick, tickSize), volume, firstTrade);
    }
    if (!captured.lastProfile()) return;
    session = bounds;
    restoredLast = acceptAfter = lastTrade;
    queueGaps(bounds.start, slotStart(firstTrade, second));
    missingFrom = Math.min(bounds.end, slotStart(lastTrade, second) + second);
  }

  function start(time: number): void {
    const bounds = globexBounds(time);
    if (session && session.start > bounds.start) return;
    if (session?.start !== bounds.start) {
      session = bounds;
      openAt = lastLive = historicalFirst = historicalLast = restoredLast = undefined;
      acceptAfter = -Infinity;
      exactCoverage = slotStart(time, second) === bounds.start;
      missingFrom = bounds.start;
      gaps = [];
      changes = new Map();
      estimate = undefined;
    }
    if (openAt !== undefined) return;
    const boundary = Math.min(session.end, slotStart(time, second));
    queueGaps(missingFrom, boundary);
    missingFrom = Math.max(missingFrom, boundary);
    if (boundary < session.end) openAt = boundary;
  }

  function stop(): void {
    if (openAt === undefined || !session) return;
    exactCoverage = false;
    if (lastLive === undefined) missingFrom = Math.max(missingFrom, openAt);
    else {
      acceptAfter = Math.max(acceptAfter, lastLive);
      missingFrom = Math.max(missingFrom, Math.min(session.end, slotStart(lastLive, second) + second));
    }
    openAt = lastLive = undefined;
  }

  /** Counts a live trade; false when it was counted before or belongs to no open session. */
  function add(price: number, volume: number, time: number): boolean {
    if (!Number.isFinite(time)) return false;
    if (openAt === undefined || time >= session!.end) start(time);
    if (openAt === undefined || time < openAt || time <= acceptAfter || time >= session!.end) return false;
    captured.add(price, volume, time);
    lastLive = Math.max(lastLive ?? time, time);
    return true;
  }

  /** Spreads the volume of each bar evenly over its ticks and ends the oldest gap. */
  function finishGap(gap: VolumeGap, bars: readonly Bar[]): void {
    if (!session || gap !== gaps[0]) return;
    for (const { time, h, l, v = 0 } of bars) {
      if (time < gap.from || time >= gap.to || time < session.start || time >= session.end) continue;
      const low = Math.round(l / tickSize);
      const above = Math.round(h / tickSize) + 1;
      if (!(v > 0) || !Number.isSafeInteger(low) || !Number.isSafeInteger(above) || above <= low) continue;
      const weight = v / (above - low);
      changes.set(low, (changes.get(low) ?? 0) + weight);
      changes.set(above, (changes.get(above) ?? 0) - weight);
      historicalFirst = Math.min(historicalFirst ?? time, time);
      historicalLast = Math.max(historicalLast ?? time, time);
      estimate = undefined;
    }
    gaps.shift();
  }

  function estimatedByTick(): Map<number, number> {
    if (estimate) return estimate;
    estimate = new Map();
    let weight = 0;
    let from = 0;
    for (const [tick, change] of [...changes].sort(([a], [b]) => a - b)) {
      if (weight > noWeight) for (; from < tick; from++) estimate.set(from, weight);
      weight += change;
      from = tick;
    }
    return estimate;
  }

  function capturedProfile() {
    const profile = captured.lastProfile();
    return session && profile && profile.firstTrade >= session.start ? profile : undefined;
  }

  /** The profile of the session of `now`, or nothing when nothing is known of it. */
  function lastProfile(now: number, { includeEstimates = true } = {}): VolumeProfile | undefined {
    if (!session || session.start !== globexBounds(now).start) return undefined;
    const live = capturedProfile();
    const history = includeEstimates && historicalFirst !== undefined;
    if (!live && !history) return undefined;
    const estimated: ReadonlyMap<number, number> = includeEstimates ? estimatedByTick() : new Map();
    return {
      firstTrade: Math.min(history ? historicalFirst! : Infinity, live?.firstTrade ?? Infinity),
      lastTrade: Math.max(
        history ? historicalLast! : -Infinity,
        live?.lastTrade ?? -Infinity,
        restoredLast ?? -Infinity,
      ),
      estimated: estimated.size > 0,
      partial: !exactCoverage,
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
      sessionStart: session.start,
      firstTrade: live.firstTrade,
      lastTrade: Math.max(live.lastTrade, restoredLast ?? -Infinity),
      levels: [...live.tradedTicks()].map(tick => [tick, live.volumeAtTick(tick)]),
    };
  }

  if (continuesSession(saved, tickSize, now)) restore(saved);

  return {
    start,
    stop,
    add,
    /** The oldest stretch to back-fill. */
    nextGap: (): VolumeGap | undefined => gaps[0],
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
