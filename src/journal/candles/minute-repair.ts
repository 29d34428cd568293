import { historyRequest, retrieveBars } from '../../feeds/history-request';
import { equityIntradayBounds } from '../../feeds/shown-bounds';
import type { FeedKey, LiveMarketState } from '../../feeds/types';
import { externalMinuteHistory, slotStart } from '../../market-time/candles/external-chart-history';
import { globexBounds, minute } from '../../market-time/time/clock';
import type { Bar, Span } from '../../market-time/types';

const windowLength = 240 * minute;
const retryAfterFailure = 120_000;
const retryAfterSuccess = 60_000;
const requestLimit = 32_000;

/** Reads the closed minutes of a window from a feed; nothing when it can't be asked now. */
export type RequestMinutes = (
  market: LiveMarketState,
  window: Span,
  signal: AbortSignal,
) => Promise<readonly Bar[]> | undefined;

/** Minutes of VevozudU's history with the session's token. */
export function zirivezMinutes(token: () => string | undefined): RequestMinutes {
  return ({ contract }, { start, end }, signal) => {
    const current = token();
    if (!current || !contract) return undefined;
    const request = historyRequest({ unit: 2, size: 1 }, start, end, windowLength / minute);
    return retrieveBars(contract.id, request, current, signal).then(bars =>
      token() === current ? bars : [],
    );
  };
}

/** What the repair needs. */
export interface MinuteRepairNeeds {
  /** The live market; nothing while a replay runs. */
  market(): LiveMarketState | undefined;
  /** The feeds that can be asked. */
  requests: Partial<Record<FeedKey, RequestMinutes>>;
  /** Minutes were added. */
  repaired(): void;
}

/** Minutes of the last four hours that were read again because the live series had holes. */
export interface MinuteRepair {
  /** Asks for the missing minutes unless it has just been tried; a future may look beyond its trading day. */
  start(now: number, includePriorSession?: boolean): void;
  /** The repaired minutes of the market's contract. */
  bars(): readonly Bar[];
}

interface Attempt {
  bars: readonly Bar[];
  before: number;
  contractId: string;
  running: boolean;
  retryAt: number;
}

const noBars: readonly Bar[] = [];

function sessionOf(market: LiveMarketState, now: number): Span | undefined {
  if (market.contract?.secType === 'STK')
    return equityIntradayBounds(market, { key: '1d', minutes: 1440 }, now);
  const session = globexBounds(now);
  return now >= session.start && now < session.end ? session : undefined;
}

/** The repair of one panel. What it learned of a market is dropped with that market. */
export function createMinuteRepair({ market, requests, repaired }: MinuteRepairNeeds): MinuteRepair {
  const attempts = new WeakMap<LiveMarketState, Attempt>();

  function windowOf(state: LiveMarketState, now: number, includePriorSession: boolean): Span | undefined {
    const session = sessionOf(state, now);
    if (!session) return undefined;
    const end = slotStart(now, minute);
    const isWide = includePriorSession && state.contract?.secType !== 'STK';
    const start = Math.max(end - windowLength, isWide ? -Infinity : session.start);
    return start < end ? { start, end } : undefined;
  }

  async function run(
    state: LiveMarketState,
    attempt: Attempt,
    { start, end }: Span,
    request: Promise<readonly Bar[]>,
    now: number,
  ): Promise<void> {
    try {
      const rows = await request;
      const isCurrent = market() === state && attempts.get(state) === attempt;
      if (!isCurrent || state.contract?.id !== attempt.contractId) return;
      const fresh = rows.filter(bar => bar.time >= start && bar.time + minute <= end);
      const known = { closed: [...attempt.bars] };
      const { closed, accepted } = externalMinuteHistory(fresh, known, { now, cutoff: end });
      if (!accepted) return;
      attempt.bars = closed.filter(({ time }) => time >= end - windowLength);
      attempt.retryAt = now + retryAfterSuccess;
      repaired();
    } catch {
      // The journal keeps the candles that it could verify, and a later window is tried again.
    } finally {
      attempt.running = false;
    }
  }

  return {
    start(now, includePriorSession = false) {
      const state = market();
      const { contract } = state ?? {};
      if (!state?.feedReady || !contract || state.abort.signal.aborted) return;
      const window = windowOf(state, now, includePriorSession);
      const before = attempts.get(state);
      if (!window || before?.running || before?.before === window.end || now < (before?.retryAt ?? 0)) return;
      const signal = AbortSignal.any([state.abort.signal, AbortSignal.timeout(requestLimit)]);
      const request = requests[state.feedProvider]?.(state, window, signal);
      if (!request) return;
      const attempt: Attempt = {
        bars: before?.contractId === contract.id ? before.bars : noBars,
        before: window.end,
        contractId: contract.id,
        running: true,
        retryAt: now + retryAfterFailure,
      };
      attempts.set(state, attempt);
      void run(state, attempt, window, request, now);
    },
    bars() {
      const state = market();
      const attempt = state && attempts.get(state);
      return attempt && attempt.contractId === state.contract?.id ? attempt.bars : noBars;
    },
  };
}
