import { calendarDay } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { cashSessionOf, historySession } from '../../providers/finviz/minute-returns/session';

/** The highest and the lowest price of a stock before a day of the market, over half a year and over a year. */
export interface FinvizRangeRecord {
  /** That day, YYYY-MM-DD. */
  day: string;
  high26?: number;
  low26?: number;
  high52?: number;
  low52?: number;
}

/** A day of the market with the sessions before it that ranges are made of. */
export interface RangeDay {
  /** UTC midnight of the day, and the same date as a text. */
  day: number;
  date: string;
  /** The sessions of the last 52 weeks, rising; those of the last 26 weeks are the last ones. */
  sessions: readonly number[];
}

const week = 7 * calendarDay;

/** The day to which the prices of a time belong: before the open, that is the session before. */
export function rangeDay(time: number): RangeDay {
  const { day, date } = historySession(time);
  const sessions: number[] = [];
  for (let one = day - 52 * week; one < day; one += calendarDay) if (cashSessionOf(one)) sessions.push(one);
  return { day, date, sessions };
}

const isRange = (high: number | undefined, low: number | undefined) =>
  low! > 0 && high! >= low! && high! < Infinity;

/** The range of some weeks; undefined unless it can be compared with. */
export function usableRange(
  record: FinvizRangeRecord,
  weeks: 26 | 52,
): { high: number; low: number } | undefined {
  const [high, low] = weeks === 26 ? [record.high26, record.low26] : [record.high52, record.low52];
  return isRange(high, low) ? { high: high!, low: low! } : undefined;
}

/** Makes the ranges of one stock from its days. A range with a hole, or with a day that is told in two ways, is none. */
export function nasdaqFinvizRanges(
  bars: readonly Pick<Bar, 'time' | 'h' | 'l'>[],
  { day, date, sessions }: RangeDay,
): FinvizRangeRecord {
  const days = new Map<number, { h: number; l: number } | undefined>();
  for (const { time, h, l } of bars) {
    const barDay = Math.floor(time / calendarDay) * calendarDay;
    if (!isRange(h, l) || !(barDay < day)) continue;
    const known = days.get(barDay);
    if (!days.has(barDay)) days.set(barDay, { h, l });
    else if (known?.h !== h || known.l !== l) days.set(barDay, undefined);
  }
  const rangeSince = (start: number) => {
    const found = sessions.filter(session => session >= start).map(session => days.get(session));
    const whole = found.filter(one => one !== undefined);
    return found.length && whole.length === found.length
      ? [Math.max(...whole.map(({ h }) => h)), Math.min(...whole.map(({ l }) => l))]
      : [];
  };
  const [high26, low26] = rangeSince(day - 26 * week);
  const [high52, low52] = rangeSince(day - 52 * week);
  return {
    day: date,
    ...(high26 && { high26, low26 }),
    ...(high52 && { high52, low52 }),
  };
}

/** What is left of a stored record: the ranges that can be compared with. */
export function storedRanges(
  stored: unknown,
  { date }: Pick<RangeDay, 'date'>,
): FinvizRangeRecord | undefined {
  const record = stored as FinvizRangeRecord | undefined;
  if (record?.day !== date) return undefined;
  const [half, whole] = [usableRange(record, 26), usableRange(record, 52)];
  return {
    day: date,
    ...(half && { high26: half.high, low26: half.low }),
    ...(whole && { high52: whole.high, low52: whole.low }),
  };
}
