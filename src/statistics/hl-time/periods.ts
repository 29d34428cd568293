import { dateText, weekOf } from '../../market-time/time/clock';
import { withinDates } from '../selection/calendar';
import { byHighest, byLowest, clockMinute, type ExtremeMark, type SessionExtremes } from './sessions';

/** Inclusive bounds on a move; an absent one doesn't limit. */
export interface MoveBounds {
  unit: 'percent' | 'points';
  min?: number;
  max?: number;
}

/** What gives one high and one low. */
export type HlPeriod = 'day' | 'week' | 'month' | 'year';

/** Which sessions and periods count. */
export interface HlFilters {
  period?: HlPeriod;
  /** Trading dates, inclusive; empty for no bound. */
  from?: string;
  to?: string;
  /** "1" for Monday to "5" for Friday; empty for all. */
  weekday?: string;
  change?: MoveBounds;
  range?: MoveBounds;
}

/** The moves of a period; per cents are of its open. */
export interface PeriodMoves {
  changePoints: number;
  changePercent: number;
  rangePoints: number;
  rangePercent: number;
}

/** A period that the filters kept. */
export interface PeriodExtremes extends PeriodMoves {
  key: string;
  open: number;
  close: number;
  /** Dates of its first and last session. */
  first: string;
  last: string;
  high: ExtremeMark;
  low: ExtremeMark;
}

/** A line of the highest highs or the lowest lows. */
export type RankedExtreme = ExtremeMark & PeriodMoves & { key: string };

/** The rankings, and how the extremes of all kept periods spread over the New York hours. */
export interface HlTimeStats {
  count: number;
  highs: RankedExtreme[];
  lows: RankedExtreme[];
  hours: { hour: number; high: number; low: number }[];
}

/** A move of exactly 1 % may come out of the division a hair short. */
export const tolerance = 1e-9;
const rankedRows = 50;

/** The weekday of a trading date, 0 for Sunday. */
export const weekdayOf = (date: string): number => new Date(date).getUTCDay();

function periodKey(date: string, period: HlPeriod): string {
  if (period === 'week') return dateText(weekOf(Date.parse(date)));
  return date.slice(0, { day: 10, month: 7, year: 4 }[period]);
}

function isWithin(bounds: MoveBounds | undefined, points: number, percent: number): boolean {
  const value = bounds?.unit === 'percent' ? percent : points;
  return value >= (bounds?.min ?? -Infinity) - tolerance && value <= (bounds?.max ?? Infinity) + tolerance;
}

/** Groups the chosen sessions into periods and keeps those whose moves lie within the bounds. */
export function filteredPeriods(sessions: readonly SessionExtremes[], filters: HlFilters): PeriodExtremes[] {
  const { period = 'day', from, to, weekday, change, range } = filters;
  const periods = new Map<string, Omit<PeriodExtremes, keyof PeriodMoves>>();
  for (const { date, open, close, high, low } of sessions) {
    if (!withinDates(date, from, to) || (weekday && weekdayOf(date) !== Number(weekday))) continue;
    const key = periodKey(date, period);
    const known = periods.get(key);
    if (!known) {
      periods.set(key, { key, open, close, first: date, last: date, high, low });
      continue;
    }
    if (date < known.first) Object.assign(known, { first: date, open });
    if (date > known.last) Object.assign(known, { last: date, close });
    if (byHighest(high, known.high) < 0) known.high = high;
    if (byLowest(low, known.low) < 0) known.low = low;
  }
  return [...periods.values()].flatMap(one => {
    const changePoints = one.close - one.open;
    const rangePoints = one.high.price - one.low.price;
    const changePercent = (100 * changePoints) / one.open;
    const rangePercent = (100 * rangePoints) / one.open;
    const isKept =
      isWithin(change, changePoints, changePercent) && isWithin(range, rangePoints, rangePercent);
    return isKept ? { ...one, changePoints, changePercent, rangePoints, rangePercent } : [];
  });
}

function ranking(periods: readonly PeriodExtremes[], side: 'high' | 'low'): RankedExtreme[] {
  const order = side === 'high' ? byHighest : byLowest;
  return [...periods]
    .sort((a, b) => order(a[side], b[side]))
    .slice(0, rankedRows)
    .map(period => {
      const { key, changePoints, changePercent, rangePoints, rangePercent } = period;
      return { key, ...period[side], changePoints, changePercent, rangePoints, rangePercent };
    });
}

/** Ranks the extremes of the kept periods and counts them by hour. */
export function hlTimeStats(sessions: readonly SessionExtremes[], filters: HlFilters): HlTimeStats {
  const periods = filteredPeriods(sessions, filters);
  const hours = Array.from({ length: 24 }, (_, hour) => ({ hour, high: 0, low: 0 }));
  for (const period of periods)
    for (const side of ['high', 'low'] as const) hours[Math.floor(clockMinute(period[side]) / 60)][side]++;
  return {
    count: periods.length,
    highs: ranking(periods, 'high'),
    lows: ranking(periods, 'low'),
    hours: hours.filter(({ high, low }) => high || low),
  };
}
