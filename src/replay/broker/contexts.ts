import { mergeBars } from '../../market-time/candles/bars';
import { calendarCandleBounds, calendarDay, inNewYork, newYorkDate } from '../../market-time/time/clock';
import { ibkrEquityBounds, type TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar, Span } from '../../market-time/types';
import { contextOf } from '../data/contexts';
import {
  type Grid,
  nativeReplayFrames,
  replayContextCount,
  replayGrid,
  spanGrid,
  validReplayCandle,
} from '../data/frames';
import type { NativeReplayFrame, ReplayContext } from '../data/types';

/** What a broker gave of the time before the start. */
export interface Lookback {
  minutes: Bar[];
  /** Absent in a replay of minutes. `from` is the time from which none is missing. */
  seconds?: { bars: Bar[]; from: number };
  days: readonly Bar[];
}

const noon = 12 * 60;

/** The week ("1w") or the month of a stock: from the first opening bell to the last close. */
export function cashReplayCalendar(key: string, time: number, regularHours?: TradingHours): Span {
  const futures = calendarCandleBounds(key, inNewYork(newYorkDate(time), noon));
  const first = newYorkDate(futures.start) + calendarDay;
  const sessionOf = (date: number) => ibkrEquityBounds({ key: '1d' }, inNewYork(date, noon), regularHours);
  let last = newYorkDate(futures.end);
  while (last > first && !sessionOf(last)) last -= calendarDay;
  return { start: inNewYork(first, 9 * 60 + 30), end: sessionOf(last)?.end ?? inNewYork(last, 16 * 60) };
}

function stockGrid(frame: NativeReplayFrame, hours: TradingHours): Grid {
  const { bucketTime, endTime } = replayGrid(frame);
  return spanGrid(
    time => ibkrEquityBounds(frame, time, hours) ?? { start: bucketTime(time), end: endTime(time) },
  );
}

/** The contexts of the fixed units. `stockHours` are given for a stock only. */
export function brokerContexts(
  { minutes, seconds, days }: Lookback,
  start: number,
  count: number,
  stockHours?: TradingHours,
): Map<string, ReplayContext> {
  // The relay has no bar yet of the minute in which the replay starts.
  const thisMinute = Math.floor(start / 60_000) * 60_000;
  const minuteInput = [...minutes, ...(seconds?.bars.filter(({ time }) => time >= thisMinute) ?? [])];

  function frameContext(frame: NativeReplayFrame): ReplayContext {
    const grid = stockHours ? stockGrid(frame, stockHours) : replayGrid(frame);
    const isSeconds = frame.unit === 1;
    const context = contextOf(isSeconds ? (seconds?.bars ?? []) : minuteInput, grid, start);
    let { history } = context;
    if (isSeconds) history = history.filter(({ time }) => time >= seconds!.from);
    if (frame.key === '1d') {
      const whole = history.filter(({ time }) => time >= minuteInput[0].time);
      const read = days.filter(day => validReplayCandle(day) && day.endTime! <= start);
      history = mergeBars(whole, read, Infinity);
    }
    history = history.slice(-replayContextCount(frame, count));
    return { ...context, history, error: !history.length && !(isSeconds && !seconds) };
  }
  return new Map(nativeReplayFrames.map(frame => [frame.key, frameContext(frame)]));
}
