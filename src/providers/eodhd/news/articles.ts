/*
 * Turns the rows of an EODHD news answer into articles. `parseEodhdNews` checks the payload,
 * passes each row to `readRow`, where `publication` judges its date against the permitted age, and
 * finally removes duplicates by id. A row without a usable title or date is dropped without an
 * error, whereas a payload that is no list throws.
 */
import { calendarDay, sessionClock } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import { articleLink } from '../../../news/article/link';
import { offsetTime } from '../../../news/article/times';
import type { NewsArticle } from '../../../news/types';
import { ServiceError } from '../../../shell/net/service-error';

type Row = Record<string, unknown> & { sentiment?: { polarity?: unknown } };

/**
 * The `.?` lets one character stand between the words, as in `interest-rate`.
 */
const macroTag = /econom|inflation|fomc|interest.?rate|central.?bank|macro/i;

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The UTC date YYYY-MM-DD of a time. */
export const utcDay = (time: number): string => new Date(time).toISOString().slice(0, 10);

/** The ticker in a name such as AAPL.US. */
export const usTicker = (name: unknown): string | undefined =>
  /^([A-Z][A-Z\d.-]{0,14})\.US$/.exec(String(name).toUpperCase())?.[1];

/**
 * Gives a time to the second where the date has one, else the bare day. A date outside the window
 * gives `undefined`.
 */
function publication(date: unknown, earliest: number, now: number): Partial<NewsArticle> | undefined {
  const time = offsetTime(date);
  if (time !== undefined)
    return time >= earliest && time <= now ? { time, timePrecision: 'second' } : undefined;
  if (typeof date !== 'string' || calendarDate(date) === undefined) return undefined;
  // Dates written YYYY-MM-DD sort as text. Both ends count: at noon on 10 June, session time, a
  // window of 1.5 days accepts 9 and 10 June.
  const isWithin = date >= sessionClock(earliest).date && date <= sessionClock(now).date;
  return isWithin ? { articleDate: date, timePrecision: 'day' } : undefined;
}

function readRow(row: Row, earliest: number, now: number, asked?: string): NewsArticle | undefined {
  const headline = typeof row.title === 'string' ? row.title.trim().replace(/\s+/g, ' ') : '';
  const published = publication(row.date, earliest, now);
  // `headline` may become the id, so an empty one can't be kept.
  if (!headline || headline.length > 2000 || !published) return undefined;
  const link = articleLink(row.link);
  const tags = listOf(row.tags)
    .filter(tag => typeof tag === 'string')
    .slice(0, 30);
  const polarity = row.sentiment?.polarity;
  // Zero is a valid polarity and is kept; `NaN` fails the comparison and is left out.
  const hasPolarity = typeof polarity === 'number' && Math.abs(polarity) <= 1;
  return {
    id: link ?? headline,
    headline,
    provider: 'EODHD',
    sourceKind: 'eodhd-news',
    licensed: true,
    ...(link && { link }),
    symbols: [...new Set([...listOf(row.symbols).map(usTicker), asked].flatMap(symbol => symbol || []))],
    tags,
    ...published,
    knownAt: now,
    ...(hasPolarity && {
      sentimentPolarity: polarity,
    }),
    ...(macroTag.test(tags.join(' ')) && { publicCategory: 'macro' }),
  };
}

/** The articles of an answer of EODHD's news; `symbol` is the company that was asked for. */
export function parseEodhdNews(
  payload: unknown,
  now = Date.now(),
  { maxAgeDays = 1.5, symbol }: { maxAgeDays?: number; symbol?: string } = {},
): NewsArticle[] {
  // Giving an empty list here would make a bad answer look like a day without news.
  if (!Array.isArray(payload))
    throw new ServiceError('invalid', 'EODHD News : format de réponse incompatible.');
  // A `null` row becomes an empty one, which `readRow` drops for want of a title.
  return uniqueArticles(
    payload.flatMap(row => readRow(row ?? {}, now - maxAgeDays * calendarDay, now, symbol) ?? []),
  );
}

/** One article for each id: the last of them, at the place of the first. */
export function uniqueArticles(articles: readonly NewsArticle[]): NewsArticle[] {
  // A `Map` keeps the first place of a key when its value is replaced: ids a, b, a give the second
  // a, then b.
  return [...new Map(articles.map(article => [article.id, article])).values()];
}
