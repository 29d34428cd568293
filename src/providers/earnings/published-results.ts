import type { alphaVantageJson } from '../../calendar-macro/alpha-vantage-client';
import { minute, sessionClock } from '../../market-time/time/clock';
import { type EarningsEvent, earningNumber, earningSlot, releaseReference } from './earnings-event';

const requestsPerDay = 8;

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

/**
 * Looks up results that must be out by now, company by company. The service allows few requests a day, so a call mostly
 * does nothing: at most one look a minute, eight a day and one in 45 minutes for the same company.
 */
export function createResultChecks(context: PublishedResultsContext) {
  let isRunning = false;
  let nextRequest = 0;
  let day = '';
  let requestsToday = 0;
  const nextByCompany = new Map<string, number>();

  async function check(symbol: string, now: number): Promise<void> {
    const credential = await context.credential();
    if (!credential) return;
    requestsToday++;
    nextByCompany.set(symbol, now + 45 * minute);
    const answer = await context.request({ function: 'EARNINGS', symbol }, { credential, timeout: 15_000 });
    const quarters = (answer as { quarterlyEarnings?: unknown } | null)?.quarterlyEarnings;
    if (!Array.isArray(quarters)) {
      nextRequest = now + 60 * minute;
      return;
    }
    await context.merge(publishedResults(context.events(), symbol, quarters, Date.now()));
  }

  return async function refreshPublished(candidates: readonly EarningsEvent[], now: number): Promise<void> {
    if (isRunning || now < nextRequest) return;
    const today = sessionClock(now).date;
    if (today !== day) {
      day = today;
      requestsToday = 0;
    }
    if (requestsToday >= requestsPerDay) return;
    const due = candidates.find(
      event =>
        event.actual === undefined &&
        event.date <= today &&
        releaseReference(event, true) <= now &&
        (nextByCompany.get(event.symbol) ?? 0) <= now,
    );
    if (!due) return;
    nextRequest = now + minute;
    isRunning = true;
    try {
      await check(due.symbol, now);
    } catch {
      // A quota or a bad line: the next look comes under the same limits.
    } finally {
      isRunning = false;
    }
  };
}
