/*
 * Builds the simulated Finviz pages as HTML text: the earnings and dividend calendars of one date,
 * a stock's page and the market's news. Nothing is stored between calls, as each builder works its
 * rows out again from the company data, the headlines it is given and the moment `now`. That
 * moment decides what a reader may see, so a result that lies ahead shows its estimate without its
 * outcome. Rows are assembled as text cells and then wrapped in one common page shell.
 */
import { calendarDay, dateText, inNewYork, newYorkDate } from '../../src/market-time/time/clock';
import { escaped } from '../press/feeds';
import type { Headline } from '../press/finviz';
import {
  type Company,
  companies,
  dayOf,
  englishClock,
  exDates,
  ratingsOf,
  shortEnglishDate,
  timedResults,
} from './finviz-companies';
import { profileBlocks, snapshotPairs } from './finviz-figures';

const rowsOnPage = 20;
/**
 * Leap days are ignored, so two years back means 730 days.
 */
const year = 365 * calendarDay;

const page = (body: string) =>
  `<!doctype html><html><head><title>Finviz</title></head><body>${body}</body></html>`;
/**
 * Cells go in as raw HTML, which lets a link be passed as a cell. Text from outside has to be
 * escaped before it gets here.
 */
const row = (cells: (string | number)[], tag = 'td') =>
  `<tr>${cells.map(cell => `<${tag}>${cell}</${tag}>`).join('')}</tr>`;
const ticker = ({ symbol }: Company) => `<a href="/stock?t=${symbol}&amp;p=d">${symbol}</a>`;

/** A date's calendar, cut into pages; the last one keeps a link that can't be followed. */
function calendar(headings: string[], rows: string[], date: string, number: number): string {
  // This looks at the rows of the whole date, so a page number past the end still gets a table,
  // with headings and no rows.
  if (!rows.length) return page('<p>No results match your selected date.</p>');
  const shown = rows.slice((number - 1) * rowsOnPage, number * rowsOnPage);
  // With 40 rows, page 1 has a live link because 40 is more than 20, and page 2 has a disabled one
  // because 40 is not more than 40.
  const next = rows.length > number * rowsOnPage ? '' : ' aria-disabled="true"';
  const link = `<a href="?dateFrom=${date}&amp;page=${number + 1}"${next}>Next</a>`;
  return page(`<table>${row(headings, 'th')}${shown.join('')}</table>${link}`);
}

/** The public calendar of earnings for one date. */
export function earningsCalendar(date: string, number: number, now: number): string {
  const day = Date.parse(`${date}T00:00:00Z`);
  // A company without a result on this date adds no row, since flatMap drops its empty list.
  const rows = companies.flatMap(company =>
    timedResults(company, day, day).map(({ at, time, estimate, reported }) => {
      // A result counts as out from its very moment on. Before that its time is given as BMO or
      // AMC, and both actual figures are dashes.
      const isOut = at <= now;
      // Expected sales in billions. The actual sales move by a third of the surprise in earnings:
      // with a weight of 10, an estimate of 2.00 and a reported 2.20, 90.00B becomes 93.00B.
      const sales = company.weight * 9;
      return row([
        ticker(company),
        isOut ? englishClock(at).replace(/(?=[AP]M)/, ' ') : time === 'pre-market' ? 'BMO' : 'AMC',
        isOut ? reported.toFixed(2) : '-',
        estimate.toFixed(2),
        isOut ? `${(sales * (1 + (reported / estimate - 1) / 3)).toFixed(2)}B` : '-',
        `${sales.toFixed(2)}B`,
      ]);
    }),
  );
  return calendar(
    ['Ticker', 'Time', 'EPS Act.', 'EPS Est.', 'Revenue Act.', 'Revenue Est.'],
    rows,
    date,
    number,
  );
}

/** The public calendar of dividends for one date. */
export function dividendCalendar(date: string, number: number): string {
  const day = Date.parse(`${date}T00:00:00Z`);
  const rows = companies.flatMap(company =>
    exDates(company, day, day).map(() =>
      row([ticker(company), date, `$${company.dividend.toFixed(2)}`, '-']),
    ),
  );
  return calendar(['Ticker', 'Ex-Date', 'Amount', 'Special'], rows, date, number);
}

/** What the page's own chart is given: two years of events. */
function chartData(company: Company, now: number): string {
  const today = newYorkDate(now);
  const results = timedResults(company, today - 2 * year, today + 90 * calendarDay).map(
    ({ at, estimate, reported }) => {
      // The calendar's sales in millions instead of billions, so that both pages tell the same
      // story.
      const sales = company.weight * 9000;
      // This is `false` for a result still ahead, and spreading `false` adds nothing, so the event
      // lacks the actual keys altogether instead of holding nulls.
      const published = at <= now && {
        epsActual: Number(reported.toFixed(2)),
        salesActual: Math.round(sales * (1 + (reported / estimate - 1) / 3)),
      };
      return {
        eventType: 'chartEvent/earnings',
        dateTimestamp: at / 1000,
        epsEstimate: Number(estimate.toFixed(2)),
        salesEstimate: Math.round(sales),
        ...published,
      };
    },
  );
  // An ex-date is a bare calendar date, so it is first turned into the moment of midnight in New
  // York and then into seconds.
  const dividends = exDates(company, today - 2 * year, today + 60 * calendarDay).map(date => ({
    eventType: 'chartEvent/dividends',
    dateTimestamp: inNewYork(date, 0) / 1000,
    ordinary: company.dividend,
    special: 0,
  }));
  return JSON.stringify({ ticker: company.symbol, chartEvents: [...results, ...dividends] });
}

function newsRows(headlines: Headline[], now: number): string {
  // Holds the day of the row before. The day is written only where it changes, so a reader must
  // carry it down to the rows below, and the map must run in the order of the headlines.
  let shown = '';
  return headlines
    .map(({ at, title, publisher, link }) => {
      const date = newYorkDate(at);
      const day = date === newYorkDate(now) ? 'Today' : shortEnglishDate(date);
      const label = day === shown ? '' : `${day} `;
      shown = day;
      const credit = `<span class="news-link-right">(${publisher})</span>`;
      return row([
        `${label}${englishClock(at)}`,
        `<a class="tab-link-news" href="${escaped(link)}">${escaped(title)}</a>${credit}`,
      ]);
    })
    .join('');
}

/** The page of a stock: figures, analysts, news and the data of its chart. */
export function stockPage(symbol: string, now: number, headlines: Headline[] = []): string | undefined {
  const company = companies.find(one => one.symbol === symbol);
  if (!company) return undefined;
  const today = newYorkDate(now);
  // The search starts at today's date and not at `now`, so a result that came out this morning is
  // still the one shown.
  const [next] = timedResults(company, today, today + 120 * calendarDay);
  // Takes the last date of the list, so an ex-date up to 60 days ahead is preferred to one of the
  // past quarter.
  const ex = exDates(company, today - 91 * calendarDay, today + 60 * calendarDay).at(-1);
  // Turns "Thu, 31 Jul 2025 00:00:00 GMT" into "Jul 31, 2025". The day keeps its two digits, which
  // is why the first six characters below are exactly month and day.
  const english = (date: number) =>
    new Date(date).toUTCString().replace(/^\w+, (\d\d) (\w+) (\d{4}).*$/, '$2 $1, $3');
  const earnings = next
    ? `${english(next.date).slice(0, 6)} ${next.time === 'pre-market' ? 'BMO' : 'AMC'}`
    : '-';
  const snapshot = [
    row(['Price', dayOf(company, now).price.toFixed(2), 'Earnings', earnings]),
    row(['Dividend Ex-Date', ex ? english(ex) : '-', 'Employees', 1000 * (company.place + 1)]),
    ...snapshotPairs(company, now).map(pair => row(pair)),
  ];
  const ratings = ratingsOf(company, now).map(({ date, action, firm, grades, targets }) =>
    row([
      shortEnglishDate(date),
      action,
      firm,
      grades.join(' → '),
      targets.map(target => `$${target}`).join(' → '),
    ]),
  );
  const headings = row(['Date', 'Action', 'Analyst', 'Rating Change', 'Price Target Change'], 'th');
  return page(`<h1>${symbol}</h1><h2 class="quote-header_ticker-wrapper_company">${company.name}</h2>
${profileBlocks(company, now)}
<table class="snapshot-table2">${snapshot.join('')}</table>
<table class="js-table-ratings">${headings}${ratings.join('')}</table>
<table id="news-table">${newsRows(headlines, now)}</table>
<script>var data = ${chartData(company, now)}; window.globalChartConfig.quoteData = data;</script>`);
}

/** The page with the market's news. */
export function newsPage(headlines: Headline[], now: number): string {
  const rows = headlines.map(({ at, title, link }) => {
    // Both dates are taken in New York, so the change from clock to date happens at midnight
    // there. Unlike the stock's news table, each row carries its own label.
    const isToday = dateText(newYorkDate(at)) === dateText(newYorkDate(now));
    const label = isToday ? englishClock(at) : shortEnglishDate(newYorkDate(at)).slice(0, 6);
    return `<tr class="news_table-row"><td class="news_date-cell">${label}</td><td class="news_link-cell"><a class="nn-tab-link" href="${escaped(link)}">${escaped(title)}</a></td></tr>`;
  });
  return page(`<div id="news"><table class="news_time-table">
<tr><td><div class="news-calendar_heading">News</div></td></tr>
<tr><td><table class="styled-table-new">${rows.join('')}</table></td></tr></table></div>`);
}
