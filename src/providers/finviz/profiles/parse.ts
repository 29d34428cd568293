/*
 * Turns the HTML of a company's page into a CompanyProfile. The cells of the snapshot table are
 * read in pairs of label and text, which readPair sorts into ratios, values and facts. These and
 * the history are read first, because they decide whether the page is accepted. Only then are
 * events, peers and the analysts' summary read from the same document, the last also drawing on
 * the snapshot's values.
 */
import { parseAddress } from '../../../shell/net/parse-address';
import { ServiceError } from '../../../shell/net/service-error';
import { finvizAddress } from '../address';
import { finvizQuantity } from '../csv';
import { type FinvizEvent, issuerSymbol } from '../events/event';
import { parsePage } from '../events/page-tables';
import { readFinvizStockEvents } from '../events/stock-page';
import { finvizRatio } from '../screener';
import { readAnalysts } from './analysts';
import { readHistory } from './history';
import { percentageOf, wordsOf } from './page-text';
import { type CompanyProfile, finvizQuoteUrl, validFinvizSymbol } from './profile';

const quantities = new Map([
  ['Market Cap', 'marketCap'],
  ['Enterprise Value', 'enterpriseValue'],
  ['Income', 'netIncome'],
  ['Sales', 'revenue'],
  ['EPS (ttm)', 'eps'],
  ['Shs Outstand', 'shares'],
  ['Shs Float', 'float'],
  ['Short Ratio', 'shortRatio'],
  ['Short Interest', 'shortInterest'],
  ['Target Price', 'targetPrice'],
  ['Price', 'price'],
  ['Recom', 'recommendation'],
]);

type Snapshot = Pick<CompanyProfile, 'ratios' | 'values' | 'facts'>;

/**
 * An unreadable number leaves its key absent instead of storing NaN or undefined. The test for
 * figures in parseFinvizCompanyProfile counts keys and relies on this.
 */
function keep(numbers: Record<string, number>, key: string, value: number | undefined): void {
  if (Number.isFinite(value)) numbers[key] = value!;
}

/** A label that the page has twice: for an estimate in dollars, and for the growth that is meant. */
const growthLabel = 'EPS next Y';

function readPair({ ratios, values, facts }: Snapshot, label: string, text: string): void {
  // "0.62" stops here and "11.80%" goes on; otherwise the estimate in dollars could be stored as a
  // growth rate.
  if (label === growthLabel && !text.endsWith('%')) return;
  const ratio = finvizRatio(label, text);
  if (ratio) keep(ratios, ...ratio);
  const key = quantities.get(label);
  // There is no return after the ratio, so one label may fill both ratios and values.
  if (key) keep(values, key, finvizQuantity(text));
  else if (label === 'Short Float') keep(values, 'shortFloat', percentageOf(text));
  else if (label === 'Dividend TTM') {
    // "1.04 (0.40%)" gives the amount 1.04 and the yield 0.40; without brackets only the amount is
    // kept.
    const [, amount = '', share = ''] = text.match(/^([^\s(]+) ?(?:\((.+)\))?$/) ?? [];
    keep(values, 'dividend', finvizQuantity(amount));
    keep(ratios, 'dividendYield', percentageOf(share));
  } else if (['Earnings', 'Dividend Ex-Date'].includes(label) && /^[a-z]{3} \d{1,2}/i.test(text))
    facts[label] = text.slice(0, 45);
}

function readSnapshot(page: Document): Snapshot {
  const snapshot: Snapshot = { ratios: {}, values: {}, facts: {} };
  for (const { children: cells } of page.querySelectorAll('table.snapshot-table2 tr'))
    for (let place = 0; place + 1 < cells.length; place += 2)
      readPair(snapshot, wordsOf(cells[place]), wordsOf(cells[place + 1]));
  return snapshot;
}

function readPeers(page: Document, symbol: string): string[] {
  const links = page.querySelectorAll('.js-quote-correlation-links-container a');
  const href = [...links].find(link => wordsOf(link) === 'Peers')?.getAttribute('href');
  // The link may be relative, as in "screener.ashx?t=AAPL,MSFT", so it is resolved against the
  // company's own page.
  const address = href && parseAddress(href, finvizQuoteUrl(symbol));
  if (!address) return [];
  const { origin, pathname, searchParams } = address;
  const screeners = ['/screener', '/screener.ashx', '/screener/stocks'].map(path =>
    finvizAddress('finviz', path),
  );
  // The t parameter is read as a list of tickers only on a known screener path of Finviz's own
  // origin.
  if (!screeners.includes(origin + pathname)) return [];
  const named = new Set(searchParams.get('t')?.split(','));
  // The company itself and malformed tickers go before the cut, so they take none of the twelve
  // places.
  return [...named].filter(peer => peer !== symbol && validFinvizSymbol(peer)).slice(0, 12);
}

/** The events of the company's last year, newest first; a profile does without them. */
function readEvents(page: Document, symbol: string, observedAt: number): FinvizEvent[] {
  try {
    const symbols = new Set([issuerSymbol(symbol)]);
    const { events } = readFinvizStockEvents(page, { symbols, observedAt, historyDays: 365 });
    return events.sort((a, b) => b.date.localeCompare(a.date));
  } catch {
    return [];
  }
}

/** Reads the public page of a company. Fails for the page of another one, and for a page without figures. */
export function parseFinvizCompanyProfile(
  html: string,
  symbol: string,
  fetchedAt = Date.now(),
): CompanyProfile {
  const page = parsePage(html);
  const text = (selector: string, length: number) => wordsOf(page.querySelector(selector)).slice(0, length);
  const isOwnPage = validFinvizSymbol(symbol) && wordsOf(page.querySelector('h1')) === symbol;
  const snapshot = readSnapshot(page);
  const history = readHistory(page);
  // One ratio, one period of history or an eps is enough; a market value alone is not.
  const hasFigures =
    Object.keys(snapshot.ratios).length + history.annual.length + history.quarterly.length > 0 ||
    'eps' in snapshot.values;
  if (!isOwnPage || !page.querySelector('table.snapshot-table2') || !hasFigures)
    throw new ServiceError('invalid', `Données fondamentales Finviz indisponibles pour ${symbol}.`);

  const events = readEvents(page, symbol, fetchedAt);
  // An announcement without both the actual and the expected result is left out before the cut to
  // 24, so the places go to results that can be compared.
  const isResult = ({ kind, epsActual, epsEstimate }: FinvizEvent) =>
    kind === 'earnings' && Number.isFinite(epsActual) && Number.isFinite(epsEstimate);
  return {
    schema: 1,
    symbol,
    fetchedAt,
    source: 'Finviz',
    company: text('h2.quote-header_ticker-wrapper_company', 120) || symbol,
    sector: text('a[href*="f=sec_"]', 85),
    industry: text('a[href*="f=industry_"], a[href*="f=ind_"]', 120),
    ...snapshot,
    history,
    peers: readPeers(page, symbol),
    analyst: readAnalysts(page, snapshot.values),
    ratings: events.filter(({ kind }) => kind === 'rating').slice(0, 30),
    earnings: events.filter(isResult).slice(0, 24),
  };
}
