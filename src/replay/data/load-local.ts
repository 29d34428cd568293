import type { Contract } from '../../feeds/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import { finishReplay } from './contexts';
import { isLongReplay, nativeReplayFrames, replayGrid } from './frames';
import { ReplaySecondIndex } from './packed-seconds';
import { readTickReplay } from './ticks/replay-local';
import type { TickProgress, TickZone } from './ticks/types';
import type { EmptyReplay, ReplayData } from './types';

/** Which range is wanted from the tick files of one contract. */
export interface LocalReplayRequest {
  contract: Contract;
  files: readonly File[];
  start: number;
  /** May be infinite. */
  minutes: number;
  /** Candles before the start. */
  count: number;
  zone: TickZone;
  /** Where the replay ends at the latest. */
  maximumEnd?: number;
  signal: AbortSignal;
  progress?: TickProgress;
}

/** The replay of a range of tick files. */
export async function loadLocalReplay(request: LocalReplayRequest): Promise<ReplayData | EmptyReplay> {
  const { contract, files, start, minutes, count, zone, maximumEnd = Infinity, signal, progress } = request;
  const end = Math.min(start + minutes * minute, maximumEnd);
  const { packed, candles, nextTick } = await readTickReplay(
    files,
    zone,
    { start, end },
    count,
    signal,
    progress,
  );
  const seconds = new ReplaySecondIndex(packed);
  const bars = seconds.slice(firstBarFrom(seconds, start));
  if (!bars.length) return { bars: [], nextTick };
  const contexts = new Map(
    nativeReplayFrames.map(frame => [frame.key, { ...replayGrid(frame), ...candles.get(frame.key)! }]),
  );
  return finishReplay({
    bars,
    contexts,
    contract,
    start,
    count,
    local: true,
    long: isLongReplay(start, end),
  });
}
