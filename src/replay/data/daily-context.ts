import { mergeBars } from '../../market-time/candles/bars';
import { appendReplayBar } from '../../market-time/candles/replay-bars';
import type { Bar } from '../../market-time/types';
import { candlesOf, missingFrames } from './contexts';
import { calendarReplayFrames, type Grid, validReplayCandle } from './frames';
import type { ReplayData } from './types';

/**
 * The candles of the week or the month with older days merged in; `through` is the replay's start. The candles that
 * were handed in stay as they are.
 */
export function prependReplayCalendarBars(
  grid: Grid,
  days: readonly Bar[],
  closed: readonly Bar[],
  current: Bar | undefined,
  through: number,
): { closed: Bar[]; current?: Bar } {
  const older = new Map(candlesOf(days, grid).map(candle => [candle.time, candle]));
  function extended(candle: Bar): Bar {
    const beginning = older.get(candle.time);
    if (!beginning) return candle;
    older.delete(candle.time);
    appendReplayBar([beginning], candle, grid.bucketTime);
    return beginning;
  }
  const known = closed.map(extended);
  const forming = current && extended(current);
  const left = [...older.values()];
  return {
    closed: [...left.filter(({ endTime }) => endTime! <= through), ...known],
    current: forming ?? left.find(({ endTime }) => endTime! > through),
  };
}

function fillCalendar(data: ReplayData, days: readonly Bar[]): void {
  for (const { key } of calendarReplayFrames) {
    const context = data.contexts.get(key)!;
    const { closed, current } = prependReplayCalendarBars(
      context,
      days,
      context.history,
      context.current,
      data.start,
    );
    context.history = closed;
    context.current = current;
    context.error = !closed.length;
  }
}

/**
 * Reads older days into a replay's daily context until it holds `wanted` or the source has no more. Weeks and months
 * follow, so that a restart finds them too. What was read before a failure stays.
 */
export async function extendReplayDailyContext(
  data: ReplayData,
  wanted: number,
  signal: AbortSignal,
  onPage?: (rows: Bar[]) => void,
): Promise<void> {
  const daily = data.contexts.get('1d')!;
  while (daily.history.length < wanted && data.readDailyBefore) {
    const before = Math.min(daily.history.at(0)?.time ?? Infinity, data.start);
    const page = await data.readDailyBefore(before, wanted - daily.history.length, signal);
    signal.throwIfAborted();
    const isOlder = (day: Bar) => validReplayCandle(day) && day.endTime! > day.time && day.endTime! <= before;
    const rows = mergeBars([], page.filter(isOlder), Infinity);
    if (!rows.length) return;
    daily.history = [...rows, ...daily.history];
    daily.error = false;
    fillCalendar(data, rows);
    data.unavailable = missingFrames(data.contexts);
    onPage?.(rows);
  }
}
