/*
 * Builds sessions with their extremes from the candles of the shown chart or replay. Minute
 * candles go in first; in a replay they stop where its own finer or equal bars begin, so no
 * stretch is counted twice. Both kinds pass through one adder, which finds the trading date of a
 * bar and decides how precisely the time of each extreme is known. Nothing after the cutoff, which
 * is the replay's clock or the present, may enter.
 */
import type { MarketState } from '../../feeds/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import {
  calendarDay,
  dateText,
  globexBounds,
  inNewYork,
  minute,
  newYorkDate,
} from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ReplayData } from '../../replay/data/types';
import { nextTask } from '../../shell/next-task';
import { createHlSessions, type SessionExtremes } from './sessions';

/** The shown market; that of a replay has its own bars, the unplayed ones included. */
export type ShownMarket = Pick<MarketState, 'series' | 'replayTime'> & {
  replayData?: Pick<ReplayData, 'bars' | 'executionPeriod'>;
};

const second = 1000;
const barsBetweenPauses = 50_000;

function minuteCandles({ series }: ShownMarket): Bar[] {
  const { indicatorHistory, sessionMinutes, closed, current } = series.get('1m') ?? {};
  const bars = new Map<number, Bar>();
  // The lists can overlap. A later list replaces an earlier bar of the same time, so the current
  // candle wins over the others.
  for (const list of [indicatorHistory, sessionMinutes, closed, current && [current]])
    for (const bar of list ?? []) bars.set(bar.time, bar);
  return [...bars.values()];
}

/** Places bars that start between two times in their sessions. */
function createBarSessions(earliest: number, cutoff: number, isReplay: boolean) {
  const sessions = createHlSessions();
  // Remembers the session of the last bar, so that the bounds are worked out only when a bar
  // leaves it. The empty span makes the first bar look them up.
  let day = { start: 0, end: 0, date: '' };

  function recordedTime({ time }: Bar, recorded: number | undefined, width: number): number | undefined {
    // Keeps a recorded time only if it lies inside its bar and not after the cutoff. Written as a
    // negation, the test also turns away NaN.
    if (recorded === undefined || !(recorded >= time && recorded < time + width && recorded <= cutoff))
      return;
    // A replay writes a minute's start where it doesn't know the second.
    return isReplay && width > second && recorded === time ? undefined : recorded;
  }

  function add(bar: Bar, width: number): void {
    const { time, v } = bar;
    if (!Number.isFinite(time) || time < earliest || time > cutoff) return;
    if (time < day.start || time >= day.end) {
      const { start, end } = globexBounds(time);
      // A time outside the bounds found for it belongs to no session, as with a bar in the daily
      // break.
      if (time < start || time >= end) return;
      // The date is that of the session's end in New York, so a bar of Monday 19:00 counts for
      // Tuesday.
      day = { start, end, date: dateText(newYorkDate(end)) };
    }
    // Without a usable recorded time, the extreme is placed at the start of its bar.
    const highTime = recordedTime(bar, bar.hTime, width);
    const lowTime = recordedTime(bar, bar.lTime, width);
    sessions.add(day.date, {
      open: bar.o,
      high: bar.h,
      low: bar.l,
      close: bar.c,
      volume: Number.isFinite(v) && v! >= 0 ? v : undefined,
      elapsed: time - day.start,
      highElapsed: (highTime ?? time) - day.start,
      lowElapsed: (lowTime ?? time) - day.start,
      highPrecision: width === second || highTime !== undefined ? 'Seconde' : 'Minute',
      lowPrecision: width === second || lowTime !== undefined ? 'Seconde' : 'Minute',
    });
  }
  return { add, list: sessions.list };
}

/** The sessions of the shown market, from a trading date on. A replay gives only the bars that have ended. */
export async function chartSessions(
  state: ShownMarket | undefined,
  signal?: AbortSignal,
  from = '',
): Promise<SessionExtremes[]> {
  if (!state) return [];
  const isReplay = state.replayTime !== undefined;
  const cutoff = state.replayTime ?? Date.now();
  // A year that is still being typed lies before every candle.
  const firstDate = Date.parse(from);
  // A trading date opens at 18:00 the evening before: 2024-05-07 starts on 6 May. An empty date
  // parses to NaN, fails the comparison and sets no limit.
  const earliest = firstDate > 0 ? inNewYork(firstDate - calendarDay, 18 * 60) : -Infinity;
  const sessions = createBarSessions(earliest, cutoff, isReplay);
  const { bars = [], executionPeriod = second } = state.replayData ?? {};

  // On a live chart the limit is infinite, so the minute still forming counts. In a replay whose
  // bars begin at 09:30, the 09:29 candle is the last one taken.
  const minutesEnd = isReplay ? Math.min(cutoff, bars.at(0)?.time ?? cutoff) : Infinity;
  for (const bar of minuteCandles(state)) if (bar.time + minute <= minutesEnd) sessions.add(bar, minute);

  for (let place = firstBarFrom(bars, earliest); place < bars.length; place++) {
    const bar = bars.at(place)!;
    // Bars are in time order, so the first one that has not ended closes the loop. Taking it would
    // reveal prices the replay has yet to play.
    if (bar.time + executionPeriod > cutoff) break;
    sessions.add(bar, executionPeriod);
    // Long replays hold many bars; at every 50,000th place the loop lets the page work and then
    // checks for cancellation.
    if (place % barsBetweenPauses) continue;
    await nextTask();
    signal?.throwIfAborted();
  }
  return sessions.list();
}
