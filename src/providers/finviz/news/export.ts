/*
 * Turns the text of a news export into a snapshot of headlines and leaves it to the caller to add
 * how it was reached. The header is matched to the known columns first, then each row is checked,
 * stamped and given an id, and a map by id leaves one headline for each. Unusable text or a
 * missing title or date column throws, while a bad row is only skipped.
 */
import { sessionClock } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import { ServiceError } from '../../../shell/net/service-error';
import { finvizTable } from '../csv';
import {
  articleLink,
  type FinvizNewsSnapshot,
  finvizArticle,
  headlineText,
  publicationStamp,
} from './headline';

/** The longest export or news page, in characters. */
export const longestNews = 2 * 1024 * 1024;
/** No reading keeps more headlines. */
export const mostHeadlines = 1000;

const columns = {
  title: ['title', 'headline'],
  date: ['date', 'datetime', 'publicationdate', 'publishedat'],
  time: ['time', 'publicationtime'],
  publisher: ['source', 'publisher'],
  link: ['url', 'link'],
  tickers: ['ticker', 'tickers', 'symbol', 'symbols'],
  category: ['category'],
};

type Column = keyof typeof columns;

/** When a headline counts as published; a day alone counts from its first moment. */
const publishedAt = ({ time, articleDate }: NewsArticle): number =>
  time ?? Date.parse(`${articleDate}T00:00:00Z`);

const symbolsOf = (text: string) => [
  ...new Set(
    text
      .toUpperCase()
      .split(/[,;\s]+/)
      .filter(symbol => /^[A-Z][A-Z\d.-]{0,14}$/.test(symbol)),
  ),
];

/** Reads the news export. A row that repeats the trader's token is dropped. */
export function parseFinvizNewsCsv(
  csv: string,
  fetchedAt: number,
  token?: string,
): Omit<FinvizNewsSnapshot, 'via'> {
  if (!csv.trim() || csv.length > longestNews)
    throw new ServiceError('invalid', 'Export des nouvelles Finviz incomplet ou trop volumineux.');
  const { keys, rows } = finvizTable(csv);
  // The first matching key in table order wins, and -1 marks a column that the export lacks. Only
  // title and date are required: for the others, cell turns the missing place into empty text.
  const placeOf = (column: Column) => keys.findIndex(key => columns[column].includes(key));
  const places = new Map((Object.keys(columns) as Column[]).map(column => [column, placeOf(column)]));
  if (places.get('title')! < 0 || places.get('date')! < 0)
    throw new ServiceError('invalid', 'Format des nouvelles Finviz non reconnu.');

  // A stamp that holds only a day has no time to compare with fetchedAt, so its date is held
  // against this one.
  const today = sessionClock(fetchedAt).date;
  const secrets = token ? [token, encodeURIComponent(token)] : [];
  const found = new Map<string, NewsArticle>();
  for (const row of rows) {
    if (row.some(field => secrets.some(secret => field.includes(secret)))) continue;
    const cell = (column: Column) => row[places.get(column)!] ?? '';
    const [date, time] = [cell('date'), cell('time')];
    // A separate time is joined only to a bare day: 2026-03-05 and 09:00 become one stamp, while a
    // date that already holds its clock is read alone.
    const stamp = publicationStamp(time && /^\d{4}-\d\d-\d\d$/.test(date) ? `${date} ${time}` : date);
    const headline = headlineText(cell('title'));
    // A stamp has a time or a day, not both. Comparing the absent one gives false, so only the
    // present one can refuse the row.
    if (!headline || !stamp || stamp.time! > fetchedAt || stamp.articleDate! > today) continue;
    // Only the site's own pages may leave out its address.
    const link = cell('link').startsWith('/') ? undefined : articleLink(cell('link'));
    const publisherName = cell('publisher').slice(0, 100);
    const day = stamp.articleDate ?? sessionClock(stamp.time!).date;
    const article: NewsArticle = {
      id: link ?? JSON.stringify([publisherName, headline, day]),
      headline,
      ...finvizArticle,
      licensed: true,
      symbols: symbolsOf(cell('tickers')),
      ...stamp,
      knownAt: fetchedAt,
    };
    if (link) article.link = link;
    if (publisherName) article.publisherName = publisherName;
    if (cell('category')) article.finvizCategory = cell('category').slice(0, 60);
    const known = found.get(article.id);
    // Rows with the same id compete by time. A day alone counts as 0 here, so it never replaces a
    // row already found, and on a tie the first row stays.
    if (!known || (article.time ?? 0) > (known.time ?? 0)) found.set(article.id, article);
  }
  const headlines = [...found.values()]
    .sort((a, b) => publishedAt(b) - publishedAt(a))
    .slice(0, mostHeadlines);
  return { source: 'Finviz', fetchedAt, headlines };
}
