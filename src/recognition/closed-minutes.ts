import { minute } from '../market-time/time/clock';
import type { Bar, BarSeries } from '../market-time/types';

/** The lists in which a series of minutes keeps its closed bars. */
export type MinuteList = 'indicatorHistory' | 'sessionMinutes' | 'closed';

/** Whether two lists hold the very same things. */
export const areSame = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((one, index) => Object.is(one, b[index]));

/**
 * Merges the closed minutes of a series, and gives the same answer until the minute or a list changes. A list that
 * stands under two names is handed over once.
 */
export function keepClosedMinutes<Merged>(
  names: readonly MinuteList[],
  merge: (lists: readonly Bar[][], now: number) => Merged,
): (series: BarSeries | undefined, now: number) => Merged {
  let known: { marks: unknown[]; merged: Merged } | undefined;
  return (series, now) => {
    const lists = [...new Set(names.map(name => series?.[name]))].filter(list => list !== undefined);
    const marks: unknown[] = [Math.floor(now / minute), series?.revision];
    for (const list of lists) {
      const last = list.at(-1);
      marks.push(list, list.length, last?.time, last?.o, last?.h, last?.l, last?.c, last?.v);
    }
    if (!known || !areSame(known.marks, marks)) known = { marks, merged: merge(lists, now) };
    return known.merged;
  };
}
