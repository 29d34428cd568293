import type { alphaVantageJson } from '../../calendar-macro/alpha-vantage-client';
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { minute, sessionClock } from '../../market-time/time/clock';
import { type EarningsEvent, earningNumber, earningSlot, releaseReference, slotOf } from './earnings-event';

const requestsPerDay = 8;
/** The minute of the day from which the service mostly has the results of an evening. */
const listedFrom = 16 * 60 + 45;
const weights = new Map(ndxConstituents.map(([symbol, , weight]) => [symbol, weight]));

/** What the result checks need. */
export interface PublishedResultsContext {
  /** The key, when there is one and the trader allowed the service. */
  credential(): Promise<string | undefined>;
  request: typeof alphaVantageJson;
  events(): readonly EarningsEvent[];
  merge(incoming: EarningsEvent[]): Promise<unknown>;
}

interface QuarterlyResult {
  reportedDate?: string;
  reportedEPS?: unknown;
  estimatedEPS?: unknown;
  reportTime?: unknown;
}

/** The announced results of a company that its list of past quarters has by now. */
export function publishedResults(
  events: readonly EarningsEvent[],
  symbol: string,
  quarters: readonly QuarterlyResult[],
  now: number,
): EarningsEvent[] {
  const byDate = new Map(quarters.map(quarter => [quarter?.reportedDate, quarter]));
  return events.flatMap(event => {
    const quarter = event.symbol === symbol ? byDate.get(event.date) : undefined;
    const actual = earningNumber(quarter?.reportedEPS);
    if (!quarter || actual === undefined) return [];
    const consensus = earningNumber(quarter.estimatedEPS);
    return {
      ...event,
      actual,
      consensus: consensus ?? event.consensus,
      slotCode: earningSlot(String(quarter.reportTime ?? '')) ?? event.slotCode,
      status: 'Publié',
      resultSource: 'Alpha Vantage',
      releaseSource: 'Alpha Vantage',
      releaseConsensus: consensus ?? null,
      // The service tells that there is a result, not since when.
      releaseTime: null,
      actualKnownAt: now,
    };
  });
}

/** Whether a result comes after the close, as far as the sources tell. */
const isAfterClose = (event: EarningsEvent) => (slotOf(event) ?? 'AMC') === 'AMC';

/**
 * Looks up results that must be out by now, company by company. The service allows few requests a day, so a call mostly
 * does nothing: at most one look a minute, eight a day and one in 45 minutes for the same company. After a look in vain
 * the service is given ten minutes.
 */
export function createResultChecks(context: PublishedResultsContext) {
  let isRunning = false;
  let nextRequest = 0;
  let day = '';
  let requestsToday = 0;
  const askedToday = new Set<string>();
  const nextByCompany = new Map<string, number>();

  async function check({ symbol, date }: EarningsEvent, now: number): Promise<void> {
    const credential = await context.credential();
    if (!credential) return;
    requestsToday++;
    askedToday.add(symbol);
    nextByCompany.set(symbol, now + 45 * minute);
    // A service that is late with one company is late with the others, too.
    nextRequest = now + 10 * minute;
    const answer = await context.request({ function: 'EARNINGS', symbol }, { credential, timeout: 15_000 });
    const quarters = (answer as { quarterlyEarnings?: unknown } | null)?.quarterlyEarnings;
    if (!Array.isArray(quarters)) {
      nextRequest = now + 60 * minute;
      return;
    }
    const found = publishedResults(context.events(), symbol, quarters, Date.now());
    if (found.some(event => event.date === date)) nextRequest = now + minute;
    await context.merge(found);
  }

  /**
   * The result to look up now: first those of today, the heaviest company first. A second look, and one for an earlier
   * day, get only what the companies of today leave. Where many publish in one evening, their looks begin later.
   */
  function choose(candidates: readonly EarningsEvent[], now: number): EarningsEvent | undefined {
    const due = candidates.filter(
      event =>
        event.actual === undefined &&
        event.date <= day &&
        releaseReference(event, true) <= now &&
        (nextByCompany.get(event.symbol) ?? 0) <= now,
    );
    if (!due.length) return undefined;
    const awaited = context.events().filter(({ date, actual }) => date === day && actual === undefined);
    const companies = [...new Set(awaited.map(({ symbol }) => symbol))];
    const unasked = companies.filter(symbol => !askedToday.has(symbol));
    const left = requestsPerDay - requestsToday - 1;
    const isEarlier = ({ date }: EarningsEvent) => date < day;
    const isAsked = ({ symbol }: EarningsEvent) => askedToday.has(symbol);
    const isThisEvening = (event: EarningsEvent) => event.date === day && isAfterClose(event);
    // So many companies can't all have a second look, and one before the service has their results is lost.
    const isTooEarly =
      sessionClock(now).minute < listedFrom &&
      context.events().filter(isThisEvening).length > requestsPerDay / 2;
    const weightOf = ({ symbol }: EarningsEvent) => weights.get(symbol) ?? 0;
    return due
      .filter(event => !(isTooEarly && isThisEvening(event)))
      .filter(event => left >= (isEarlier(event) ? companies : isAsked(event) ? unasked : []).length)
      .sort(
        (a, b) =>
          Number(isEarlier(a)) - Number(isEarlier(b)) ||
          Number(isAsked(a)) - Number(isAsked(b)) ||
          weightOf(b) - weightOf(a),
      )[0];
  }

  return async function refreshPublished(candidates: readonly EarningsEvent[], now: number): Promise<void> {
    if (isRunning || now < nextRequest) return;
    const today = sessionClock(now).date;
    if (today !== day) {
      day = today;
      requestsToday = 0;
      askedToday.clear();
    }
    if (requestsToday >= requestsPerDay) return;
    const due = choose(candidates, now);
    if (!due) return;
    nextRequest = now + minute;
    isRunning = true;
    try {
      await check(due, now);
    } catch {
      // A quota or a bad line: the next look comes under the same limits.
    } finally {
      isRunning = false;
    }
  };
}
