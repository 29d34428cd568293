import type { MarketState } from '../../feeds/types';
import type { HourlyStatisticsRow } from '../../market-time/minute-file/globex-hours';
import { fixedPeriodStart, minute } from '../../market-time/time/clock';
import { secondFrames } from '../../market-time/time/frames';
import { readChartSeconds } from '../minutes/chart-minutes';
import { minuteLabel } from '../minutes/session-minutes';
import { type Horizon, trailingWindows, withinDates } from '../selection/calendar';

/** A trading day; `time` is midnight UTC of its date. */
export interface PerformanceDay {
  date: string;
  time: number;
  open: number;
  close: number;
}

/** How far the market moved from the open of a period to its close. */
export interface PerformanceRow {
  /** Its first and last trading date; with the clock for a candle of seconds. */
  start: string;
  end: string;
  open: number;
  close: number;
  points: number;
  percent: number;
}

/** A period: its trailing window and, where its calendar block isn't so many months or one day, its weeks. */
export interface PerformancePeriod extends Horizon {
  label: string;
  weeks?: 1 | 2;
}

/** The periods of a session or more, shortest first. */
export const performancePeriods: ReadonlyMap<string, PerformancePeriod> = new Map<string, PerformancePeriod>([
  ['day', { label: '1 jour', sessions: 1 }],
  ['week', { label: '1 semaine', sessions: 5, weeks: 1 }],
  ['two-weeks', { label: '2 semaines', sessions: 10, weeks: 2 }],
  ['month', { label: '1 mois', months: 1 }],
  ['two-months', { label: '2 mois', months: 2 }],
  ['quarter', { label: '3 mois', months: 3 }],
  ['semester', { label: '6 mois', months: 6 }],
  ['year', { label: '1 an', months: 12 }],
]);

const isMeasurable = (open: number, close: number) => open > 0 && Number.isFinite(open + close);

/** The sound days of hourly rows, oldest first. */
export function performanceDays(rows: readonly HourlyStatisticsRow[]): PerformanceDay[] {
  return rows
    .filter(row => row.length >= 6)
    .map(row => ({ date: row[0], time: Date.parse(row[0]), open: row[2], close: row.at(-1) as number }))
    .filter(({ time, open, close }) => Number.isFinite(time) && isMeasurable(open, close))
    .sort((a, b) => a.time - b.time);
}

/** The move from the open of one day to the close of another. */
export function periodPerformance(
  { date: start, open }: Pick<PerformanceDay, 'date' | 'open'>,
  { date: end, close }: Pick<PerformanceDay, 'date' | 'close'>,
): PerformanceRow {
  return { start, end, open, close, points: close - open, percent: ((close - open) / open) * 100 };
}

function calendarStart(time: number, { months, weeks }: PerformancePeriod): number {
  if (weeks) return fixedPeriodStart(weeks === 1 ? { week: true } : {}, time);
  if (!months) return time;
  const day = new Date(time);
  return Date.UTC(day.getUTCFullYear(), day.getUTCMonth() - (day.getUTCMonth() % months));
}

function calendarBlocks(days: readonly PerformanceDay[], period: PerformancePeriod): [number, number][] {
  const blocks = new Map<number, [first: number, last: number]>();
  for (const [place, { time }] of days.entries()) {
    const start = calendarStart(time, period);
    blocks.set(start, [blocks.get(start)?.[0] ?? place, place]);
  }
  return [...blocks.values()];
}

/** The calendar blocks, or with `continuous` the window that trails each day, that end between two dates; newest first. */
export function marketPerformance(
  rows: readonly HourlyStatisticsRow[],
  key: string,
  continuous: boolean,
  from = '',
  to = '',
): PerformanceRow[] {
  const period = performancePeriods.get(key);
  if (!period) return [];
  const days = performanceDays(rows);
  const dates = days.map(({ date }) => date);
  return (continuous ? trailingWindows(dates, period) : calendarBlocks(days, period))
    .filter(([, last]) => withinDates(dates[last], from, to))
    .map(([first, last]) => periodPerformance(days[first], days[last]))
    .reverse();
}

/** The closed candles of a second unit of the shown market, newest first. */
export function secondPerformance(
  state: MarketState | undefined,
  key: string,
  from = '',
  to = '',
): PerformanceRow[] {
  const size = secondFrames.find(frame => frame.key === key)?.size;
  if (!size) return [];
  const rows: PerformanceRow[] = [];
  readChartSeconds(state, key, (date, _minute, open, _high, _low, close, elapsed) => {
    if (!withinDates(date, from, to) || !isMeasurable(open, close)) return;
    const label = (time: number) => `${date} · ${minuteLabel(time / minute, true)} NY`;
    rows.push(
      periodPerformance({ date: label(elapsed), open }, { date: label(elapsed + size * 1000), close }),
    );
  });
  return rows.reverse();
}
