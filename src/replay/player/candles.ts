import { updateAverages, updateCrossedAverages } from '../../feeds/closed-indicators';
import type { AlertSink, LiveSeries } from '../../feeds/types';
import { foldPrices } from '../../market-time/candles/bars';
import { addSessionSummary, summarizeSessions } from '../../market-time/candles/session-summaries';
import { type NextBarStats, nextBarStats } from '../../market-time/indicators/next-bar';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { replayFrames, secondFrame } from '../data/frames';
import type { ReplayContext, ReplayData, ReplayFrame } from '../data/types';
import type { ReplayMarket } from '../types';

/** A long replay cuts its second candles back to the first number once they pass the second. */
const keptSeconds = 20_000;
const mostSeconds = 24_000;
/** The indicators of long replays and of second candles read so many closed candles. */
export const indicatorCandles = 3000;
/** Every named session lies in the last days, also over a long weekend. */
const summarizedMinutes = 4 * 1440;

/** One unit of a running replay. */
export interface ReplayUnit {
  frame: ReplayFrame;
  grid: ReplayContext;
  series: LiveSeries;
}

/** Whether the execution bars are minutes: there are then no second candles. */
export const isMinuteReplay = ({ executionPeriod }: ReplayData): boolean => executionPeriod === minute;

/** The units that the bars of a replay move. */
export function activeUnits({ replayData: data, series }: ReplayMarket): ReplayUnit[] {
  return replayFrames
    .filter(({ unit }) => unit !== 1 || !isMinuteReplay(data))
    .map(frame => ({ frame, grid: data.contexts.get(frame.key)!, series: series.get(frame.key)! }));
}

const windows = new WeakMap<Bar[], Bar[]>();

/** Days of 5-second candles would be read again twelve times a minute. A window that slides costs its new candle only. */
function indicatorWindow({ long }: Pick<ReplayData, 'long'>, frame: ReplayFrame, closed: Bar[]): Bar[] {
  if (!(long || frame.unit === 1) || closed.length <= indicatorCandles) return closed;
  let newest = windows.get(closed);
  if (newest?.at(-1) === closed.at(-2)) {
    newest!.shift();
    newest!.push(closed.at(-1)!);
  } else if (newest?.at(-1) !== closed.at(-1))
    windows.set(closed, (newest = closed.slice(-indicatorCandles)));
  return newest!;
}

/** The series of a unit over closed candles that become its own, without averages yet. */
export function createReplaySeries(
  data: ReplayData,
  frame: ReplayFrame,
  closed: Bar[],
  current: Bar | undefined,
): LiveSeries {
  const { endTime, error } = data.contexts.get(frame.key)!;
  let counted: { revision: number; stats: NextBarStats } | undefined;
  const series: LiveSeries = {
    closed,
    current: current && { ...current, endTime: current.endTime ?? endTime(current.time) },
    alerts: [],
    replay: true,
    loadedAt: data.start,
    error,
    revision: 0,
    lastTradeTime: -Infinity,
  };
  if (frame === secondFrame) return series;
  if (frame.key === '1m') {
    series.sessionMinutes = series.indicatorHistory = closed;
    series.sessionSummaries = summarizeSessions(closed.slice(-summarizedMinutes));
  }
  // Many candles close between two looks of a table, and whoever copies the series doesn't want them counted.
  return Object.defineProperty(series, 'nextBarStats', {
    get() {
      const { revision } = series;
      if (counted?.revision !== revision)
        counted = { revision, stats: nextBarStats(indicatorWindow(data, frame, series.closed)) };
      return counted.stats;
    },
  });
}

/** Computes the averages of every unit but the second; nothing is alerted. */
export function warmReplayIndicators(state: ReplayMarket): void {
  for (const frame of replayFrames) {
    if (frame === secondFrame) continue;
    const series = state.series.get(frame.key)!;
    updateAverages(series, undefined, indicatorWindow(state, frame, series.closed));
  }
}

/** Closes a unit's candle once `time` has reached its end; true when it did. Without `alerts` its indicators are left for later. */
export function closeReplayCandle(
  state: ReplayMarket,
  { frame, series }: ReplayUnit,
  time: number,
  alerts?: AlertSink,
): boolean {
  const { current: candle, closed } = series;
  if (!candle || time < candle.endTime!) return false;
  closed.push(candle);
  series.current = undefined;
  series.revision++;
  if (state.long && frame.unit === 1 && closed.length > mostSeconds)
    closed.splice(0, closed.length - keptSeconds);
  if (series.sessionSummaries) addSessionSummary(series.sessionSummaries, candle);
  if (!alerts || frame === secondFrame) return true;
  const { label } = frame;
  guard('closed candle', () => alerts.closedBar(state, label, closed, closed.length - 1, candle.endTime!));
  guard('closed indicators', () =>
    updateCrossedAverages(
      alerts,
      state,
      series,
      label,
      candle.endTime!,
      indicatorWindow(state, frame, closed),
    ),
  );
  return true;
}

/** Adds a bar to a unit whose due candle has been closed. */
export function addToCandle({ grid, series }: ReplayUnit, bar: Bar): void {
  const { time, o, h, l, c, v = 0, hTime = time, lTime = time } = bar;
  const { current } = series;
  if (current) {
    foldPrices(current, { h, l, c, hTime, lTime });
    current.v = (current.v ?? 0) + v;
    return;
  }
  const endTime = grid.endTime(time);
  // A trade in the daily pause belongs to a day, a week or a month that is already closed.
  if (time < endTime) series.current = { time: grid.bucketTime(time), endTime, o, h, l, c, v, hTime, lTime };
}
