/*
 * Answers the requests to the two simulated Finviz sites, the public one and the one for
 * subscribers. A handler reads the world's clock once, lets `spoil` disturb the response, and
 * otherwise has the site's router choose a page or export by its path. The routers write nothing
 * themselves: they return an answer, which the handler sends. Since all builders get the same
 * moment, one response can't mix two times.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { stockDays } from '../market/stock-days';
import { headlinesOf } from '../press/finviz';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';
import { eliteCandles, futureCandles, futurePrices, screenerPage } from './finviz-charts';
import { newsExport, screenerExport } from './finviz-export';
import { dividendCalendar, earningsCalendar, newsPage, stockPage } from './finviz-pages';
import { dailyCandles, dailyExport } from './finviz-prices';

/** The way that the service asks a caller to come back later, in seconds. */
const quotaWait = 20;

type Answer = { status?: number; type: string; body: string };

const csv = (body: string): Answer => ({ type: 'text/csv; charset=utf-8', body });
const json = (body: string): Answer => ({ type: 'application/json', body });
/**
 * A builder returns undefined for what it doesn't know, such as an unlisted symbol, and that
 * becomes the 404 here.
 */
const html = (body: string | undefined): Answer =>
  body ? { type: 'text/html; charset=utf-8', body } : { status: 404, type: 'text/html', body: 'Not found.' };

/** The exports for subscribers. A token with "refuse" in it is none, one with "quota" in it has been used too much. */
function eliteAnswer(
  { faults, press }: ServiceWorld,
  path: string,
  query: URLSearchParams,
  now: number,
): Answer {
  // A missing token becomes an empty text and so ends at the sign-in page for being too short. The
  // quota test comes first, so even a short token with "quota" in it gets a 429. The sign-in page
  // has status 200, so a caller must recognise it by its content.
  const token = query.get('auth') ?? '';
  if (/quota/i.test(token)) return { status: 429, type: 'text/plain', body: 'Too many requests.' };
  // Without a subscription the service shows its sign-in page.
  if (token.length < 12 || /refuse/i.test(token)) return html('<html><body><h1>Login</h1></body></html>');
  if (path === '/export/screener') return csv(screenerExport(query, now));
  if (path === '/quote_export.ashx') return csv(dailyExport(query.get('t') ?? '', now));
  if (path === '/api/quote')
    return json(
      eliteCandles(query.get('ticker') ?? '', query.get('timeframe') ?? '', now, faults.miniCharts.elite),
    );
  return path === '/news_export' ? csv(newsExport(headlinesOf(press, now))) : html(undefined);
}

function publicAnswer(world: ServiceWorld, path: string, query: URLSearchParams, now: number): Answer {
  const date = query.get('dateFrom') ?? '';
  const page = Number(query.get('page') ?? 1);
  if (path === '/calendar/earnings') return html(earningsCalendar(date, page, now));
  if (path === '/calendar/dividends') return html(dividendCalendar(date, page));
  const symbol = query.get('t') ?? '';
  // For an unknown symbol the headlines are still gathered, but the page is undefined and the
  // answer a 404.
  if (path === '/stock') return html(stockPage(symbol, now, headlinesOf(world.press, now, symbol)));
  if (path === '/screener/stocks') return html(screenerPage(query.get('t')?.split(',') ?? [], now));
  if (path === '/api/futures_all') return json(futurePrices(world, now));
  const [ticker, timeframe] = [query.get('ticker') ?? '', query.get('timeframe') ?? ''];
  // Futures have to be tested before the daily timeframe: both use the same path, and a future
  // asked for with "d" would otherwise get a stock's days.
  if (path === '/api/quote' && query.get('instrument') === 'futures')
    return json(futureCandles(world, ticker, timeframe, now));
  if (path === '/api/quote' && timeframe === 'd') return json(dailyCandles(ticker, stockDays(ticker, now)));
  return html(path === '/news' ? newsPage(headlinesOf(world.press, now), now) : undefined);
}

/** One of the two simulated Finviz sites, named in the faults by its path. */
export function createFinviz(world: ServiceWorld, site: '/finviz' | '/finviz-elite') {
  const answer = site === '/finviz-elite' ? eliteAnswer : publicAnswer;
  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    // Read before `spoil` is awaited, so a delayed answer still shows the moment at which the
    // request came in.
    const now = world.clock.now();
    // The answer belongs to the played moment.
    response.sendDate = false;
    response.setHeader('Date', new Date(now).toUTCString());
    // Set before `spoil` runs, so that a response it sends carries the header too. Ordinary
    // answers have it as well.
    response.setHeader('Retry-After', String(quotaWait));
    // True means that the response has been dealt with, and nothing more may be written to it.
    if (await spoil(world, site, response)) return;
    const { searchParams } = new URL(request.url!, 'http://desk');
    const { status = 200, type, body } = answer(world, path, searchParams, now);
    response.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' });
    response.end(body);
  };
}
