/*
 * Serves three simulated sources of company data over HTTP: the SEC, the index weights of
 * Slickcharts and the stock prices of Alpaca. Each is a function from path, query and headers to
 * an Answer; createService wraps it into a handler that deals with faults, status and content
 * type. The answers are built at the time of the request from the shared companies and the world's
 * clock.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { calendarDay, inNewYork, isWeekend, minute, newYorkDate } from '../../src/market-time/time/clock';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';
import { companyFacts, issuerDirectory } from './company-reports';
import { type Company, companies, dayOf, stockOf } from './finviz-companies';

/**
 * Without a status the answer is a 200. A string goes out as HTML, anything else as JSON.
 */
type Answer = { status?: number; body: unknown };

/** A service that answers questions; in the faults it is named by its path. */
function createService(
  world: ServiceWorld,
  name: string,
  answer: (path: string, query: URLSearchParams, request: IncomingMessage) => Answer,
) {
  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    // A true result ends the request here, before the answer is worked out.
    if (await spoil(world, name, response)) return;
    const { status = 200, body } = answer(path, new URL(request.url!, 'http://desk').searchParams, request);
    const isText = typeof body === 'string';
    const type = isText ? 'text/html; charset=utf-8' : 'application/json';
    response.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' });
    response.end(isText ? body : JSON.stringify(body));
  };
}

const notFound: Answer = { status: 404, body: 'Not found.' };

/** The SEC's directory of issuers and the facts that they have filed. */
export function createSec(world: ServiceWorld) {
  return createService(world, '/sec', path => {
    if (path === '/files/company_tickers.json') return { body: issuerDirectory() };
    // The ten digits lose their leading zeros, so 0000700137 becomes 700137. A path that doesn't
    // match gives NaN, for which companyFacts finds no company, and so ends as a 404.
    const cik = Number(path.match(/^\/api\/xbrl\/companyfacts\/CIK(\d{10})\.json$/)?.[1]);
    const body = companyFacts(cik, newYorkDate(world.clock.now()));
    return body ? { body } : notFound;
  });
}

/** The page with the weights of the index. */
export function createSlickcharts(world: ServiceWorld) {
  return createService(world, '/slickcharts', path => {
    if (path !== '/nasdaq100') return notFound;
    // toSorted works on a copy; the shared list has to stay in the order of the roster. The rank
    // is the position after sorting by weight.
    const rows = companies
      .toSorted((a, b) => b.weight - a.weight)
      .map(({ name, symbol, weight }, index) => [index + 1, name, symbol, `${weight.toFixed(2)}%`]);
    const line = (cells: unknown[], tag: string) =>
      `<tr>${cells.map(cell => `<${tag}>${cell}</${tag}>`).join('')}</tr>`;
    const head = line(['#', 'Company', 'Symbol', 'Weight'], 'th');
    const body = rows.map(cells => line(cells, 'td')).join('');
    return {
      body: `<!doctype html><title>Nasdaq 100</title><table><thead>${head}</thead><tbody>${body}</tbody></table>`,
    };
  });
}

/** Quotes and bars for those who have an account at Alpaca. */
export function createAlpaca(world: ServiceWorld) {
  const { clock } = world;
  const daily = (company: Company, date: number) => {
    // The time is capped at 16:00 in New York, so a past day is read at its close and the present
    // day as far as it has come.
    const { open, high, low, price } = dayOf(company, Math.min(clock.now(), inNewYork(date, 16 * 60)));
    return { t: new Date(inNewYork(date, 0)).toISOString(), o: open, h: high, l: low, c: price };
  };
  return createService(world, '/alpaca', (path, query, { headers }) => {
    // Both headers must be there and not empty; their values aren't compared with anything. Node
    // gives header names in lower case.
    if (!headers['apca-api-key-id'] || !headers['apca-api-secret-key'])
      return { status: 403, body: { message: 'forbidden.' } };
    const wanted = query.get('symbols')?.split(',') ?? [];
    // Unknown symbols drop out silently, and the answer follows the order of the companies, not of
    // the query.
    const asked = companies.filter(({ symbol }) => wanted.includes(symbol));
    const now = clock.now();
    if (path === '/v2/stocks/snapshots') {
      const today = newYorkDate(now);
      let previous = today - calendarDay;
      // On a Monday this steps back over Sunday and Saturday to Friday. Holidays aren't looked at.
      while (isWeekend(previous)) previous -= calendarDay;
      const snapshots = asked.map(company => [
        company.symbol,
        {
          latestTrade: { t: new Date(now - 400).toISOString(), p: dayOf(company, now).price },
          dailyBar: daily(company, today),
          prevDailyBar: daily(company, previous),
        },
      ]);
      return { body: Object.fromEntries(snapshots) };
    }
    if (path !== '/v2/stocks/bars') return notFound;
    const [start, end] = ['start', 'end'].map(name => Date.parse(query.get(name) ?? ''));
    // The end is capped just after the present, so a request that reaches into the future gets no
    // bars from there.
    const bars = asked.map(({ symbol }) => [
      symbol,
      stockOf(symbol)!
        .bars({ ms: minute }, start, Math.min(end, now + 1), 10_000)
        .map(({ time, ...prices }) => ({ t: new Date(time).toISOString(), ...prices })),
    ]);
    // The null token tells the client that no further page follows.
    return { body: { bars: Object.fromEntries(bars), next_page_token: null } };
  });
}
