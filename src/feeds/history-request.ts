import { type HistoryRow, normalizeBars } from '../market-time/candles/bars';
import { calendarDay as day, minute } from '../market-time/time/clock';
import { frames, historyLimit, sessionHistoryLimit, stretchHistoryLimit } from '../market-time/time/frames';
import type { Bar, Frame } from '../market-time/types';
import { isCancelled } from '../shell/net/failures';
import { postOrTake } from './zirivez/asked-ahead';
import { ZirivezError } from './zirivez/zirivez-rest';

/** The units that the service has bars of. */
export const timeFrames = frames.filter(({ unit }) => unit);

/** The unit that is read first for a chart: its own where the service has it. */
export const firstFrame = (shown: unknown): Frame =>
  timeFrames.find(({ key }) => key === shown) ?? timeFrames.find(({ key }) => key === '5m')!;

/** What a history request asks for, apart from the contract. */
export interface HistoryRequest {
  startTime: string;
  endTime: string;
  /** 1 second, 2 minute, 3 hour, 4 day. */
  unit: number;
  unitNumber: number;
  /** The service answers the newest bars of the window, up to this number. */
  limit: number;
  includePartialBar: boolean;
}

/** A request for the bars of one unit between two times. */
export function historyRequest(
  frame: Pick<Frame, 'unit' | 'size'>,
  start: number,
  end: number,
  limit: number,
  includePartialBar = false,
): HistoryRequest {
  return {
    startTime: new Date(start).toISOString(),
    endTime: new Date(end).toISOString(),
    unit: frame.unit!,
    unitNumber: frame.size!,
    limit,
    includePartialBar,
  };
}

/** What one refresh asks for: the whole history at first and after a long pause, else the newest bars. */
export function refreshRequest(
  frame: Pick<Frame, 'key' | 'unit' | 'size' | 'minutes'>,
  loadedAt: number | undefined,
  end: number,
): HistoryRequest {
  const minutes = frame.minutes!;
  if (frame.unit === 1) {
    const start = loadedAt === undefined ? end - 8 * day : loadedAt - 2 * minutes * minute;
    return historyRequest(frame, start, end, stretchHistoryLimit);
  }
  if (loadedAt !== undefined && end - loadedAt <= 6 * minutes * minute)
    return historyRequest(frame, end - 7 * day, end, 8, true);
  // The market trades 5 days of 7 and not around the clock, hence the margin.
  const days = Math.max(8, Math.ceil((historyLimit * minutes * 2.25) / 1440) + 5);
  return historyRequest(frame, end - days * day, end, fullLimits[frame.key] ?? historyLimit, true);
}

const fullLimits: Record<string, number> = {
  '1m': sessionHistoryLimit,
  '5m': stretchHistoryLimit,
  '15m': stretchHistoryLimit,
  '1d': stretchHistoryLimit,
};

/** The address of the history and what it is sent. */
export const barsPath = '/History/retrieveBars';
export const barsBody = (contractId: string, request: HistoryRequest) => ({
  contractId,
  live: false,
  ...request,
});

/** Reads bars of a contract from VevozudU's history, in rising time. */
export async function retrieveBars(
  contractId: string,
  request: HistoryRequest,
  token: string | undefined,
  signal: AbortSignal,
  withoutBars = 'Bougies manquantes',
): Promise<Bar[]> {
  const { bars } = await postOrTake(barsPath, barsBody(contractId, request), token, signal);
  if (!Array.isArray(bars)) throw new Error(withoutBars);
  return normalizeBars(bars as HistoryRow[]);
}

/** The HTTP status of a refused call; nothing for a failure of the network. */
export function errorStatus(error: unknown): number | undefined {
  return error instanceof ZirivezError ? error.status : undefined;
}

/** A failure after which asking the same in other words would be wrong: cancelled, session refused, rate limit. */
export function isFinal(error: unknown): boolean {
  const status = errorStatus(error);
  return isCancelled(error) || status === 401 || status === 429;
}
