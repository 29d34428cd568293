import { calendarDay, globexBounds } from '../market-time/time/clock';
import { followsGlobexBreak, globexStartAfterRest } from '../market-time/time/globex-rest';

/** Trading days and weeks, between which the market rests. */
const hasRest = (intervalMs: number) => intervalMs === calendarDay || intervalMs === 7 * calendarDay;

const isClose = (time: number) => globexBounds(time - 1).end === time;

/**
 * How a bar follows one that ended at a time: at once, or after a rest of the futures market. Nothing when trading is
 * missing between them.
 */
export function barSuccession(previousEnd: number, start: number): 'joined' | 'rested' | undefined {
  if (start === previousEnd) return 'joined';
  return followsGlobexBreak(previousEnd, start) ? 'rested' : undefined;
}

/** Whether a bar continues a run of its unit. Only days and weeks run on over a rest. */
export function continuesRun(previousEnd: number, start: number, intervalMs: number): boolean {
  const succession = barSuccession(previousEnd, start);
  return succession === 'joined' || (succession === 'rested' && hasRest(intervalMs));
}

/** When the bar after one that ended at a time starts. */
export function nextBarStart(end: number, intervalMs: number): number {
  return (hasRest(intervalMs) && globexStartAfterRest(end)) || end;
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
