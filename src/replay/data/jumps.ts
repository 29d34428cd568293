import { firstBarFrom } from '../../market-time/candles/bars';
import { globexBounds, sessionClock } from '../../market-time/time/clock';
import { replayStart } from '../../market-time/time/wall-time';
import type { Bar, NamedSession } from '../../market-time/types';
import { replayTradingDate } from './times';
import type { BarList, ReplayData, ReplayTarget } from './types';

/** When the replay's clock reveals an execution bar. */
export const replayBarAvailableAt = (data: Pick<ReplayData, 'executionPeriod'>, bar: Bar): number =>
  bar.time + (data.executionPeriod ?? 0);

/** When a price of a replay counts as quoted: a candle's close at the candle's end, a trade at its own time. */
export const replayQuoteTime = (
  { local, executionPeriod = 1000 }: Pick<ReplayData, 'local' | 'executionPeriod'>,
  time: number,
  now: number,
): number => (local ? time : Math.min(now, time + executionPeriod));

/**
 * The time of what is done while `index` bars are revealed: it lies between two bars. A minute may have begun before the
 * replay's start, and before a clock that has not revealed it yet.
 */
export const actionTime = ({ bars }: Pick<ReplayData, 'bars'>, index: number, clock: number): number =>
  index ? bars.at(index - 1)!.time : Math.min(clock, (bars.at(0)?.time ?? Infinity) - 1);

/** One candle of a unit back or forward, from `index` revealed bars and a clock. */
export function replayBarTarget(
  { bars, contexts, start, executionPeriod = 1000 }: ReplayData,
  key: string,
  index: number,
  playhead: number,
  direction: number,
): ReplayTarget {
  const { bucketTime, endTime } = contexts.get(key)!;
  const revealed = index > 0 ? bars.at(index - 1) : undefined;
  // A trade in the daily pause lies after the end of its own day: a step must still get over it.
  const endOf = ({ time }: Bar) => Math.max(endTime(time), time + executionPeriod);
  if (direction < 0) {
    const first = revealed ? firstBarFrom(bars, bucketTime(revealed.time)) : 0;
    return first ? { index: first, time: endOf(bars.at(first - 1)!) } : { index: 0, time: start - 1 };
  }
  const bar = revealed && playhead < endTime(revealed.time) ? revealed : bars.at(index);
  if (!bar) return { index, time: playhead };
  const limit = endOf(bar);
  return { index: firstBarFrom(bars, limit), time: Math.min(limit, bars.at(-1)!.time + executionPeriod) };
}

function firstBarWithin(bars: BarList, start: number, end: number): ReplayTarget | undefined {
  const index = firstBarFrom(bars, start);
  const bar = bars.at(index);
  return bar && bar.time < end ? { index: index + 1, time: bar.time } : undefined;
}

/** The first bar of a named session in the clock's trading day, counted as revealed. */
export function replaySessionTarget(
  bars: BarList,
  playhead: number,
  session: NamedSession,
): ReplayTarget | undefined {
  const day = globexBounds(playhead);
  const tradingDate = replayTradingDate(playhead);
  const date = session.start >= 18 * 60 ? sessionClock(day.start).date : tradingDate;
  const open = replayStart(`${date}T${session.from}`);
  const close = replayStart(session.end === 1440 ? `${tradingDate}T00:00` : `${date}T${session.to}`);
  return open === null || close === null ? undefined : firstBarWithin(bars, open, Math.min(close, day.end));
}

/** The first bar of a trading date (YYYY-MM-DD), counted as revealed. */
export function replayDateTarget(bars: BarList, date: string): ReplayTarget | undefined {
  const noon = replayStart(`${date}T12:00`);
  if (noon === null || replayTradingDate(noon) !== date) return undefined;
  const { start, end } = globexBounds(noon);
  return firstBarWithin(bars, start, end);
}
