/*
 * Reads the headlines in the news table of one company's page. Rows are taken from top to bottom
 * because a row may give just a clock time and borrow its day from a row above. Each usable row
 * becomes an article under its link, credited to the named publisher or else to the one derived
 * from the link. An unsuitable symbol or a page without a news table throws an 'invalid' error.
 */
import { sessionClock } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import { ServiceError } from '../../../shell/net/service-error';
import { dayAfter } from '../events/moments';
import { parsePage } from '../events/page-tables';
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
const historyDays = 30;
/**
 * The day is optional and the clock is required: 'Mar-04-26 04:10PM' gives both, '08:00AM' the
 * clock alone.
 */
const dayAndClock =
  /^(?:(today|yesterday|[a-z]{3}-\d{1,2}(?:-(?:\d{4}|\d\d))?),?\s+)?(\d{1,2}:\d\d(?::\d\d)?\s?[ap]m)$/i;

/** Whether a text is a symbol whose page can be asked for. */
export const isStockSymbol = (symbol: string) => /^[A-Z][A-Z\d.-]{0,14}$/.test(symbol);

/** The date of a label in a company's table. */
function stockNewsDay(label: string, pageDay: string): string | undefined {
  if (/^today$/i.test(label)) return pageDay;
  if (/^yesterday$/i.test(label)) return dayAfter(pageDay, -1);
  // A year of two digits is completed first, so 'Mar-04-26' is read as 'Mar-04-2026'.
  const fullYear = label.replace(/^([a-z]{3}-\d{1,2})-(\d\d)$/i, '$1-20$2');
  return publicPublicationStamp(fullYear, pageDay)?.articleDate;
}

function stockTableHeadlines(
  table: Element,
  symbol: string,
  fetchedAt: number,
  pageDay: string,
): NewsArticle[] {
  // For a page fetched on 2026-03-05 this is 2026-02-03, and that day itself still counts.
  const oldest = dayAfter(sessionClock(fetchedAt).date, -historyDays);
  const found = new Map<string, NewsArticle>();
  // Stays undefined until a dated row comes, so rows above the first date are dropped. A date that
  // can't be read clears it again, which keeps later rows from taking a wrong day.
  let day: string | undefined;
  for (const { cells } of (table as HTMLTableElement).rows) {
    const [, label, clock] = headlineText(cells[0]?.textContent).slice(0, 48).match(dayAndClock) ?? [];
    if (!clock) continue;
    // A row without a date belongs to the day above it.
    if (label) day = stockNewsDay(label, pageDay);
    const stamp = day && day >= oldest ? publicPublicationStamp(clock, day) : undefined;
    // The classes of news links come first, since a cell may hold another link before the
    // headline.
    const anchor =
      cells[1]?.querySelector('a.tab-link-news[href], a.nn-tab-link[href]') ??
      cells[1]?.querySelector('a[href]');
    const link = articleLink(anchor?.getAttribute('href'));
    const headline = headlineText(anchor?.textContent);
    if (!stamp || stamp.time! > fetchedAt || !headline || !link || found.has(link)) continue;
    // The cell exists here, as the headline was read from it. Brackets around the credit are
    // removed below: '(Harbor Wire)' becomes 'Harbor Wire'.
    const credit = headlineText(cells[1].querySelector('.news-link-right')?.textContent).slice(0, 110);
    found.set(link, {
      id: link,
      headline,
      link,
      ...finvizArticle,
      public: true,
      publisherName: credit.replace(/^\((.*)\)$/, '$1') || publisherOf(link),
      finvizCategory: 'Stock',
      symbols: [symbol],
      ...stamp,
      knownAt: fetchedAt,
    });
  }
  return [...found.values()];
}

/** Reads the headlines of a company's own page. */
export function parseFinvizStockNews(
  html: string,
  symbol: string,
  reading: PageReading = {},
): FinvizNewsSnapshot {
  const { fetchedAt = Date.now() } = reading;
  if (!html || !isStockSymbol(symbol)) throw invalid('Fiche de nouvelles Finviz inexploitable.');
  const document = parsePage(html);
  const pageDay = providerMarketDay(reading, fetchedAt);
  const read = (table: Element) => stockTableHeadlines(table, symbol, fetchedAt, pageDay);
  const named = document.querySelector('table#news-table');
  // The named table is accepted even when it yields no headlines. Without it the first table that
  // yields some is taken, and if there is none the page is refused.
  const headlines = named
    ? read(named)
    : [...document.querySelectorAll('table')].map(read).find(rows => rows.length > 0);
  if (!headlines) throw invalid('Tableau des nouvelles par société Finviz introuvable.');
  return { source: 'Finviz', via: 'public', fetchedAt, headlines };
}
