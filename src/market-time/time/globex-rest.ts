import type { Span } from '../types';
import { isGoodFriday, isRestDay, nyCashClose } from './cash-calendar';
import {
  dateText,
  globexBounds,
  globexSession,
  globexStartAfterClose,
  inNewYork,
  newYorkDate,
} from './clock';

const [usualClose, earlyClose, goodFridayClose] = [17 * 60, 13 * 60, 9 * 60 + 15];
const usualCashClose = 16 * 60;

/** The time from which the trading of a date may be over. */
function firstClose(date: number): number {
  const isUsual = nyCashClose(dateText(date), date) === usualCashClose;
  return inNewYork(date, isUsual ? usualClose : isGoodFriday(date) ? goodFridayClose : earlyClose);
}

/** The opening after a trading day, when the last bar of that day ended at a time; nothing while the day goes on. */
function openingAfter(end: number): number | undefined {
  if (!Number.isFinite(end)) return undefined;
  const { end: close } = globexBounds(end - 1);
  const isOver = end === close || (end < close && end >= firstClose(newYorkDate(close)));
  return isOver ? globexStartAfterClose(close) : undefined;
}

/** The opening after one on whose day nobody trades. */
function openingAfterRestDay(opening: number): number | undefined {
  return isRestDay(globexSession(opening).date)
    ? globexStartAfterClose(globexBounds(opening).end)
    : undefined;
}

/**
 * Whether the futures market rested from the end of one bar to the start of the next: over the daily break, a weekend,
 * the rest of a shortened day or a holiday on which nobody trades.
 */
export function followsGlobexBreak(previousEnd: number, nextStart: number): boolean {
  let opening = openingAfter(previousEnd);
  while (opening !== undefined && opening < nextStart) opening = openingAfterRestDay(opening);
  return opening === nextStart;
}

/** The hours of a trading day in which the futures trade for certain; nothing in a break or on a day of rest. */
export function globexTradingHours(time: number): Span | undefined {
  const { date, open } = globexSession(time);
  const hours = { start: globexBounds(time).start, end: firstClose(date) };
  return open && !isRestDay(date) && time < hours.end ? hours : undefined;
}

/** When trading goes on after a bar that ended at a time; nothing when the market had no reason to rest then. */
export function globexStartAfterRest(previousEnd: number): number | undefined {
  let start = openingAfter(previousEnd);
  for (let next = start; next !== undefined; next = openingAfterRestDay(next)) start = next;
  return start;
}
