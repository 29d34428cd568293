/*
 * Makes a finished replay for tests out of a sorted list of one-second bars, with contexts
 * computed from the bars themselves instead of being loaded.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import { contextOf, finishReplay } from './contexts';
import { nativeReplayFrames, replayContextCount, replayGrid } from './frames';
import type { ReplayData } from './types';

/** A whole replay of MNQ from one-second bars: those before `start` make the contexts. */
export function replayOf(seconds: readonly Bar[], start: number, more: Partial<ReplayData> = {}): ReplayData {
  const split = firstBarFrom(seconds, start);
  const before = seconds.slice(0, split);
  const contexts = new Map(
    nativeReplayFrames.map(frame => [
      frame.key,
      contextOf(before, replayGrid(frame), start, replayContextCount(frame, 60)),
    ]),
  );
  const contract = {
    id: 'CON.F.US.MNQ.H26',
    symbolId: 'F.US.MNQ',
    name: 'MNQH6',
    tickSize: 0.25,
    tickValue: 0.5,
  };
  // `more` is spread last, so a test can replace any field. A different `count` doesn't rebuild
  // the contexts, which were already made for 60.
  return finishReplay({
    bars: seconds.slice(split),
    contexts,
    contract,
    start,
    count: 60,
    local: false,
    ...more,
  });
}
