/*
 * Turns the HTML of the public news page into a snapshot of market headlines. The table is
 * recognised by its layout and heading, then each row becomes an article keyed by its link, dated
 * against the market day of the reading. A row that can't be used is skipped, while a page without
 * the table or without one usable row throws an 'invalid' error.
 */
import { sessionClock } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import { ServiceError } from '../../../shell/net/service-error';
import { parsePage } from '../events/page-tables';
import { longestNews, mostHeadlines } from './export';
import {
  articleLink,
  type FinvizNewsSnapshot,
  finvizArticle,
  headlineText,
  type PageReading,
  providerMarketDay,
  publicPublicationStamp,
  publisherOf,
} from './headline';

const invalid = (message: string) => new ServiceError('invalid', message);

/** The table of market headlines under its heading, where the page still looks as it did. */
function newsTable(document: Document): Element | undefined {
  // The outer table holds the heading in its first row and the table of headlines in its second.
  const rows = document.querySelector<HTMLTableElement>('#news table.news_time-table')?.rows;
  const heading = rows?.[0]?.cells[0]?.querySelector('.news-calendar_heading');
  const table = rows?.[1]?.cells[0]?.querySelector('table.styled-table-new');
  return headlineText(heading?.textContent) === 'News' ? (table ?? undefined) : undefined;
}

/** Reads the market headlines of the public news page. */
export function parseFinvizPublicNews(html: string, reading: PageReading = {}): FinvizNewsSnapshot {
  const { fetchedAt = Date.now() } = reading;
  if (!html || html.length > longestNews) throw invalid('Page des nouvelles Finviz inexploitable.');
  const table = newsTable(parsePage(html));
  if (!table) throw invalid('Format du fil public Finviz non reconnu.');
  const pageDate = providerMarketDay(reading, fetchedAt);
  const found = new Map<string, NewsArticle>();
  for (const row of table.querySelectorAll('.news_table-row')) {
    const anchor = row.querySelector('.news_link-cell a.nn-tab-link[href]');
    const link = articleLink(anchor?.getAttribute('href'));
    const headline = headlineText(anchor?.textContent);
    const label = headlineText(row.querySelector('.news_date-cell')?.textContent).slice(0, 40);
    const stamp = publicPublicationStamp(label, pageDate);
    // A label with a date alone has no time, and comparing undefined with a number is false, so it
    // passes the test for the future. For a repeated link the first row stays.
    if (!headline || !link || !stamp || stamp.time! > fetchedAt || found.has(link)) continue;
    found.set(link, {
      id: link,
      headline,
      link,
      ...finvizArticle,
      public: true,
      publisherName: publisherOf(link),
      finvizCategory: 'Market',
      symbols: [],
      ...stamp,
      knownAt: fetchedAt,
    });
  }
  if (!found.size) throw invalid('Aucune manchette lisible dans le fil public Finviz.');
  const dayOf = ({ time, articleDate }: NewsArticle) => articleDate ?? sessionClock(time!).date;
  // ISO days compare correctly as text. Within a day a missing time counts as 0, which puts
  // undated hours last; cutting comes after sorting, so the oldest are dropped.
  const headlines = [...found.values()]
    .sort((a, b) => dayOf(b).localeCompare(dayOf(a)) || (b.time ?? 0) - (a.time ?? 0))
    .slice(0, mostHeadlines);
  return { source: 'Finviz', via: 'public', fetchedAt, headlines };
}
