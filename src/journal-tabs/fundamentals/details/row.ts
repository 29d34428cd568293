import { calendarDay, sessionClock } from '../../../market-time/time/clock';
import { figure } from '../../../providers/fundamentals/analysis/wording';
import type { FlipBlock } from '../../../providers/fundamentals/flip/types';

/** What the dialog can list. */
export type DetailKind = FlipBlock | 'insiders';

/** One dated piece of data behind the score. */
export interface DetailRow {
  symbol: string;
  title: string;
  details: string;
  source?: string;
  date?: string;
  link?: string;
}

/** When an item was published, and since when it is known. */
export interface Dated {
  withdrawn?: boolean;
  time?: number | null;
  knownAt?: number | string | null;
  fetchedAt?: number;
  publicationDate?: string;
  articleDate?: string;
}

/** What stands for a value that the source didn't give. */
export const notGiven = 'Non fourni';

/** A number of a source. */
export const given = (value: number | null | undefined): string =>
  Number.isFinite(value) ? figure(value) : notGiven;

/** Makes the test whether an item was known at a time and published in the days before it. */
export function availability(now: number, days: number): (item: Dated) => boolean {
  const [from, today] = [now - days * calendarDay, now].map(time => sessionClock(time).date);
  return ({ withdrawn, time, knownAt, fetchedAt, publicationDate, articleDate }) => {
    if (withdrawn || [time, knownAt, fetchedAt].some(moment => Number(moment) > now)) return false;
    const date = Number.isFinite(time) ? sessionClock(time!).date : (publicationDate ?? articleDate ?? '');
    return date >= from && date <= today;
  };
}
