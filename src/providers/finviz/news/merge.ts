import { calendarDay, inNewYork, sessionClock } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { NewsArticle } from '../../../news/types';
import { mostHeadlines } from './export';
import type { FinvizNewsSnapshot } from './headline';

/** How much is kept of older headlines. */
export interface NewsLimits {
  /** Age in ms. */
  maxAge?: number;
  limit?: number;
}

const week = 7 * calendarDay;

/** Company headlines are kept longer than those of the market. */
export const companyNewsLimits = { maxAge: 30 * calendarDay, limit: 3000 };
const joinedLimits = { maxAge: 30 * calendarDay, limit: 4000 };

/** The place of a headline among the others, and its New York day. */
function timingOf({ time, timePrecision, articleDate = '' }: NewsArticle): { at: number; day?: string } {
  if (timePrecision !== 'day' && Number.isFinite(time) && Math.abs(time!) <= 8.64e15)
    return { at: time!, day: sessionClock(time!).date };
  const date = calendarDate(articleDate);
  return date === undefined ? { at: Number.NEGATIVE_INFINITY } : { at: inNewYork(date, 0), day: articleDate };
}

const sameMinute = (a: number, b: number) => Math.floor(a / 60_000) === Math.floor(b / 60_000);

/** Whether what was known of the time is finer than what the new reading tells. */
function keepsClock(prior: NewsArticle, article: NewsArticle): boolean {
  if (timingOf(prior).day !== timingOf(article).day || !Number.isFinite(prior.time)) return false;
  if (article.timePrecision === 'day') return true;
  const isFiner = prior.timePrecision === 'second' && article.timePrecision === 'minute';
  return isFiner && sameMinute(prior.time!, article.time!);
}

function join(prior: NewsArticle | undefined, article: NewsArticle, fetchedAt: number): NewsArticle {
  if (!prior) return article;
  const { articleDate, ...rest } = article;
  const joined: NewsArticle = keepsClock(prior, article)
    ? { ...rest, time: prior.time, timePrecision: prior.timePrecision }
    : { ...article };
  const isSame = prior.link === article.link && prior.headline === article.headline;
  if (isSame && Number.isFinite(prior.knownAt))
    joined.knownAt = Math.min(prior.knownAt!, article.knownAt ?? fetchedAt);
  joined.symbols = [...new Set([...(prior.symbols ?? []), ...(article.symbols ?? [])])];
  return joined;
}

/** Joins a new reading with the headlines known before: they stay for a while, and keep what they knew better. */
export function mergeFinvizNews<Snapshot extends Pick<FinvizNewsSnapshot, 'fetchedAt' | 'headlines'>>(
  previous: Pick<FinvizNewsSnapshot, 'headlines'> | undefined,
  received: Snapshot,
  { maxAge = week, limit = mostHeadlines }: NewsLimits = {},
): Snapshot {
  const { fetchedAt } = received;
  const hasId = ({ id }: NewsArticle) => typeof id === 'string';
  const stored = new Map(previous?.headlines.filter(hasId).map(article => [article.id, article]));
  const fresh = new Map<string, NewsArticle>();
  for (const article of received.headlines.filter(hasId))
    fresh.set(article.id, join(fresh.get(article.id) ?? stored.get(article.id), article, fetchedAt));
  const kept = [...stored.values()].filter(article => {
    const { at } = timingOf(article);
    return !fresh.has(article.id) && at >= fetchedAt - maxAge && at <= fetchedAt;
  });
  const headlines = [...fresh.values(), ...kept]
    .map(article => ({ article, at: timingOf(article).at }))
    .sort((a, b) => (a.at === b.at ? 0 : b.at - a.at))
    .slice(0, limit)
    .map(({ article }) => article);
  return { ...received, headlines };
}

/** One list of the market's and the companies' headlines, newest first. */
export function combineFinvizHeadlines(
  market: FinvizNewsSnapshot | undefined,
  companies: FinvizNewsSnapshot | undefined,
): readonly NewsArticle[] {
  if (!market || !companies) return (market ?? companies)?.headlines ?? [];
  const fetchedAt = Math.max(market.fetchedAt, companies.fetchedAt);
  return mergeFinvizNews(companies, { ...market, fetchedAt }, joinedLimits).headlines;
}
