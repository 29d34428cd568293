/*
 * Checks the page readers against small pages built as strings: the calendars, a company's page
 * and the public news. The expected results depend on one fixed moment of observation, noon in New
 * York on 5 March 2026, which decides what is today, too old or still to come. One company page
 * serves both the test of events and the test of news, so a change to it affects both.
 */
import { expect, test } from 'vitest';
import { finvizAddress } from './address';
import { parseFinvizCalendarPage } from './events/calendar-pages';
import { parseFinvizStockPage } from './events/stock-page';
import { parseFinvizPublicNews } from './news/public-page';
import { parseFinvizStockNews } from './news/stock-news';

/**
 * The fixed offset is that of New York in winter, which fits the January to March dates given to
 * it. Noon on 5 March becomes 17:00 UTC.
 */
const newYork = (text: string) => Date.parse(`${text}-05:00`);
const observedAt = newYork('2026-03-05T12:00');
const row = (...cells: string[]) => `<tr>${cells.map(cell => `<td>${cell}</td>`).join('')}</tr>`;
const reading = { date: '2026-03-05', observedAt };

test('a calendar of earnings tells figures, times and whether it goes on', () => {
  // This link to page 2 of the same day is what tells the reader that the calendar goes on.
  const next = finvizAddress('finviz', '/calendar/earnings', { dateFrom: '2026-03-05', page: '2' });
  // The first table has no calendar headings and has to be passed over. The logo text before AAPL
  // must not end up in the symbol.
  const html = `<table>${row('Menu')}</table><table>
    ${row('Ticker', 'Time', 'EPS Act.', 'EPS Est.', 'Revenue Act.')}
    ${row('<a href="/stock?t=AAPL">Logo AAPL</a>', 'AMC', '2.4', '-', '94.9B')}
    ${row('MSFT', '4:05 PM', '-', '-', '-')}
    ${row('IBM', 'BMO', '1', '1', '1')}</table><a href="${next}">2</a>`;
  const { events, hasMore } = parseFinvizCalendarPage('earnings', html, reading);
  expect(hasMore).toBe(true);
  // Three rows go in and two events come out, as IBM is left out.
  expect(events).toHaveLength(2);
  expect(events[0]).toMatchObject({ symbol: 'AAPL', timing: 'amc', epsActual: 2.4, revenueActual: 94.9e9 });
  expect(events[1]).toMatchObject({ symbol: 'MSFT', time: newYork('2026-03-05T16:05') });
  // A row whose figures are all dashes gives no details at all.
  expect(events[1].details).toBeUndefined();
  // Replacing a string changes its first match, here the link to the next page, because the link
  // of AAPL starts with a slash. A disabled link doesn't count as a further page.
  const disabled = html.replace('<a href="https', '<a aria-disabled="true" href="https');
  expect(parseFinvizCalendarPage('earnings', disabled, reading).hasMore).toBe(false);
  // Once page 2 is being read, a link to page 2 no longer leads further.
  expect(parseFinvizCalendarPage('earnings', html, { ...reading, page: 2 }).hasMore).toBe(false);
});

test('a calendar of dividends keeps to its date, and a page that is no calendar fails', () => {
  // The second row is written in another date format and falls on 6 March, a day after the one
  // asked for, so one event is expected.
  const html = `<table>${row('Ticker', 'Ex-Date', 'Amount', 'Special')}
    ${row('AAPL', '2026-03-05', '$0.25', '0')}${row('MSFT', 'Mar 6, 2026', '0.9', '-')}</table>`;
  expect(parseFinvizCalendarPage('dividend', html, reading).events).toMatchObject([
    { symbol: 'AAPL', amount: 0.25, currency: 'USD' },
  ]);
  // An empty calendar that says so is a valid answer, while a login page must throw, or a lost
  // session would look like a day without events.
  const none = '<p>No results match your selected date.</p>';
  expect(parseFinvizCalendarPage('dividend', none, reading)).toEqual({ events: [], hasMore: false });
  expect(() => parseFinvizCalendarPage('dividend', '<h1>Login</h1>', reading)).toThrow(
    'Calendrier Finviz illisible.',
  );
});

/**
 * IBM comes first with a table of its own, so a reader that took the first table would report 1
 * March as the earnings date of AAPL. Among the ratings, one row has neither rating nor target,
 * one is a month old and one is dated after the observation. The script holds timestamps in
 * seconds.
 */
const stockPage = `<h1>IBM</h1><table class="snapshot-table2">${row('Earnings', 'Mar 1')}</table>
  <h1>AAPL</h1>
  <table class="snapshot-table2">${row('P/E', '31', 'Earnings', 'Apr 30 AMC')}${row('Dividend Ex-Date', '-')}</table>
  <table>${row('Date', 'Action', 'Analyst', 'Rating Change', 'Price Target Change')}
    ${row('Mar-04-26', 'Upgrade', 'H Harrow & Finch', 'Hold → Buy', '$150 → $175')}
    ${row('Mar-03-26', 'Price Target', 'Tidemark', '', '')}
    ${row('Feb-02-26', 'Downgrade', 'Tidemark', 'Buy → Hold', '')}
    ${row('Mar-06-26', 'Upgrade', 'Tidemark', 'Buy', '')}</table>
  <table id="news-table">${row('09:10AM', '<a href="https://news.example/0">Before any date</a>')}
    ${row('Today 09:05AM', '<a href="https://news.example/1">First</a><span class="news-link-right">(Harbor Wire)</span>')}
    ${row('Mar-04-26 04:10PM', '<a href="/login">Menu</a><a class="tab-link-news" href="https://news.example/2">Second</a>')}
    ${row('08:00AM', '<a href="https://news.example/3">Third</a>')}
    ${row('Feb-01-26 08:00AM', '<a href="https://news.example/4">Too old</a>')}</table>
  <script>alert('never run')</script>
  <script>var data = ${JSON.stringify({
    ticker: 'AAPL',
    chartEvents: [
      { eventType: 'chartEvent/dividends', dateTimestamp: newYork('2026-02-09T00:00') / 1000, ordinary: 0 },
      {
        eventType: 'chartEvent/earnings',
        dateTimestamp: newYork('2026-01-29T16:30:05') / 1000,
        epsActual: 2.4,
        salesActual: 124_300,
      },
    ],
  })}; window.globalChartConfig.quoteData = data;</script>`;

test('the page of a stock tells its analysts, its dates and its history', () => {
  const { events, seen, coverage } = parseFinvizStockPage(stockPage, {
    symbols: new Set(['AAPL']),
    observedAt,
  });
  expect(seen).toEqual(['AAPL']);
  // The dividend counts as covered although its date is a dash: the page has answered, with no
  // date to give.
  expect(coverage).toEqual({ earnings: true, dividend: true });
  // The order is part of the check: the coming earnings, the rating of 4 March, then the history
  // from the chart data. Sales of 124,300 are expected as 124.3e9, so the chart figures are read
  // as millions.
  expect(events).toMatchObject([
    { kind: 'earnings', date: '2026-04-30', timing: 'amc' },
    {
      kind: 'rating',
      firm: 'Harrow & Finch',
      recommendation: 'Buy',
      previousRecommendation: 'Hold',
      targetPrice: 175,
      previousTarget: 150,
      details: 'Upgrade · Harrow & Finch · Hold → Buy · $150 → $175',
    },
    { kind: 'dividend', date: '2026-02-09', amount: 0, currency: 'USD' },
    { kind: 'earnings', date: '2026-01-29', timePrecision: 'second', epsActual: 2.4, revenueActual: 124.3e9 },
  ]);
  // A page that shows another company than the one asked for is refused.
  expect(() => parseFinvizStockPage('<h1>IBM</h1>', { symbols: new Set(['AAPL']) })).toThrow('illisibles');
});

test('the page of a stock tells its news, each with the day above it', () => {
  // Five rows go in. The first has no date above it and the last, of 1 February, is more than 30
  // days old, which leaves three.
  const { headlines } = parseFinvizStockNews(stockPage, 'AAPL', { fetchedAt: observedAt });
  // Second comes from the news link and not from the menu link before it, and Third takes 4 March
  // from the row above. Without a credit the host of the link stands as publisher.
  expect(headlines.map(({ headline, time, publisherName }) => [headline, time, publisherName])).toEqual([
    ['First', newYork('2026-03-05T09:05'), 'Harbor Wire'],
    ['Second', newYork('2026-03-04T16:10'), 'news.example'],
    ['Third', newYork('2026-03-04T08:00'), 'news.example'],
  ]);
});

test('the news page gives its headlines, the timed ones of a day first', () => {
  const line = (label: string, link: string) =>
    `<tr class="news_table-row"><td class="news_date-cell">${label}</td><td class="news_link-cell"><a class="nn-tab-link" href="${link}">${label}</a></td></tr>`;
  // At noon the row of 01:30PM is still in the future, and the javascript address is no article
  // link, so three of the five rows remain.
  const html = `<div id="news"><table class="news_time-table"><tr><td><b class="news-calendar_heading">News</b></td></tr>
    <tr><td><table class="styled-table-new">${line('Mar-05', 'https://news.example/1')}${line('Mar-04', 'https://news.example/2')}
    ${line('11:30AM', 'https://news.example/3')}${line('01:30PM', 'https://news.example/4')}${line('10:30AM', 'javascript:alert(1)')}</table></td></tr></table></div>`;
  const { headlines, via } = parseFinvizPublicNews(html, { fetchedAt: observedAt });
  expect(via).toBe('public');
  // 11:30AM comes after Mar-05 in the page but before it in the result, since both belong to 5
  // March and a timed headline goes first.
  expect(headlines.map(({ headline }) => headline)).toEqual(['11:30AM', 'Mar-05', 'Mar-04']);
  expect(() => parseFinvizPublicNews('<div id="news"></div>')).toThrow('Format du fil public');
});
