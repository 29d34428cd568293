import { nyCashClose } from '../../market-time/time/cash-calendar';
import {
  calendarDay,
  dateText,
  globexBounds,
  inNewYork,
  isWeekend,
  newYorkDate,
} from '../../market-time/time/clock';
import { hoursKey, type TradingHours, tradingIntervals } from '../../market-time/time/equity-bounds';
import type { Span } from '../../market-time/types';
import type { OpeningWindow } from './types';

const cashOpen = 9 * 60 + 30;
const lastClose = 16 * 60;
const globexClose = 17 * 60;
/** No closure of the stock market lasts longer. */
const longestClosure = 30;

/** The regular New York session of a date, by a stock's own hours where they are listed. */
export function regularSession(date: number, hours?: TradingHours): Span | undefined {
  // On a holiday the close is missing: that interval doesn't count.
  const listed = hours?.[hoursKey(date)] ?? [[cashOpen, nyCashClose(dateText(date), date)]];
  if (isWeekend(date) || !Array.isArray(listed)) return undefined;
  const intervals = tradingIntervals(listed, cashOpen, lastClose);
  if (!intervals.length) return undefined;
  return { start: inNewYork(date, intervals[0][0]), end: inNewYork(date, intervals.at(-1)![1]) };
}

/** The end of the last regular session before a date. */
function previousClose(date: number, hours?: TradingHours): number | undefined {
  for (let days = 1; days <= longestClosure; days++) {
    const session = regularSession(date - days * calendarDay, hours);
    if (session) return session.end;
  }
  return undefined;
}

/** The opening whose gap counts at a time: of the New York session once it has begun, before that of the futures day. */
export function openingWindow(
  now: number,
  { equity = false, regularHours }: { equity?: boolean; regularHours?: TradingHours },
): OpeningWindow | undefined {
  const globex = globexBounds(now);
  if (!equity && now > globex.end) return undefined;
  const hours = equity ? regularHours : undefined;
  const date = newYorkDate(now);
  const session = regularSession(date, hours);
  if (session && session.start <= now && (equity ? now <= session.end : session.start >= globex.start)) {
    const previousCloseAt = previousClose(date, hours);
    return previousCloseAt === undefined ? undefined : { opening: 'ny', ...session, previousCloseAt };
  }
  if (equity) return undefined;
  const eve = newYorkDate(globex.start);
  const closeDate = isWeekend(eve) ? eve - 2 * calendarDay : eve;
  return { opening: 'globex', ...globex, previousCloseAt: inNewYork(closeDate, globexClose) };
}
