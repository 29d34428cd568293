import { calendarDay, globexBounds, globexStartAfterClose } from '../market-time/time/clock';

/** Trading days and weeks, between which the market rests. */
const hasRest = (intervalMs: number) => intervalMs === calendarDay || intervalMs === 7 * calendarDay;

const isClose = (time: number) => globexBounds(time - 1).end === time;

/** When the bar after one that ended at a time starts. */
export function nextBarStart(end: number, intervalMs: number): number {
  return hasRest(intervalMs) && isClose(end) ? globexStartAfterClose(end) : end;
}

/** The length of a bar. A trading day or week from an opening to a close counts as a whole one, rest included. */
export function barLength(start: number, end: number, intervalMs: number): number {
  const isWhole =
    hasRest(intervalMs) &&
    end - start > intervalMs / 2 &&
    globexBounds(start).start === start &&
    isClose(end);
  return isWhole ? intervalMs : end - start;
}
