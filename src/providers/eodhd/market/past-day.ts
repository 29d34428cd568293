import { calendarDay, minute } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { NewsDay } from '../../../news/replay/past-days';
import type { NewsArticle } from '../../../news/types';
import type { EodhdQuery } from '../client';
import { parseEodhdNews, uniqueArticles } from '../news/articles';

/** What the reading of a past day shares with the live service. */
export interface PastDayAccess {
  ask(query: EodhdQuery): Promise<unknown>;
  /** Takes note of a failure; gives the end of the wait when it is a quota. */
  failed(error: unknown): number;
}

/** What the replay says while the quota lasts. */
export const pastQuotaText = 'Quota EODHD atteint · archives locales utilisées.';

const pageSize = 1000;

/** The timed headlines of a UTC day; nothing for one that hasn't begun. */
export async function readPastDay(
  date: string,
  signal: AbortSignal,
  { ask, failed }: PastDayAccess,
): Promise<NewsDay | undefined> {
  const start = calendarDate(date);
  if (start === undefined || start > Date.now()) return undefined;
  const end = Math.min(Date.now(), start + calendarDay - 1);
  let rows: NewsArticle[] = [];
  try {
    for (const offset of [0, pageSize]) {
      signal.throwIfAborted();
      const page = await ask({ from: date, to: date, limit: pageSize, offset });
      const timed = parseEodhdNews(page, end, { maxAgeDays: 1 }).filter(({ time }) => time! >= start);
      rows = uniqueArticles([...rows, ...timed]);
      if ((page as unknown[]).length < pageSize) return { rows, message: '' };
    }
    return { rows, message: 'Historique EODHD partiel pour cette date.' };
  } catch (error) {
    if (signal.aborted) throw error;
    const until = failed(error);
    const message = until ? pastQuotaText : 'Historique EODHD indisponible pour cette date.';
    return { rows, message, retryAt: Math.max(until, Date.now() + minute) };
  }
}
