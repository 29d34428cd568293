/*
 * Answers queries for a period and some symbols with a simulated calendar of earnings dates,
 * earnings calls and dividends. The factory keeps one set of periods already asked for, shared by
 * all queries to the function it returns. A query first passes the checks for a failed or pending
 * answer. After them its symbols are matched to companies, and rowsOf turns the results and
 * dividends of each company into rows.
 */
import { dateText } from '../../src/market-time/time/clock';
import { dividendsOf } from '../eodhd/corporate';
import { type Company, companies, timedResults } from '../providers/finviz-companies';
import type { ServiceWorld } from '../world';

const metadata = {
  event_types: [
    { code: 'wshe_ed', description: 'Earnings Date' },
    { code: 'wshe_cc', description: 'Earnings Call' },
    { code: 'wshe_div', description: 'Dividend' },
  ],
};

/**
 * A place of 7 gives 900007. Rows and the symbols map both take their number from here, which is
 * what lets a reader join them.
 */
const contractOf = ({ place }: Company) => 900_000 + place;
const cents = (value: number) => Number(value.toFixed(2));

function rowsOf(company: Company, start: number, end: number, now: number): object[] {
  const results = timedResults(company, start, end).flatMap(({ date, at, time, estimate, reported }) => {
    // The dashes go, so 2026-03-11 becomes 20260311. Dividend rows below pass their dates on
    // unchanged.
    const day = { event_date: dateText(date).replaceAll('-', ''), status: 'Confirmed' };
    // The actual figure is added once the time of the result has come. Before that, `false` is
    // spread, which adds no key at all.
    const result = {
      ...day,
      event_type: 'wshe_ed',
      event_datetime: new Date(at).toISOString(),
      time_of_day: time,
      consensus_eps: cents(estimate),
      ...(at <= now && { actual_eps: cents(reported) }),
    };
    return [result, { ...day, event_type: 'wshe_cc' }];
  });
  const dividends = dividendsOf(company, start, end, now).map(({ date, paymentDate, value }) => ({
    event_type: 'wshe_div',
    status: 'Declared',
    ex_date: date,
    payment_date: paymentDate,
    dividend_amount: value,
  }));
  const about = { conid: contractOf(company), company_name: company.name, currency: 'USD' };
  return [...results, ...dividends].map(row => ({ ...about, ...row }));
}

/** The relay's corporate calendar: a period is pending when it is first asked for, then complete. */
export function createWshCalendar({ clock, faults }: ServiceWorld) {
  const collected = new Set<string>();
  return (query: URLSearchParams): object => {
    const [start, end] = ['start', 'end'].map(name => Date.parse(query.get(name) ?? ''));
    // Must be read before the period is added below, or the first query would already count as
    // ready. With `refresh` a known period is pending for that one query and complete again for
    // the next one without it.
    const isReady = collected.has(`${start}/${end}`) && !query.has('refresh');
    collected.add(`${start}/${end}`);
    // The period is already collected here, so once the fault is lifted the next plain query for
    // it is complete.
    if (faults.eodhd.wsh === 'failed') return { failed: true };
    if (!isReady || faults.eodhd.wsh === 'pending') return { pending: true };
    // Without symbols the list is empty and the answer has no events. Symbols that match no
    // company are left out without an error.
    const wanted = query.get('symbols')?.split(',') ?? [];
    const asked = companies.filter(({ symbol }) => wanted.includes(symbol));
    return {
      events: asked.flatMap(company => rowsOf(company, start, end, clock.now())),
      metadata,
      symbols: Object.fromEntries(asked.map(company => [contractOf(company), company.symbol])),
      updated: clock.now(),
    };
  };
}
