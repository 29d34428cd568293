import { firstBarFrom, isWholeBar } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import { hasSoundPrices, isKnownBy } from '../readings/observed-bar';
import type { MinuteSource } from './types';

/** One minute in ms. */
export const minuteLength = 60_000;

/** Whether a bar is one minute of real trading of which nothing is known later than a time. */
export function isObservedMinute(bar: Bar, through: number): boolean {
  const { time, endTime, synthetic, empty } = bar;
  return (
    !synthetic &&
    !empty &&
    time % minuteLength === 0 &&
    time <= through &&
    (endTime === undefined || endTime === time + minuteLength) &&
    hasSoundPrices(bar) &&
    isKnownBy(bar, through)
  );
}

/** Whether a bar holds all the trading of its minute and no other. */
export function isCompleteMinute(bar: Bar): boolean {
  return isWholeBar(bar) && isObservedMinute(bar, bar.time + minuteLength);
}

/** The lists in which a minute of a market may be found, the best one first. */
export function minuteLists(source: MinuteSource, repaired?: readonly Bar[]): (readonly Bar[])[] {
  const { sessionMinutes, closed, indicatorHistory, chartArchive } = source;
  const lists = [sessionMinutes, closed, indicatorHistory, chartArchive, repaired];
  return [...new Set(lists)].filter(list => list !== undefined && list.length > 0) as (readonly Bar[])[];
}

/**
 * Finds the bars of some lists minute by minute, for rising times from `start` on: each list is searched once and then
 * walked. The first bar that is accepted wins, in the order of the lists.
 */
export function minuteReader(lists: readonly (readonly Bar[])[], start: number) {
  const places = lists.map(bars => firstBarFrom(bars, start));
  return (time: number, accepts: (bar: Bar) => boolean): Bar | undefined => {
    for (let list = 0; list < lists.length; list++) {
      const bars = lists[list];
      while (bars[places[list]]?.time < time) places[list]++;
      for (let place = places[list]; bars[place]?.time === time; place++)
        if (accepts(bars[place])) return bars[place];
    }
    return undefined;
  };
}

/** How long a history refresh may take to bring the minute that has just ended. */
const refreshWait = 10_000;

/**
 * The time up to which the minutes of some lists are read: the start of the present minute, or of the one before while
 * that one is on its way. Else every reading would vanish for a moment once a minute.
 */
export function minutesThrough(lists: readonly (readonly Bar[])[], now: number): number {
  const present = Math.floor(now / minuteLength) * minuteLength;
  const last = present - minuteLength;
  return now - present < refreshWait && !minuteReader(lists, last)(last, isCompleteMinute) ? last : present;
}
