import { calendarDay, hour } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import { utcDay } from '../news/articles';

/** The articles that the service holds. */
export interface NewsPool {
  /** Of the last 36 hours, from the general route and the rotation. */
  general: readonly NewsArticle[];
  /** Of the last 30 days, from the scans of companies. */
  companies: readonly NewsArticle[];
  /** Both in one. */
  list: readonly NewsArticle[];
}

/** A pool without articles. */
export const emptyPool: NewsPool = { general: [], companies: [], list: [] };

const mostGeneral = 500;

/** Two readings of an article in one; the older one itself when the newer tells nothing new. */
function joined(old: NewsArticle, read: NewsArticle): NewsArticle {
  const article = {
    ...read,
    symbols: [...new Set([...(old.symbols ?? []), ...(read.symbols ?? [])])],
    knownAt: Math.min(Number(old.knownAt), Number(read.knownAt)),
  };
  return JSON.stringify(article) === JSON.stringify(old) ? old : article;
}

function merged(held: readonly NewsArticle[], read: readonly NewsArticle[]): NewsArticle[] {
  const byId = new Map(held.map(article => [article.id, article]));
  for (const article of read) {
    const old = byId.get(article.id);
    byId.set(article.id, old ? joined(old, article) : article);
  }
  return [...byId.values()];
}

const isSame = (a: readonly NewsArticle[], b: readonly NewsArticle[]) =>
  a.length === b.length && a.every((article, place) => article === b[place]);

/** The pool after some answers; the same one when nothing has changed, so that no view works for nothing. */
export function withArticles(pool: NewsPool, read: Omit<NewsPool, 'list'>, now: number): NewsPool {
  const oldest = now - 30 * calendarDay;
  const general = merged(pool.general, read.general)
    .filter(({ time, articleDate }) => (time ?? Date.parse(`${articleDate}T23:59Z`)) >= now - 36 * hour)
    .sort((a, b) => (b.time ?? 0) - (a.time ?? 0))
    .slice(0, mostGeneral);
  const companies = (read.companies.length ? merged(pool.companies, read.companies) : pool.companies).filter(
    ({ time, articleDate = '' }) => (time ? time >= oldest : articleDate >= utcDay(oldest)),
  );
  if (isSame(general, pool.general) && isSame(companies, pool.companies)) return pool;
  return { general, companies, list: merged(companies, general) };
}
