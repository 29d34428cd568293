import { sessionClock } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { NewsArticle } from '../../../news/types';
import { safeLink } from '../../../shell/net/parse-address';
import { finvizAddress } from '../address';
import { monthOf, reportedTime } from '../events/moments';

/** The news of one reading, newest first. */
export interface FinvizNewsSnapshot {
  source: 'Finviz';
  via: 'elite' | 'public';
  fetchedAt: number;
  headlines: NewsArticle[];
  /** Finviz asked to wait so many seconds. */
  retryAfter?: number;
}

/** When a headline was published: at a time, or on a day. */
export type PublicationStamp = Pick<NewsArticle, 'time' | 'timePrecision' | 'articleDate'>;

/** How a public page is read. */
export interface PageReading {
  fetchedAt?: number;
  /** When Finviz made the answer. */
  providerTime?: number;
}

const onDay = (articleDate: string): PublicationStamp => ({ articleDate, timePrecision: 'day' });

const stampForm =
  /^(\d{4}-\d\d-\d\d)(?:[ t]((?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d(?:\.\d{1,3})?)?(?: ?(?:z|[+-]\d\d:?\d\d))?))?$/i;

/** The stamp of an exported headline. A time that New York clocks don't show exactly once leaves its day. */
export function publicationStamp(text: string): PublicationStamp | undefined {
  const [, date, clock] = text.match(stampForm) ?? [];
  if (!date || calendarDate(date) === undefined) return undefined;
  const { time, timePrecision } = (clock && reportedTime(date, clock)) || {};
  return time === undefined ? onDay(date) : { time, timePrecision };
}

/** The stamp of a label on a public page of a date: a clock time on it, or an earlier day. */
export function publicPublicationStamp(label: string, pageDate: string): PublicationStamp | undefined {
  if (/^\d{1,2}:\d\d(?::\d\d)? ?[ap]m$/i.test(label)) {
    const { time, timePrecision } = reportedTime(pageDate, label) ?? {};
    return time === undefined ? undefined : { time, timePrecision };
  }
  const [, name, day, year] = label.match(/^([A-Z][a-z]{2})[- ](\d{1,2})(?:[- ,]*(\d{4}))?$/) ?? [];
  const month = name && monthOf(name);
  if (!month) return undefined;
  const monthDay = `${month}-${day.padStart(2, '0')}`;
  const pageYear = Number(pageDate.slice(0, 4));
  const isThisYear = `${pageYear}-${monthDay}` <= pageDate;
  const date = `${year ?? (isThisYear ? pageYear : pageYear - 1)}-${monthDay}`;
  return date <= pageDate && calendarDate(date) !== undefined ? onDay(date) : undefined;
}

/** The New York date that a public page shows: that of its answer, when that can be true. */
export function providerMarketDay({ providerTime = Number.NaN }: PageReading, fetchedAt: number): string {
  const isSound = providerTime >= fetchedAt - 7 * 86_400_000 && providerTime <= fetchedAt + 60_000;
  return sessionClock(isSound ? Math.min(providerTime, fetchedAt) : fetchedAt).date;
}

/** The address of an article when it may be kept: secure, and without anything that looks like a key. */
export function articleLink(value: string | null | undefined): string | undefined {
  const text = value ?? '';
  const link = safeLink(/^\/news\/\d+\/[\w-]+$/.test(text) ? finvizAddress('finviz', text) : text);
  if (!link) return undefined;
  const url = new URL(link);
  if ([...url.searchParams.keys()].some(key => /^(?:auth|key)$|token|secret|password|api.?key/i.test(key)))
    return undefined;
  url.hash = '';
  return url.href;
}

/** The site of an article, for those that don't name their publisher. */
export const publisherOf = (link: string) => new URL(link).hostname.replace(/^www\./, '');

/** A headline without line breaks, not endless. */
export const headlineText = (text: string | null | undefined) =>
  (text ?? '').replace(/\s+/g, ' ').trim().slice(0, 500);

/** What every Finviz headline has in common. */
export const finvizArticle = { provider: 'Finviz', sourceKind: 'finviz-news' } as const;
