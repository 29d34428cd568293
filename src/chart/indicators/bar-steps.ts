import { firstBarFrom } from '../../market-time/candles/bars';
import { globexBounds, globexStartAfterClose } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';

type TimedBar = Pick<Bar, 'time' | 'endTime'>;

/**
 * Bars from the start of the first one to a time, at most to the end of the bar after the closed ones. Who knows when
 * that bar began says it: `next`. Without it, it begins once the market is open after the last close.
 */
export type BarSteps = (time: number, next?: number) => number;

/** How long the market is open between two times. */
function openTime(from: number, to: number): number {
  let open = 0;
  for (let at = from; at < to; ) {
    const { end: close } = globexBounds(at);
    open += Math.max(0, Math.min(close, to) - at);
    at = globexStartAfterClose(close);
  }
  return open;
}

/** The first time from here on at which the market is open. */
function firstOpen(time: number): number {
  const { end: close } = globexBounds(time);
  return time < close ? time : globexStartAfterClose(close);
}

/**
 * The part of a span that has passed; while the market is closed no more of it passes. At its very start that is none,
 * even of a span that lasts no time.
 */
export function passedPart(start: number, end: number, time: number): number {
  if (time <= start) return 0;
  return time < end ? openTime(start, time) / (openTime(start, end) || end - start) : 1;
}

/**
 * The clock of lines that lead from bar to bar: each bar of the unit is one step, however long the market rests before
 * the next. Inside a bar the step grows with the part of it that has passed; in a pause it stands still.
 */
export function barSteps(closed: readonly TimedBar[]): BarSteps {
  let usual: number | undefined;
  /** Bars that don't name their end last as long as two neighbours lie apart when nothing lies between. */
  function usualLength(): number {
    if (usual === undefined) {
      usual = Number.POSITIVE_INFINITY;
      for (let i = 1; i < closed.length; i++) usual = Math.min(usual, closed[i].time - closed[i - 1].time);
    }
    return usual;
  }
  const endOf = ({ time, endTime }: TimedBar) => endTime ?? time + usualLength();

  return (time, next = Number.NaN) => {
    const place = firstBarFrom(closed, time + 1) - 1;
    const bar = closed[place];
    if (!bar) return 0;
    if (time === bar.time) return place;
    const end = endOf(bar);
    if (place < closed.length - 1)
      return place + passedPart(bar.time, Math.min(end, closed[place + 1].time), time);
    // A refreshed history may hold the forming bar already: then it is no bar after the closed ones.
    const after = next >= end ? next : firstOpen(end);
    return time < after
      ? place + passedPart(bar.time, end, time)
      : closed.length + passedPart(after, after + usualLength(), time);
  };
}
