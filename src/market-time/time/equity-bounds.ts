import type { Frame, Span } from '../types';
import { nyCashClose } from './cash-calendar';
import { dateText, inNewYork, isWeekend, newYorkDate, sessionClock } from './clock';

/** Trading intervals by New York date ("20260105"), in minutes of that day, as a relay sends them. */
export type TradingHours = Record<string, readonly unknown[]>;

/** The two tables of a stock's trading hours; a date without an entry has the usual ones. */
export interface EquityHours {
  regularHours?: TradingHours;
  extendedHours?: TradingHours;
}

/** The span of a stock's bar; a day with a pause between its sessions names them. */
export interface EquitySpan extends Span {
  intervals?: Span[];
}

type Interval = [start: number, end: number];
type Unit = Pick<Frame, 'key' | 'minutes'>;

const minuteLength = 60_000;
const [preMarketOpen, regularOpen, regularClose, afterMarketClose] = [4 * 60, 570, 960, 20 * 60];
const afterMarket = 4 * 60;

/** The key of a date in a table of trading hours: 20260105. */
export const hoursKey = (date: number): string => dateText(date).replaceAll('-', '');
const isInterval = (pair: unknown): pair is Interval =>
  Array.isArray(pair) && pair.length === 2 && pair.every(Number.isInteger);
const holds = ([start, end]: Interval, minute: number) => start <= minute && minute < end;

/** The intervals of a date within a window of the day, in order, joined where they touch. */
export function tradingIntervals(listed: readonly unknown[], earliest: number, latest: number): Interval[] {
  const clipped = listed
    .filter(isInterval)
    .map(([start, end]): Interval => [Math.max(start, earliest), Math.min(end, latest)])
    .filter(([start, end]) => start < end)
    .sort((a, b) => a[0] - b[0]);
  const joined: Interval[] = [];
  for (const [start, end] of clipped) {
    const last = joined.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else joined.push([start, end]);
  }
  return joined;
}

/** The bar of a unit that holds a time, counted from the start of its session. */
function barWithin({ minutes = 0 }: Unit, time: number, session: Span): Span | undefined {
  const length = minutes * minuteLength;
  if (!(length > 0)) return undefined;
  const start = session.start + Math.floor((time - session.start) / length) * length;
  return { start, end: Math.min(start + length, session.end) };
}

/** The regular-hours bar of a stock that holds a time: the whole session for "1d", nothing outside the hours. */
export function ibkrEquityBounds(frame: Unit, time: number, regularHours?: TradingHours): Span | undefined {
  if (!Number.isFinite(time)) return undefined;
  const { minute } = sessionClock(time);
  const date = newYorkDate(time);
  if (isWeekend(date) || minute < regularOpen || minute >= regularClose) return undefined;
  const listed = regularHours?.[hoursKey(date)] ?? [[regularOpen, regularClose]];
  if (!Array.isArray(listed)) return undefined;
  const found = listed.filter(isInterval).find(interval => holds(interval, minute));
  if (!found) return undefined;
  const session = {
    start: inNewYork(date, Math.max(regularOpen, found[0])),
    end: inNewYork(date, Math.min(regularClose, found[1])),
  };
  return frame.key === '1d' ? session : barWithin(frame, time, session);
}

/** The trading intervals of a date from the pre-market to the after-market. */
function extendedDay(date: number, { regularHours, extendedHours }: EquityHours): Interval[] {
  const key = hoursKey(date);
  const listed = regularHours?.[key];
  const regular = listed && tradingIntervals(listed, regularOpen, regularClose);
  if (regular && !regular.length) return [];
  const extended = extendedHours?.[key];
  if (extended) return tradingIntervals(extended, preMarketOpen, afterMarketClose);
  const close = regular?.at(-1)?.[1] ?? nyCashClose(dateText(date), date);
  return close === undefined ? [] : [[preMarketOpen, Math.min(afterMarketClose, close + afterMarket)]];
}

/** The extended-hours bar of a stock that holds a time: the whole day for "1d", nothing outside the hours. */
export function ibkrEquityExtendedBounds(
  frame: Unit,
  time: number,
  hours: EquityHours = {},
): EquitySpan | undefined {
  if (!Number.isFinite(time)) return undefined;
  const { minute } = sessionClock(time);
  const date = newYorkDate(time);
  if (isWeekend(date)) return undefined;
  const schedule = extendedDay(date, hours);
  const active = schedule.findIndex(interval => holds(interval, minute));
  if (active < 0) return undefined;
  const intervals = schedule.map(([start, end]) => ({
    start: inNewYork(date, start),
    end: inNewYork(date, end),
  }));
  if (frame.key !== '1d') return barWithin(frame, time, intervals[active]);
  const day = { start: intervals[0].start, end: intervals.at(-1)!.end };
  return intervals.length > 1 ? { ...day, intervals } : day;
}
