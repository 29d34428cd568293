import { calendarDay } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import { ServiceError } from '../../../shell/net/service-error';
import type { EodhdArchiveEntry } from './archive-store';
import { parseEodhdNews, uniqueArticles, utcDay } from './articles';

/** Asks the news route of EODHD. */
export type AskNews = (parameters: Record<string, string>) => Promise<unknown>;

type Reading = Pick<EodhdArchiveEntry, 'news' | 'complete'>;

/** The longest window of the archive. */
export const mostArchiveDays = 365;

const pageSize = 1000;
const mostRows = 10_000;

/** Reads a company's news of the last days. */
export async function readArchiveEntry(
  symbol: string,
  days: number,
  ask: AskNews,
  clock: () => number,
): Promise<EodhdArchiveEntry> {
  async function readWindow(first: number, last: number): Promise<Reading> {
    const query = { s: `${symbol}.US`, from: utcDay(first), to: utcDay(last), limit: `${pageSize}` };
    const news: NewsArticle[] = [];
    for (let offset = 0; offset < mostRows; offset += pageSize) {
      const page = await ask({ ...query, offset: `${offset}` });
      if (!Array.isArray(page)) throw new ServiceError('invalid', 'Archive EODHD News incompatible.');
      news.push(...parseEodhdNews(page, clock(), { maxAgeDays: days + 1 }));
      if (page.length < pageSize) return { news, complete: true };
    }
    if (first === last) return { news, complete: false };
    // The service pages no further: each half of the window is asked for by itself.
    const middle = first + Math.floor((last - first) / calendarDay / 2) * calendarDay;
    const early = await readWindow(first, middle);
    const late = await readWindow(middle + calendarDay, last);
    return { news: [...early.news, ...late.news], complete: early.complete && late.complete };
  }
  const today = Math.floor(clock() / calendarDay) * calendarDay;
  const first = today - days * calendarDay;
  const { news, complete } = await readWindow(first, today);
  return {
    symbol,
    days,
    from: utcDay(first),
    to: utcDay(today),
    fetchedAt: clock(),
    news: uniqueArticles(news),
    complete,
  };
}

/** A new entry with what an earlier one holds from before its window, up to a year: that history cost quota. */
export function withHistory(
  entry: EodhdArchiveEntry,
  earlier: EodhdArchiveEntry | undefined,
): EodhdArchiveEntry {
  const oldest = utcDay(entry.fetchedAt - mostArchiveDays * calendarDay);
  const history = (earlier?.news ?? []).filter(({ time, articleDate = '' }) => {
    const day = time === undefined ? articleDate : utcDay(time);
    return day >= oldest && day < entry.from;
  });
  return { ...entry, news: uniqueArticles([...history, ...entry.news]) };
}
