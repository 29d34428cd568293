import { calendarDay, dateText, isWeekend, newYorkDate } from '../../market-time/time/clock';
import { finvizAddress } from '../../providers/finviz/address';
import { calendarPaths, parseFinvizEarningsPage } from '../../providers/finviz/events/calendar-pages';
import type { FinvizEvent } from '../../providers/finviz/events/event';
import { type FinvizRequest, requestFinviz } from '../../providers/finviz/request';
import { pause } from '../../shell/abortable';
import { ServiceError } from '../../shell/net/service-error';

/** One reading of the public calendar of earnings. */
export interface FinvizEarningsSnapshot {
  source: 'Finviz';
  fetchedAt: number;
  /** The weekdays that were asked for, YYYY-MM-DD, and those that were read to their ends. */
  dates: string[];
  coveredDates: string[];
  events: FinvizEvent[];
  /** Finviz asked to wait so many seconds. */
  retryAfter?: number;
}

const daysAhead = 7;
const mostPages = 5;
const mostRequests = 20;
const spacing = 750;

/** Reads the announcements of the Nasdaq-100 for the next days. A refusal ends it with what was read so far. */
export async function loadNasdaqFinvizEarnings(
  options: Pick<FinvizRequest, 'fetcher' | 'signal'> = {},
): Promise<FinvizEarningsSnapshot> {
  const { signal } = options;
  const fetchedAt = Date.now();
  const today = newYorkDate(fetchedAt);
  const days = Array.from({ length: daysAhead }, (_, index) => today + index * calendarDay);
  const dates = days.filter(day => !isWeekend(day)).map(dateText);
  const coveredDates: string[] = [];
  const events: FinvizEvent[] = [];
  let requests = 0;
  let failuresInRow = 0;
  let lastError: unknown;
  let isOver = false;

  async function readPage(date: string, page: number) {
    if (requests++) await pause(spacing, signal);
    const address = finvizAddress('finviz', calendarPaths.earnings, { dateFrom: date, page: String(page) });
    const answer = await requestFinviz(address, { ...options, accept: 'text/html' });
    return parseFinvizEarningsPage(await answer.text(), { date, page, observedAt: fetchedAt });
  }

  /** Reads a date as far as it may be read; true when that was to its end. */
  async function readDate(date: string): Promise<boolean> {
    for (let page = 1; page <= mostPages && requests < mostRequests; page++) {
      try {
        const found = await readPage(date, page);
        failuresInRow = 0;
        events.push(...found.events.filter(event => event.date === date));
        if (!found.hasMore) return true;
      } catch (error) {
        if (signal?.aborted) throw error;
        lastError = error;
        const kind = error instanceof ServiceError ? error.kind : undefined;
        isOver = kind === 'quota' || kind === 'rights' || ++failuresInRow > 1;
        return false;
      }
    }
    return false;
  }
  for (const date of dates) {
    if (isOver || requests >= mostRequests) break;
    if (await readDate(date)) coveredDates.push(date);
  }

  if (!events.length && !coveredDates.length && lastError) throw lastError;
  const retryAfter = lastError instanceof ServiceError ? lastError.retryAfter : undefined;
  return { source: 'Finviz', fetchedAt, dates, coveredDates, events, ...(retryAfter && { retryAfter }) };
}
