import { appendReplayBar } from '../../market-time/candles/replay-bars';
import { calendarCandleBounds } from '../../market-time/time/clock';
import type { Bar, Span } from '../../market-time/types';
import { calendarReplayFrames, type Grid, replayFrames, spanGrid } from './frames';
import type { ReplayContext, ReplayData } from './types';

/** The candles that some bars make on a grid, each with its own end. */
export function candlesOf(bars: Iterable<Bar>, { bucketTime, endTime }: Grid): Bar[] {
  const candles: Bar[] = [];
  for (const bar of bars) appendReplayBar(candles, bar, bucketTime);
  for (const candle of candles) candle.endTime = endTime(candle.time);
  return candles;
}

/** A unit's context from the bars before the start: its newest closed candles, and the one still forming. */
export function contextOf(bars: Iterable<Bar>, grid: Grid, start: number, limit = Infinity): ReplayContext {
  const candles = candlesOf(bars, grid);
  const last = candles.at(-1);
  return {
    ...grid,
    history: candles.filter(({ endTime }) => endTime! <= start).slice(-limit),
    current: last && last.endTime! > start ? last : undefined,
  };
}

/** The labels of the units whose history is missing, shortest first. */
export const missingFrames = (contexts: ReplayData['contexts']): string[] =>
  replayFrames.filter(({ key }) => contexts.get(key)?.error).map(({ label }) => label);

/** Completes a replay that has the contexts of its fixed units: weeks and months are made of its days. */
export function finishReplay(
  loaded: Omit<ReplayData, 'unavailable'>,
  calendarSpan: (key: string, time: number) => Span = calendarCandleBounds,
): ReplayData {
  const { contexts, start } = loaded;
  const { history, current, error } = contexts.get('1d')!;
  const days = current ? [...history, current] : history;
  for (const { key } of calendarReplayFrames) {
    const grid = spanGrid(time => calendarSpan(key, time));
    contexts.set(key, { ...contextOf(days, grid, start), error });
  }
  return { ...loaded, unavailable: missingFrames(contexts) };
}
