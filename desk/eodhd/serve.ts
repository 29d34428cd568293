/*
 * Answers EODHD's routes from the simulated world. createEodhd first lets spoil take the request,
 * then reads route and symbol, checks the key and the switched faults, and only then asks answerOf
 * for the data. What answerOf returns is sent as JSON, and undefined becomes a 404. The faults are
 * the world's own, and the quota for fundamentals counts down there.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { calendarDay, dateText } from '../../src/market-time/time/clock';
import { stockDays } from '../market/stock-days';
import { eodhdNews, eodhdSentiments } from '../press/company-data';
import { type Company, companies } from '../providers/finviz-companies';
import { releasesBetween } from '../providers/releases';
import { spoil } from '../spoil';
import type { EodhdRoute } from '../switches/eodhd';
import type { ServiceWorld } from '../world';
import { dividendsOf, splitsOf } from './corporate';
import { fundamentalsOf } from './fundamentals';
import { optionContracts } from './options';

/** Keys shorter than this are wrong ones: everything else is the trader's. */
export const shortestKey = 8;

const account = {
  name: 'Desk',
  subscriptionType: 'monthly',
  apiRequests: 1240,
  dailyRateLimit: 100000,
  extraLimit: 0,
};
const countries: Record<string, string> = { USD: 'US', CAD: 'CA', EUR: 'EU', JPY: 'JP', CNY: 'CN' };
/**
 * Takes apart paths such as /api/eod/AAPL.US into route eod and symbol AAPL. In
 * /api/mp/unicornbay/options/contracts it finds a route but no symbol, which then comes from the
 * query's filter.
 */
const routePath = /^\/api\/(?:v1\.1\/|mp\/unicornbay\/)?([a-z-]+)(?:\/contracts|\/(.+)\.US)?$/;

function economicEvents(start: number, end: number, now: number): object[] {
  // The end is the start of its day; a day less one millisecond more takes in the releases of that
  // whole day.
  return releasesBetween(start, end + calendarDay - 1).map(
    ({ series, time, actual, previous, consensus }) => {
      // A title ending in y/y, q/q or m/m is split: CPI y/y becomes type CPI and comparison yoy.
      // Other titles stay whole.
      const [, type, unit] = /^(.*?)(?: ([ymq])\/\2)?$/.exec(series.title)!;
      return {
        type,
        comparison: unit ? `${unit}o${unit}` : null,
        period: null,
        country: countries[series.currency],
        date: new Date(time).toISOString().slice(0, 19).replace('T', ' '),
        actual: time <= now ? actual : null,
        previous,
        estimate: consensus,
      };
    },
  );
}

/** What a route tells; nothing of a symbol that it doesn't know. */
function answerOf(world: ServiceWorld, route: string, symbol: string, query: URLSearchParams): unknown {
  const now = world.clock.now();
  const { fullPages } = world.faults.eodhd;
  // A missing date becomes NaN, for which no comparison holds, so eod then returns an empty list.
  const [start, end] = ['from', 'to'].map(name => Date.parse(query.get(name) ?? ''));
  const company: Company | undefined = companies.find(one => one.symbol === symbol);
  // With fullPages the rows repeat from the first one and the offset is ignored: three rows and a
  // limit of 5 give rows 0, 1, 2, 0, 1. Otherwise a missing limit counts as 0 and the page is
  // empty.
  function pageOf<Row>(rows: Row[], offsetName: string, limitName: string): Row[] {
    const [offset, limit] = [offsetName, limitName].map(name => Number(query.get(name)));
    return fullPages && rows.length
      ? Array.from({ length: limit }, (_, index) => rows[index % rows.length])
      : rows.slice(offset, offset + limit);
  }

  if (route === 'user') return account;
  if (route === 'news') return eodhdNews(world, query);
  if (route === 'sentiments') return eodhdSentiments(world, query);
  if (route === 'economic-events') return pageOf(economicEvents(start, end, now), 'offset', 'limit');
  if (route === 'eod') {
    const days = stockDays(symbol, now)
      .filter(({ time }) => time >= start && time <= end)
      .map(({ time, o, h, l, c, v }) => ({
        date: dateText(time),
        open: o,
        high: h,
        low: l,
        close: c,
        volume: v,
      }));
    // Asked for the latest first, it is the last close that is wanted.
    return query.get('order') === 'd'
      ? days.filter(({ date }) => Date.parse(`${date}T21:00Z`) <= now).reverse()
      : days;
  }
  if (!company) return undefined;
  if (route === 'fundamentals') return fundamentalsOf(company, now);
  if (route === 'div') return dividendsOf(company, start, end, now);
  if (route === 'splits') return splitsOf(company, start, end, now);
  if (route !== 'options') return undefined;
  const [expiry, earliest] = ['eq', 'from'].map(name => query.get(`filter[exp_date_${name}]`) ?? '');
  const all = optionContracts(company, now).filter(({ exp_date }) =>
    expiry ? exp_date === expiry : exp_date >= earliest,
  );
  const data = pageOf(all, 'page[offset]', 'page[limit]').map(attributes => ({
    id: attributes.contract,
    attributes,
  }));
  // The total counts the matching contracts before paging; with fullPages it is left out, so a
  // caller can't tell from it where to stop.
  return { meta: fullPages ? {} : { total: all.length }, data };
}

/** EODHD's routes, each an access of its own. */
export function createEodhd(world: ServiceWorld) {
  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    if (await spoil(world, '/providers/eodhd', response)) return;
    const query = new URL(request.url!, 'http://desk').searchParams;
    const [, route = '', symbol = query.get('filter[underlying_symbol]') ?? ''] = routePath.exec(path) ?? [];
    const faults = world.faults.eodhd;
    const head = (status: number, more = {}) =>
      response.writeHead(status, {
        'Content-Type': 'application/json',
        'Cache-Control': 'no-store',
        ...more,
      });
    const refuse = (status: number, error: string, more = {}) =>
      void head(status, more).end(JSON.stringify({ error }));

    // The order of the checks decides the status: a short key gets 401 even where the route is
    // refused or the quota is used up.
    if ((query.get('api_token') ?? '').length < shortestKey) return refuse(401, 'Invalid API key.');
    if (faults.refused.includes(route as EodhdRoute))
      return refuse(route === 'options' ? 402 : 403, 'Not subscribed.');
    if (faults.failure === 'daily-quota') return refuse(402, 'Daily limit exceeded.');
    if (faults.failure === 'error-in-body') return refuse(200, 'Request limit exceeded.');
    // The reply is left open after one character, so a caller keeps waiting for the rest of the
    // body.
    if (faults.failure === 'stalled-body') return void head(200).write('[');
    if (faults.failure === 'too-many' || (route === 'fundamentals' && faults.quotaAfter === 0))
      return refuse(429, 'Too many requests.', { 'Retry-After': '120' });
    // Counts the requests for fundamentals that get this far, whether the symbol is known or not:
    // from 2, two more pass and the third gets the 429 above.
    if (route === 'fundamentals' && faults.quotaAfter > 0) faults.quotaAfter--;
    const answer = answerOf(world, route, symbol, query);
    if (answer === undefined) return refuse(404, 'Not found.');
    head(200).end(JSON.stringify(answer));
  };
}
