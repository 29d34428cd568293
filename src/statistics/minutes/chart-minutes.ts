import type { MarketState } from '../../feeds/types';
import {
  type HourlyStatisticsRow,
  validOHLC,
  volatilityBuckets,
} from '../../market-time/minute-file/globex-hours';
import { dateText, globexBounds, minute, newYorkDate, sessionClock } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { chartMinuteBars, chartSecondBars } from './chart-bars';
import type { SessionMinuteVisitor } from './session-minutes';

/** What the chart's own candles are called. */
export const chartName = (state: MarketState | undefined): string =>
  state?.contract?.name || 'Graphique actif';

const closingDate = (sessionEnd: number) => dateText(newYorkDate(sessionEnd));

/** Hands over the bars that lie in a session and that `keep` wants, which is told the session's open and close. */
function readSessionBars(
  bars: readonly Bar[],
  visit: SessionMinuteVisitor,
  keep: (time: number, start: number, end: number) => boolean = () => true,
): void {
  let [start, end] = [0, 0];
  let date = '';
  for (const { time, o, h, l, c, v } of bars) {
    if (time < start || time >= end) {
      ({ start, end } = globexBounds(time));
      date = closingDate(end);
    }
    if (time >= start && time < end && keep(time, start, end))
      visit(date, (time - start) / minute, o, h, l, c, time - start, v);
  }
}

/** Hands over the closed bars of a second unit of the shown market. */
export function readChartSeconds(
  state: MarketState | undefined,
  key: string,
  visit: SessionMinuteVisitor,
): void {
  readSessionBars(chartSecondBars(state, key), visit);
}

/** Hands over the minutes of the shown market whose candle of `width` minutes has closed, at 17:00 at the latest. */
export function readChartMinutes(
  state: MarketState | undefined,
  visit: SessionMinuteVisitor,
  width = 1,
): void {
  const cutoff = state?.replayTime ?? Date.now();
  const length = width * minute;
  readSessionBars(
    chartMinuteBars(state, cutoff),
    visit,
    (time, start, end) => Math.min(end, start + (Math.floor((time - start) / length) + 1) * length) <= cutoff,
  );
}

/**
 * The hours of the shown market. `completeSessions` leaves out the running session; with `includeDaily` a finished
 * daily bar stands for its whole session as one hour, and the rows are no longer sorted.
 */
export function chartVolatilityRows(
  state: MarketState | undefined,
  now = Date.now(),
  completeSessions = false,
  includeDaily = completeSessions,
): HourlyStatisticsRow[] {
  const cutoff = state?.replayTime ?? now;
  const buckets = volatilityBuckets();
  for (const { time, o, h, l, c } of chartMinuteBars(state, cutoff)) {
    const clock = sessionClock(time);
    buckets.add(clock.date, Math.floor(clock.minute / 60), time, o, h, l, c);
  }
  if (!completeSessions) return buckets.rows();

  const rows = new Map(buckets.rows().map(row => [row[0], row]));
  const runningEnd = globexBounds(cutoff).end;
  if (cutoff < runningEnd) rows.delete(closingDate(runningEnd));
  const daily = includeDaily ? state?.series.get('1d') : undefined;
  for (const { time, o, h, l, c } of [...(daily?.indicatorHistory ?? []), ...(daily?.closed ?? [])]) {
    if (!Number.isFinite(time) || !validOHLC(o, h, l, c)) continue;
    const { end } = globexBounds(time);
    if (end <= cutoff) rows.set(closingDate(end), [closingDate(end), 18, o, h, l, c]);
  }
  return [...rows.values()];
}
