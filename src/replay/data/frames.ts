import { soundPrices } from '../../market-time/candles/bars';
import { calendarDay, globexBounds, minute } from '../../market-time/time/clock';
import {
  frames,
  historyLimit,
  replayMinuteContextBars,
  stretchHistoryLimit,
} from '../../market-time/time/frames';
import type { Bar, Span } from '../../market-time/types';
import type { CalendarReplayFrame, NativeReplayFrame, ReplayContext, ReplayFrame } from './types';

/** The unit of the execution bars, but for a broker's minutes. */
export const secondFrame: NativeReplayFrame = {
  key: '1s',
  label: '1 s',
  unit: 1,
  size: 1,
  minutes: 1 / 60,
  period: 1000,
};

/** The 13 units of a fixed length, from the second to the day. */
export const nativeReplayFrames: readonly NativeReplayFrame[] = [
  secondFrame,
  ...frames.flatMap(({ key, label, unit, size, minutes }) =>
    unit && size && minutes
      ? [{ key, label, unit, size, minutes, period: Math.round(minutes * minute) }]
      : [],
  ),
];

/** The week and the month. */
export const calendarReplayFrames: readonly CalendarReplayFrame[] = [
  { key: '1w', label: '1 semaine', calendar: true },
  { key: '1mo', label: '1 mois', calendar: true },
];

/** Every unit of a replay, shortest first. */
export const replayFrames: readonly ReplayFrame[] = [...nativeReplayFrames, ...calendarReplayFrames];

/** The keys of the units of 1 to 30 seconds. */
export const replaySecondKeys: ReadonlySet<string> = new Set(
  nativeReplayFrames.filter(({ unit }) => unit === 1).map(({ key }) => key),
);

/** Whether a replay is so long that its seconds are packed and its series trimmed. */
export const isLongReplay = (start: number, end: number): boolean => end - start > 10 * calendarDay;

/** Where the candles of a unit start and end. */
export type Grid = Pick<ReplayContext, 'bucketTime' | 'endTime'>;

/** The grid of spans that cost time to find: the last one is kept while times stay inside it. */
export function spanGrid(spanOf: (time: number) => Span): Grid {
  let last: Span | undefined;
  const span = (time: number) => {
    if (!last || time < last.start || time >= last.end) last = spanOf(time);
    return last;
  };
  return { bucketTime: time => span(time).start, endTime: time => span(time).end };
}

/** The grid of a unit: Globex sessions for the day, else whole periods from an anchor. */
export function replayGrid({ key, period }: NativeReplayFrame, anchor = 0): Grid {
  if (key === '1d') return spanGrid(globexBounds);
  const bucketTime = (time: number) => anchor + Math.floor((time - anchor) / period) * period;
  return { bucketTime, endTime: time => bucketTime(time) + period };
}

/** How many closed candles a unit keeps before the start, when the trader asked for `count`. */
export function replayContextCount({ key, minutes }: NativeReplayFrame, count: number): number {
  if (key === '1m') return replayMinuteContextBars;
  return minutes < 30 || key === '1d' ? Math.max(count, stretchHistoryLimit) : historyLimit;
}

/** Whether a bar from outside can be replayed. */
export function validReplayCandle(bar: Bar): boolean {
  return Number.isSafeInteger(bar.time) && soundPrices(bar) && Number.isFinite(bar.v) && bar.v! >= 0;
}

/** The longest replay of a broker's seconds, in minutes. */
export const secondReplayLimit = 1440;
