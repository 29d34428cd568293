import { errorStatus, historyRequest } from '../../feeds/history-request';
import { post } from '../../feeds/zirivez/zirivez-rest';
import { type HistoryRow, normalizeBars } from '../../market-time/candles/bars';
import { calendarDay, minute } from '../../market-time/time/clock';
import type { Bar, Span } from '../../market-time/types';
import { pause } from '../../shell/abortable';
import { isTimeout } from '../../shell/net/failures';
import { replayGrid, secondFrame } from './frames';
import type { NativeReplayFrame, ReplayContext } from './types';

/** Why a request is being sent a second time. */
export type Retry = 'quota' | 'network';

/** Who reads which contract, and whom to tell of a wait. */
export interface HistoryAccess {
  contractId: string;
  token: string;
  signal: AbortSignal;
  /** Told the reason when a wait begins, and nothing when it is over. */
  onRetry?(retry?: Retry): void;
}

/** Tells which block of execution bars is being read. */
export type BlockProgress = (block: number, total: number, retry?: Retry) => void;

type Unit = Pick<NativeReplayFrame, 'unit' | 'size' | 'period'>;

/** The service gives 20 000 bars at most, and counts both ends of a range. */
const blockPeriods = 19_999;
const requestLimit = 30_000;
const retryDelays: Record<Retry, number> = { quota: 31_000, network: 1500 };

function retryOf(error: unknown): Retry | undefined {
  const status = errorStatus(error);
  if (status === undefined) return isTimeout(error) || error instanceof TypeError ? 'network' : undefined;
  if (status === 429) return 'quota';
  return status === 408 || status >= 500 ? 'network' : undefined;
}

/** The newest bars that start in a range. A rate limit or a passing failure is waited out once. */
async function retrieveBars(access: HistoryAccess, frame: Unit, { start, end }: Span, limit: number) {
  if (start >= end) return [];
  const { contractId, token, signal, onRetry } = access;
  const body = { contractId, live: false, ...historyRequest(frame, start, end, limit) };
  const ask = () => post('/History/retrieveBars', body, token, signal, requestLimit);
  const { bars } = await ask().catch(async error => {
    signal.throwIfAborted();
    const retry = retryOf(error);
    if (!retry) throw error;
    onRetry?.(retry);
    await pause(retryDelays[retry], signal);
    onRetry?.();
    return ask();
  });
  if (!Array.isArray(bars)) throw new Error('VevozudU n’a pas renvoyé de liste de bougies.');
  return normalizeBars(bars as HistoryRow[]).filter(({ time }) => time >= start && time < end);
}

/** The range of a replay, as far as it lies in the past. */
export function pastRange(start: number, minutes: number, period = secondFrame.period): Span {
  return { start, end: Math.min(start + minutes * minute, Math.floor(Date.now() / period) * period) };
}

/** In how many requests a range is read. */
export const blockCount = ({ start, end }: Span, period = secondFrame.period): number =>
  Math.ceil((end - start) / (blockPeriods * period));

/** Reads the bars of a range, one block after the other. */
export async function* replayBlocks(
  access: HistoryAccess,
  range: Span,
  progress?: BlockProgress,
  frame: Unit = secondFrame,
): AsyncGenerator<Bar[]> {
  const total = blockCount(range, frame.period);
  for (let block = 1; block <= total; block++) {
    access.signal.throwIfAborted();
    const start = range.start + (block - 1) * blockPeriods * frame.period;
    const end = Math.min(range.end, start + blockPeriods * frame.period);
    const onRetry = (retry?: Retry) => progress?.(block, total, retry);
    progress?.(block, total);
    const limit = Math.ceil((end - start) / frame.period) + 1;
    yield retrieveBars({ ...access, onRetry }, frame, { start, end }, limit);
  }
}

/** VevozudU's bars of so many minutes from a start on, as one list. */
export async function loadReplay(
  access: HistoryAccess,
  start: number,
  minutes: number,
  progress?: BlockProgress,
  frame: Unit = secondFrame,
): Promise<Bar[]> {
  const bars: Bar[] = [];
  for await (const block of replayBlocks(access, pastRange(start, minutes, frame.period), progress, frame))
    for (const bar of block) bars.push(bar);
  return bars;
}

/** The newest `count` candles of a unit that had closed at a time, on the service's own grid. */
export async function loadReplayContext(
  access: HistoryAccess,
  start: number,
  frame: NativeReplayFrame,
  count: number,
): Promise<ReplayContext> {
  const reach = 3 * count * frame.period;
  const oldest = start - Math.max(8 * calendarDay, reach);
  const recent = frame.unit === 1 ? start - Math.max(30 * minute, reach) : oldest;
  let bars = await retrieveBars(access, frame, { start: recent, end: start }, count + 1);
  if (bars.length < count) {
    const older = await retrieveBars(access, frame, { start: oldest, end: recent }, count + 1 - bars.length);
    bars = [...older, ...bars];
  }
  const grid = replayGrid(frame, bars.at(-1)?.time);
  // Only days are moved onto the grid: that of the hours may have been another one before the clocks changed.
  const spanOf = ({ time }: Bar) =>
    frame.key === '1d'
      ? { time: grid.bucketTime(time), endTime: grid.endTime(time) }
      : { endTime: time + frame.period };
  const closed = bars.map(bar => ({ ...bar, ...spanOf(bar) })).filter(({ endTime }) => endTime <= start);
  return { ...grid, history: closed.slice(-count) };
}
