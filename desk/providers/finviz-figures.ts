/*
 * Works out the figures, histories and analyst views on a stock's Finviz page. filedFigures
 * combines the filed quarters with the present price; snapshotPairs shows its results on the page,
 * and the export reads them by header. profileBlocks puts the remaining parts together as HTML,
 * with the past years as JSON in a script. Everything depends on the company and the time passed
 * in, and nothing is kept between calls.
 */
import { newYorkDate } from '../../src/market-time/time/clock';
import { Random } from '../random';
import { type Quarter, quartersOf, sharesOf } from './company-reports';
import { type Company, companies, dayOf, ratingsOf } from './finviz-companies';

const total = (quarters: Quarter[], field: 'revenue' | 'netIncome' | 'operatingIncome') =>
  quarters.reduce((sum, quarter) => sum + quarter[field], 0);
const plain = (value: number) => value.toFixed(2);
/**
 * Zero, negative, infinite and undefined ratios become a dash, as the P/E of a company with a loss
 * does.
 */
const positive = (value: number) => (value > 0 && value < Infinity ? plain(value) : '-');
const percent = (fraction: number) => (Number.isFinite(fraction) ? `${plain(fraction * 100)}%` : '-');
const billions = (value: number) => `${(value / 1e9).toFixed(3)}B`;
/**
 * Growth from zero or from a loss has no meaningful percentage, so it is a dash; 120 after 100
 * gives 20.00%.
 */
const growth = (value: number, before: number) => (before > 0 ? percent(value / before - 1) : '-');

/** The figures that follow from a company's filed quarters, by the label of its page and the header of the export. */
export function filedFigures(company: Company, now: number): [label: string, header: string, text: string][] {
  const quarters = quartersOf(company, newYorkDate(now));
  // The last four filed quarters and the four before them. With four or fewer on file `before` is
  // empty, its totals are 0 and the growth figures turn into dashes.
  const [year, before] = [quarters.slice(-4), quarters.slice(-8, -4)];
  const [revenue, income] = [total(year, 'revenue'), total(year, 'netIncome')];
  const shares = sharesOf(company);
  // The price is the present one, so the multiples move during the session while the filed amounts
  // stand still.
  const worth = shares * dayOf(company, now).price;
  // The expected growth in earnings, from 5 to 25 per cent and fixed for a company. With a P/E of
  // 30 and 0.2 expected, the forward P/E is 25 and the PEG 25 / 20 = 1.25.
  const expected = 0.05 + 0.2 * new Random(64, company.place).next();
  // Equity is taken as 4 times and assets as 9 times the last quarter's revenue, the same factors
  // as in companyFacts; change them together.
  const lastSales = year.at(-1)?.revenue ?? 0;
  // The second entry must match the header in the export's list letter by letter. Otherwise the
  // export finds no filed figure and shows a random one.
  return [
    ['P/E', 'P/E', positive(worth / income)],
    ['Forward P/E', 'Forward P/E', positive(worth / income / (1 + expected))],
    ['PEG', 'PEG', positive(worth / income / (1 + expected) / (expected * 100))],
    ['P/S', 'P/S', positive(worth / revenue)],
    ['P/B', 'P/B', positive(worth / (lastSales * 4))],
    ['EPS (ttm)', 'EPS (ttm)', plain(income / shares)],
    ['Income', 'Income', billions(income)],
    ['Sales', 'Sales', billions(revenue)],
    ['EPS Y/Y TTM', 'EPS Year Over Year TTM', growth(income, total(before, 'netIncome'))],
    ['Sales Y/Y TTM', 'Sales Year Over Year TTM', growth(revenue, total(before, 'revenue'))],
    ['Oper. Margin', 'Operating Margin', percent(total(year, 'operatingIncome') / revenue)],
    ['Profit Margin', 'Profit Margin', percent(income / revenue)],
    ['ROA', 'Return on Assets', percent(income / (lastSales * 9))],
    ['ROE', 'Return on Equity', percent(income / (lastSales * 4))],
  ];
}

/** The labels and values of a page's table of figures. */
export function snapshotPairs(company: Company, now: number): string[][] {
  const { price } = dayOf(company, now);
  // The company's dividend is per quarter, so four of them make the year.
  const dividend = company.dividend * 4;
  return [
    ...filedFigures(company, now).map(([label, , text]) => [label, text]),
    ['Market Cap', billions(sharesOf(company) * price)],
    ['Shs Outstand', billions(sharesOf(company))],
    ['Dividend TTM', dividend ? `${plain(dividend)} (${percent(dividend / price)})` : '-'],
  ];
}

function history(company: Company, now: number): string {
  const quarters = quartersOf(company, newYorkDate(now));
  const shares = sharesOf(company);
  // The three lists are told apart by position alone: earnings per share, revenue in millions and
  // shares in millions. Values are rounded to two decimals and turned back into numbers.
  const lists = (periods: [name: string, quarters: Quarter[]][]) => ({
    values: [
      (own: Quarter[]) => total(own, 'netIncome') / shares,
      (own: Quarter[]) => total(own, 'revenue') / 1e6,
      () => shares / 1e6,
    ].map(figure => periods.map(([name, own]) => ({ name, value: Number(plain(figure(own))) }))),
  });
  const yearOf = ({ end }: Quarter) => new Date(end).getUTCFullYear();
  // Quarters are counted from the first one on file, which starts a calendar year: place 5 becomes
  // Q2 2022. A year shows up once its fourth quarter is filed.
  return JSON.stringify({
    annual: lists(
      quarters.flatMap((last, place) =>
        place % 4 === 3 ? [[String(yearOf(last)), quarters.slice(place - 3, place + 1)]] : [],
      ),
    ),
    quarterly: lists(quarters.map((quarter, place) => [`Q${(place % 4) + 1} ${yearOf(quarter)}`, [quarter]])),
  });
}

function analysts(company: Company, now: number): string {
  // The newest opinion of each firm.
  const opinions = [
    ...new Map(
      ratingsOf(company, now)
        .toReversed()
        .map(rating => [rating.firm, rating]),
    ).values(),
  ];
  // Leaving here also keeps the average target below from dividing by zero.
  if (!opinions.length) return '';
  // The last grade is the one that holds after an upgrade or downgrade.
  const count = (...names: string[]) =>
    opinions.filter(({ grades }) => names.includes(grades.at(-1)!)).length;
  const [buy, hold, sell] = [count('Buy', 'Outperform'), count('Hold'), count('Sell', 'Underperform')];
  // Holds don't weigh in the consensus: 1 buy, 3 holds and no sell make Buy, while 2 buys against
  // 2 sells make Hold.
  const blocks = [
    ['Consensus', buy > sell ? 'Buy' : buy < sell ? 'Sell' : 'Hold'],
    [
      'Avg. Price Target',
      plain(opinions.reduce((sum, { targets }) => sum + targets.at(-1)!, 0) / opinions.length),
    ],
    ['Analysts', opinions.length],
    ['Rating Distribution', `${buy} Buy · ${hold} Hold · ${sell} Sell`],
  ].map(([label, value]) => `<div><span>${label}</span><span>${value}</span></div>`);
  return `<div data-ssr-island="AnalystRatings">${blocks.join('')}</div>`;
}

/** What a stock's page tells of its business, its peers, its analysts and its past years. */
export function profileBlocks(company: Company, now: number): string {
  // The filter makes a new array, so sorting leaves the shared list alone. The company itself has
  // a distance of 0 and stays among its peers, which are those nearest to it in weight.
  const peers = companies
    .filter(({ industry }) => industry === company.industry)
    .sort((a, b) => Math.abs(a.weight - company.weight) - Math.abs(b.weight - company.weight))
    .slice(0, 9);
  return `<a href="screener?f=sec_${company.place}">${company.sector}</a><a href="screener?f=ind_${company.place}">${company.industry}</a>
<div class="js-quote-correlation-links-container"><a href="screener?t=${peers.map(({ symbol }) => symbol)}">Peers</a></div>
${analysts(company, now)}<script id="fa-init-data-0" type="application/json">${history(company, now)}</script>`;
}
