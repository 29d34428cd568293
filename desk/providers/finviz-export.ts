/*
 * Writes the CSV exports of the Finviz screener and of its news. A table maps column codes to a
 * header and a function that makes the cell; screenerExport picks rows and columns by the query
 * and runs these functions for the time given. Part of the table is written out, and the rest is
 * filled when the module loads, by pairing the free codes of finvizFundamentalColumns with
 * `figures`. Figures that follow from filed quarters come from filedFigures, so the export agrees
 * with the stock's page.
 */
import { calendarDay, newYorkDate } from '../../src/market-time/time/clock';
import { finvizFundamentalColumns } from '../../src/providers/finviz/access';
import type { Headline } from '../press/finviz';
import { Random } from '../random';
import { type Company, companies, dayOf, funds, timedResults } from './finviz-companies';
import { filedFigures } from './finviz-figures';
import { exportDate } from './finviz-prices';

/**
 * The cell function returns finished CSV text: one whose value may hold a comma has to quote it
 * itself.
 */
type Column = [header: string, cell: (company: Company, now: number) => string];

const percent = (value: number) => `${value.toFixed(2)}%`;
const money = (value: number) => value.toFixed(2);
/**
 * Quotes within the text are doubled, as CSV wants it: A "B" becomes "A ""B""".
 */
const quoted = (text: string) => `"${text.replaceAll('"', '""')}"`;

function nextEarnings(company: Company, now: number): string {
  const today = newYorkDate(now);
  // The search starts with today's date, so a result that came out this morning still counts as
  // the next one. With none within 120 days the cell is a dash.
  const [next] = timedResults(company, today, today + 120 * calendarDay);
  if (!next) return '-';
  const clock = next.time === 'pre-market' ? '8:30:00 AM' : '4:30:00 PM';
  return `${exportDate(next.date)} ${clock}`;
}

/** Columns of the screener by their codes. */
const columns = new Map<number, Column>([
  [0, ['No.', ({ place }) => String(place + 1)]],
  [1, ['Ticker', ({ symbol }) => symbol]],
  [2, ['Company', ({ name }) => quoted(name)]],
  [3, ['Sector', ({ sector }) => sector]],
  [4, ['Industry', ({ industry }) => industry]],
  [5, ['Country', () => 'USA']],
  [6, ['Market Cap', ({ weight }) => money(weight * 300_000)]],
  [42, ['Performance (Week)', ({ place }, now) => percent(new Random(50, place, now / 864e5).normal() * 3)]],
  [54, ['200-Day Simple Moving Average', ({ place }) => percent(new Random(51, place).normal() * 12)]],
  [57, ['52-Week High', ({ place }) => percent(-30 * new Random(52, place).next())]],
  [58, ['52-Week Low', ({ place }) => percent(60 * new Random(53, place).next())]],
  [62, ['Analyst Recom', ({ place }) => money(1.2 + 2 * new Random(54, place).next())]],
  [65, ['Price', (company, now) => money(dayOf(company, now).price)]],
  [66, ['Change', (company, now) => percent(dayOf(company, now).changePct)]],
  [67, ['Volume', (company, now) => String(dayOf(company, now).volume)]],
  [68, ['Earnings Date', nextEarnings]],
  [69, ['Target Price', ({ level, place }) => money(level * (1 + 0.25 * new Random(55, place).next()))]],
  [81, ['Prev Close', (company, now) => money(dayOf(company, now).previousClose)]],
  [86, ['Open', (company, now) => money(dayOf(company, now).open)]],
  [87, ['High', (company, now) => money(dayOf(company, now).high)]],
  [88, ['Low', (company, now) => money(dayOf(company, now).low)]],
]);

/**
 * The columns for a query that names none.
 */
const quoteView = [0, 1, 2, 3, 4, 5, 6, 65, 66, 67];

/** Figures that no other page explains, each with how it is written: multiple, per cent, dollars, billions or count. */
const figures =
  'P/E x, Forward P/E x, PEG x, P/S x, P/B x, P/Cash x, P/Free Cash Flow x, Dividend Yield %, Payout Ratio %, EPS (ttm) $, EPS Growth This Year %, EPS Growth Next Year %, EPS Growth Past 5 Years %, EPS Growth Next 5 Years %, Sales Growth Past 5 Years %, EPS Growth Quarter Over Quarter %, Sales Growth Quarter Over Quarter %, Shares Outstanding n, Shares Float n, Insider Ownership %, Insider Transactions %, Institutional Ownership %, Institutional Transactions %, Short Float %, Short Ratio x, Return on Assets %, Return on Equity %, Return on Invested Capital %, Current Ratio x, Quick Ratio x, LT Debt/Equity x, Total Debt/Equity x, Gross Margin %, Operating Margin %, Profit Margin %, Beta x, Employees n, Income b, Sales b, Book/sh $, Cash/sh $, Dividend $, EV/EBITDA x, EV/Sales x, Enterprise Value b, Total Assets b, Shareholder Equity b, EBITDA b, EPS Surprise %, Revenue Surprise %, EPS Growth Past 3 Years %, Sales Growth Past 3 Years %, Dividend TTM $, Dividend Growth 1 Year %, Dividend Growth 3 Years %, Dividend Growth 5 Years %, Short Interest n, EPS Year Over Year TTM %, Sales Year Over Year TTM %'
    .split(', ')
    .map(text => [text.slice(0, -2), text.at(-1)!] as const);

/**
 * The headers are the same for any company and time, so one sample call is enough to collect them.
 */
const filedHeaders = new Set(filedFigures(companies[0], Date.UTC(2025, 0, 15)).map(([, header]) => header));

function figure(header: string, unit: string, company: Company, now: number): string {
  // The set is asked first, so that the filed figures aren't worked out for a header that they
  // don't have. A dash from there is kept as it is and not replaced by a random value.
  const filed = filedHeaders.has(header) && filedFigures(company, now).find(([, name]) => name === header);
  if (filed) return filed[2];
  // The seed is the company's place and the letters of the header, not the time: a figure stays
  // the same from day to day, but renaming its header changes it.
  const random = new Random(49, company.place, ...[...header].map(sign => sign.charCodeAt(0)));
  // Some companies don't tell everything.
  if (random.next() < 0.06) return '-';
  // Squaring makes small values more frequent. A draw of 0.5 gives 0.25, and so 9.00%, 23.00B, a
  // count of 2450, a multiple of 11.75 or 3.50 dollars.
  const size = random.next() ** 2;
  if (unit === '%') return percent(60 * size - 6);
  if (unit === 'b') return `${money(0.5 + 90 * size)}B`;
  if (unit === 'n') return String(Math.round(200 + 9000 * size));
  return money(0.5 + (unit === 'x' ? 45 : 12) * size);
}

/**
 * Has to be worked out before the loop below adds columns, since it keeps the codes that have none
 * yet.
 */
const freeCodes = finvizFundamentalColumns
  .split(',')
  .map(Number)
  .filter(code => !columns.has(code));
// Codes and figures are paired by position, so a figure inserted in the middle of the list moves
// all later ones to other codes. The slice keeps codes beyond the end of the list from reading a
// missing figure.
freeCodes.slice(0, figures.length).forEach((code, index) => {
  const [header, unit] = figures[index];
  columns.set(code, [header, (company, now) => figure(header, unit, company, now)]);
});

/** The export of a screener query, as a CSV text. */
export function screenerExport(query: URLSearchParams, now: number): string {
  // Without `t` the whole universe is exported. Tickers are sought only in the chosen universe, so
  // a fund needs `type=etf`.
  const wanted = query.get('t')?.split(',');
  const universe = query.get('type') === 'etf' ? funds : companies;
  const rows = universe.filter(({ symbol }) => !wanted || wanted.includes(symbol));
  const codes = query.get('c')?.split(',').map(Number) ?? quoteView;
  // Columns keep the order of the query, repeated ones included; codes without a column are left
  // out, from the header as well as from the rows.
  const chosen = codes.flatMap(code => [columns.get(code)].filter(column => column !== undefined));
  const header = chosen.map(([title]) => quoted(title)).join(',');
  return [header, ...rows.map(row => chosen.map(([, cell]) => cell(row, now)).join(','))].join('\r\n');
}

/** The export of the news, as a CSV text. */
export function newsExport(headlines: Headline[]): string {
  // A headline without a symbol belongs to the market and ends with an empty ticker.
  const rows = headlines.map(({ title, publisher, at, link, symbol = '' }) =>
    [
      quoted(title),
      quoted(publisher),
      new Date(at).toISOString(),
      link,
      symbol ? 'Stock' : 'Market',
      symbol,
    ].join(','),
  );
  return ['"Title","Source","Date","Url","Category","Ticker"', ...rows].join('\r\n');
}
