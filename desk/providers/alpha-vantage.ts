/*
 * Answers requests in the manner of Alpha Vantage out of generated data. The handler first lets
 * spoil take over the response, then tests the key and picks an answer by the `function`
 * parameter: the earnings calendar goes out as CSV, the other answers as JSON with status 200.
 * Time comes from world.clock, so the line between announced and published results moves with the
 * simulated clock.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { ndxConstituents } from '../../src/market-time/nasdaq-roster';
import { calendarDay, dateText } from '../../src/market-time/time/clock';
import { insiderTransactions } from '../press/company-data';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';
import { companyOverview } from './company-reports';
import { quarter, type Result, resultsOf } from './results';
import { alphaMacroAnswer } from './us-series';

/** Keys shorter than this are wrong ones: everything else is the trader's. */
const shortestKey = 8;

const header = 'symbol,name,reportDate,fiscalDateEnding,estimate,currency,timeOfTheDay';
/**
 * The place is the index in the roster and selects a company's results in resultsOf. The screener
 * numbers its companies from the same roster, so both tell of the same results.
 */
const companies = ndxConstituents.map(([symbol, name], place) => ({ symbol, name, place }));

/** The simulated Alpha Vantage service: announced and published company results. */
export function createAlphaVantage(world: ServiceWorld) {
  // Midnight UTC of the simulated day, which need not be the day in New York.
  const today = () => Math.floor(world.clock.now() / calendarDay) * calendarDay;

  function calendar(): string {
    const rows = companies.flatMap(({ symbol, name, place }) =>
      resultsOf(place, today(), today() + quarter).map(({ date, quarterEnd, estimate, time }) => {
        // A comma within a name would shift the columns after it, so such a name goes in quotes.
        const issuer = name.includes(',') ? `"${name}"` : name;
        return [symbol, issuer, dateText(date), quarterEnd, estimate.toFixed(2), 'USD', time].join();
      }),
    );
    return [header, ...rows, ''].join('\r\n');
  }

  function earnings(symbol: string) {
    const company = companies.find(one => one.symbol === symbol);
    if (!company) return {};
    // A result of today is out once its half of the day is.
    const isOut = ({ date, time }: Result) =>
      date + (time === 'pre-market' ? 0.5 : 0.9) * calendarDay <= world.clock.now();
    // A pre-market result is out 12 hours after the start of its date, any other after 21.6 hours.
    // Reported 1.10 against an estimate of 1.00 gives a surprise of 0.10 and a percentage of
    // 10.00.
    const quarterlyEarnings = resultsOf(company.place, 0, today())
      .filter(isOut)
      .reverse()
      .map(({ date, quarterEnd, time, estimate, reported }) => ({
        fiscalDateEnding: quarterEnd,
        reportedDate: dateText(date),
        reportedEPS: reported.toFixed(2),
        estimatedEPS: estimate.toFixed(2),
        surprise: (reported - estimate).toFixed(2),
        surprisePercentage: ((reported / estimate - 1) * 100).toFixed(2),
        reportTime: time,
      }));
    return { symbol, annualEarnings: [], quarterlyEarnings };
  }

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    if (await spoil(world, '/alphavantage', response)) return;
    const { searchParams: query } = new URL(request.url!, 'http://desk');
    const sendJson = (body: object) => {
      response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(JSON.stringify(body));
    };
    const key = query.get('apikey') ?? '';
    if (key.length < shortestKey)
      return sendJson({ 'Error Message': 'the parameter apikey is invalid or missing.' });
    // The service answers a spent quota with a message, or with a table that spells its name; never with a status.
    const name = query.get('function');
    // The word counts in upper or lower case, but the key must have passed the length test before:
    // "quota123" gets here, "quota" doesn't.
    if (/quota/i.test(key) && name !== 'EARNINGS_CALENDAR')
      return sendJson({
        Information: 'Your rate limit is 25 requests per day. Subscribe to a premium plan.',
      });
    if (name === 'EARNINGS') return sendJson(earnings(query.get('symbol') ?? ''));
    if (name === 'INSIDER_TRANSACTIONS') {
      world.press.note(request.url!);
      return sendJson(insiderTransactions(query.get('symbol') ?? '', world.clock.now()));
    }
    if (name === 'OVERVIEW') return sendJson(companyOverview(query.get('symbol') ?? '', today()));
    const macro = alphaMacroAnswer(name, world.clock.now());
    if (macro) return sendJson(macro);
    if (name !== 'EARNINGS_CALENDAR')
      return sendJson({ Information: 'This is a premium endpoint of the simulated service.' });
    response.writeHead(200, { 'Content-Type': 'application/x-download', 'Cache-Control': 'no-store' });
    // The seven letters fill the seven columns of the header, so the row still reads as CSV.
    response.end(/quota/i.test(key) ? `${header}\r\nI,n,f,o,r,m,a\r\n` : calendar());
  };
}
