import { minute } from '../../market-time/time/clock';

/** The fields that tell when something about a row became known. */
export type NewsClock = 'knownAt' | 'actualKnownAt' | 'updatedAt' | 'fetchedAt' | 'valuesFetchedAt';

/** What articles, releases and results tell of their time. A clock is in ms, or a date text. */
export interface NewsTiming extends Partial<Record<NewsClock, number | string | null>> {
  time?: number | null;
  timePrecision?: string;
  timeBasis?: string;
  timingVerified?: boolean;
  dateOnly?: boolean;
  allDay?: boolean;
  withdrawn?: boolean;
  cancelled?: boolean;
}

/** How long a publication weighs in the bias. */
export const newsBiasWindow = 180 * minute;

/** Bases of a time that is not that of a publication. */
export const unpublishedBases: readonly string[] = [
  'date',
  'observation',
  'first-seen',
  'received',
  'capture',
];

const contentClocks: readonly NewsClock[] = ['knownAt', 'actualKnownAt', 'updatedAt'];
const allClocks: readonly NewsClock[] = [...contentClocks, 'fetchedAt', 'valuesFetchedAt'];

/** The time of a clock field; NaN without one. */
export const clockTime = (value: unknown): number =>
  typeof value === 'string' ? Date.parse(value) : typeof value === 'number' ? value : Number.NaN;

/** Whether a row has a real time of publication, and nothing in it was learnt after `now`. */
export function isKnownPublication(
  row: NewsTiming,
  now: number,
  refusedBases: readonly string[],
  clocks: readonly NewsClock[] = contentClocks,
): boolean {
  if (!Number.isFinite(row.time) || !(row.time! <= now)) return false;
  if (row.cancelled || row.withdrawn || row.allDay || row.dateOnly || row.timePrecision === 'day')
    return false;
  return !refusedBases.includes(row.timeBasis ?? '') && !clocks.some(clock => clockTime(row[clock]) > now);
}

/** Whether a row was published in the last three hours, at a time that is known. */
export function isTimedBiasNews(row: NewsTiming, now: number): boolean {
  return now - row.time! <= newsBiasWindow && isKnownPublication(row, now, unpublishedBases, allClocks);
}

/** The time of a date text that tells its zone, by "Z" or by an offset with or without a colon. */
export function offsetTime(value: unknown): number | undefined {
  const time =
    typeof value === 'string' && /(Z|[+-]\d\d:?\d\d)$/i.test(value) ? Date.parse(value) : Number.NaN;
  return Number.isFinite(time) ? time : undefined;
}
