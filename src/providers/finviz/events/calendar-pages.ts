/*
 * Turns the HTML of a public calendar page into events and tells whether its date goes on on
 * another page. The kind picks a pair of functions: one recognises the right table by its header
 * keys, the other makes events of its rows. The first table that fits settles the answer. Without
 * one, the page must say that the date has no results, or reading fails.
 */
import { ServiceError } from '../../../shell/net/service-error';
import { headerKey } from '../csv';
import { type FinvizEvent, type FinvizEventKind, finvizEvent, nasdaqSymbols } from './event';
import { dividendHeaders, type EventReading } from './export';
import { dividendFacts, type EarningsField, earningsAmount, earningsFacts } from './figures';
import {
  cellText,
  dateFrom,
  type PageTable,
  parsePage,
  publicAddress,
  readTable,
  tickerFrom,
} from './page-tables';

/** The calendars of the public site. */
export type CalendarKind = Extract<FinvizEventKind, 'earnings' | 'dividend'>;

/** Which page of a calendar is read. */
export interface CalendarReading extends EventReading {
  /** The date of the page, YYYY-MM-DD. */
  date: string;
  /**
   * Counted from 1, which is also the default.
   */
  page?: number;
}

/** The events of one page. */
export interface CalendarPage {
  events: FinvizEvent[];
  /** The date goes on on another page. */
  hasMore: boolean;
}

/** Where each calendar stands on the public site. */
export const calendarPaths: Record<CalendarKind, string> = {
  earnings: '/calendar/earnings',
  dividend: '/calendar/dividends',
};

const figureColumns: Record<EarningsField, string> = {
  epsActual: 'epsact',
  epsEstimate: 'epsest',
  revenueActual: 'revenueact',
  revenueEstimate: 'revenueest',
};

const tickers = ['ticker', 'symbol'];
const hasOne = (keys: string[], wanted: readonly string[]) => keys.some(key => wanted.includes(key));

type RowReader = (table: PageTable, reading: Required<CalendarReading>) => FinvizEvent[];

/**
 * A new kind of calendar needs an entry here, a path in `calendarPaths` and a place in
 * `CalendarKind`.
 */
const tables: Record<CalendarKind, { fits(keys: string[]): boolean; read: RowReader }> = {
  earnings: {
    // One figure column is enough, so a page that lacks some of the four is still read.
    fits: keys =>
      hasOne(keys, tickers) && keys.includes('time') && hasOne(keys, Object.values(figureColumns)),
    read(table, { observedAt, symbols, date }) {
      const [ticker, time] = [table.column(...tickers), table.column('time')];
      return table.rows.flatMap(cells => {
        const symbol = tickerFrom(cells[ticker]);
        // The date of the page goes along with the time cell here, while a dividend row tells its
        // own date.
        const moment = dateFrom(cells[time], observedAt, date);
        if (!symbols.has(symbol) || !moment) return [];
        const facts = earningsFacts(field =>
          earningsAmount(cellText(cells[table.column(figureColumns[field])])),
        );
        return [finvizEvent('earnings', symbol, moment, facts)];
      });
    },
  },
  dividend: {
    fits: keys => hasOne(keys, tickers) && hasOne(keys, dividendHeaders),
    read(table, { observedAt, symbols, date }) {
      const [ticker, exDate, amount, special] = [
        table.column(...tickers),
        table.column(...dividendHeaders),
        table.column('amount', 'dividendamount'),
        table.column('special', 'specialdividend'),
      ];
      return table.rows.flatMap(cells => {
        const symbol = tickerFrom(cells[ticker]);
        const moment = dateFrom(cells[exDate], observedAt);
        // A row must carry the very date asked for: on the page for 2026-03-09, one with the
        // ex-date 2026-03-10 is dropped, as is one whose date can't be read.
        if (!symbols.has(symbol) || moment?.date !== date) return [];
        const facts = dividendFacts(cellText(cells[amount]), cellText(cells[special]));
        return [finvizEvent('dividend', symbol, moment, facts)];
      });
    },
  },
};

function calendarHasMore(document: Document, path: string, date: string, page: number): boolean {
  const here = publicAddress(path)!;
  return [...document.querySelectorAll('a[href*="page="]')].some(link => {
    // The last page keeps an address on its link, and disables it.
    if (link.hasAttribute('disabled') || link.getAttribute('aria-disabled') === 'true') return false;
    // From page 2, a link to page 3 of the same calendar and date means more, while a link back to
    // page 1 or to another date doesn't. A link without a page number counts as 0 and never
    // passes.
    const next = publicAddress(link.getAttribute('href'), path);
    return (
      next?.pathname === here.pathname &&
      next.searchParams.get('dateFrom') === date &&
      Number(next.searchParams.get('page')) > page
    );
  });
}

/** Reads a page of one of the public calendars. */
export function parseFinvizCalendarPage(
  kind: CalendarKind,
  html: string,
  reading: CalendarReading,
): CalendarPage {
  const { date, page = 1, observedAt = Date.now(), symbols = nasdaqSymbols } = reading;
  const document = parsePage(html);
  const { fits, read } = tables[kind];
  // A fitting table whose rows are all filtered out still returns here, with no events; it isn't
  // taken for an unreadable page.
  for (const element of document.querySelectorAll('table')) {
    const table = readTable(element, fits);
    if (!table) continue;
    return {
      events: read(table, { date, page, observedAt, symbols }),
      hasMore: calendarHasMore(document, calendarPaths[kind], date, page),
    };
  }
  // The key form drops blanks, signs and case, so the sentence is found however the page spaces
  // it. Without this check, a page in a changed layout would pass for a day without events.
  if (!headerKey(document.body.textContent ?? '').includes('noresultsmatchyourselecteddate'))
    throw new ServiceError('invalid', 'Calendrier Finviz illisible.');
  return { events: [], hasMore: calendarHasMore(document, calendarPaths[kind], date, page) };
}

/** Reads a page of the public calendar of earnings. */
export const parseFinvizEarningsPage = (html: string, reading: CalendarReading): CalendarPage =>
  parseFinvizCalendarPage('earnings', html, reading);
