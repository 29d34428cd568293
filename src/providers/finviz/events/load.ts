/*
 * Gathers the corporate events of the Nasdaq-100 from two sources at once, a CSV export that needs
 * a token and the public pages, and folds them into one snapshot. The public side asks for one
 * page at a time: stock pages first, then the earnings and dividend calendars from today outwards,
 * until a page budget is spent or a refusal ends it. Coverage records what a source could see,
 * apart from whether it found events. Either source may fail alone; the call throws when neither
 * gave a result or when it was aborted.
 */
import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { calendarDay, dateText, isWeekend, sessionClock } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import { pause } from '../../../shell/abortable';
import { ServiceError } from '../../../shell/net/service-error';
import { finvizApiToken } from '../access';
import { finvizAddress } from '../address';
import { isPage } from '../csv';
import { type FinvizRequest, finvizInterruption, requestFinviz } from '../request';
import { type CalendarKind, calendarPaths, parseFinvizCalendarPage } from './calendar-pages';
import { type FinvizEvent, issuerSymbol, joinEvents, nasdaqSymbols } from './event';
import { type ExportedEvents, parseFinvizEventCsv } from './export';
import { parseFinvizStockPage } from './stock-page';

/** Which kinds of events one reading could see. */
export interface EventCoverage {
  /**
   * True once a source could see this kind, even if it told no event; the merge relies on this to
   * tell a vanished event from an unseen one.
   */
  earnings: boolean;
  dividend: boolean;
  rating: boolean;
  /**
   * Where this is absent, the merge falls back to `rating`.
   */
  ratingConsensus?: boolean;
  ratingChanges?: boolean;
}

/** The corporate events of one reading. */
export interface FinvizEventSnapshot {
  source: 'Finviz';
  fetchedAt: number;
  events: FinvizEvent[];
  coverage: EventCoverage;
  /** The companies whose own pages were chosen. */
  ratingSymbols?: string[];
  /** The public pages were read. */
  publicCalendar?: boolean;
  /** The dates whose calendars were read to their ends. */
  calendarRange?: { start: string; end: string };
  /** Finviz asked to wait so many seconds. */
  retryAfter?: number;
  /** When each category was last covered, once several readings are joined. */
  categoryFetchedAt?: Partial<Record<EventCategory, number>>;
}

/** The events that one source covers together. */
export type EventCategory = 'earnings' | 'dividend' | 'rating' | 'ratingChanges';

/** What is read. */
export interface EventRequest extends Pick<FinvizRequest, 'fetcher' | 'signal'> {
  /** The public pages may be read. */
  includeCalendar?: boolean;
  /** Companies whose own pages come first. */
  preferredRatingSymbols?: readonly string[];
}

const mostStockPages = 12;
/**
 * One budget for both calendars and all dates together, unlike the limit of pages for a single
 * date below.
 */
const mostCalendarPages = 12;
const mostPagesOfDate = 5;
const mostNetworkFailures = 2;
const publicSpacing = 750;

/** The market days around a date, the nearest first. */
function marketDays(today: string): string[] {
  const start = calendarDate(today)!;
  // The order matters because the page budget can run out before the last date. Seen from a
  // Friday, the weekend offsets 1 and 2 drop out, which leaves Friday, Thursday, Wednesday, then
  // Monday.
  const days = [0, 1, -1, 2, -2, 3, -3, 4, 5, 6, 7].map(days => start + days * calendarDay);
  return days.filter(day => !isWeekend(day)).map(dateText);
}

/**
 * Sorted by the third field of each entry, largest first, on a copy, so that the shared roster
 * keeps its order.
 */
const byWeight = ndxConstituents.toSorted((a, b) => b[2] - a[2]).map(([symbol]) => symbol);

async function readExport(auth: string, observedAt: number, request: EventRequest): Promise<ExportedEvents> {
  const query = { type: 'stocks', v: '152', f: 'idx_ndx', c: '1,62,68,69', auth };
  const { fetcher, signal } = request;
  const answer = await requestFinviz(finvizAddress('finvizElite', '/export/screener', query), {
    fetcher,
    signal,
  });
  const csv = await answer.text();
  // A page in place of the CSV counts as missing rights; parsed as an export it could pass for a
  // reading.
  if (isPage(csv)) throw new ServiceError('rights', 'Accès à l’export Finviz Elite indisponible.');
  return parseFinvizEventCsv(csv, { observedAt });
}

interface PublicEvents {
  events: FinvizEvent[];
  coverage: { earnings: boolean; dividend: boolean; ratingChanges: boolean };
  calendarRange?: { start: string; end: string };
  retryAfter?: number;
}

/** Reads the pages of some stocks, then the calendars; a refusal ends it with what was read so far. */
async function readPublicEvents(
  symbols: readonly string[],
  observedAt: number,
  { fetcher, signal = new AbortController().signal }: EventRequest,
): Promise<PublicEvents> {
  const events: FinvizEvent[] = [];
  const coverage = { earnings: false, dividend: false, ratingChanges: false };
  let isFirst = true;
  let networkFailures = 0;
  let lastError: unknown;
  let isOver = false;

  /** Asks for a page and reads it; undefined after a failure. */
  async function readPage<Page>(
    path: string,
    query: Record<string, string>,
    read: (html: string) => Page,
  ): Promise<Page | undefined> {
    try {
      // The wait stands inside the try, so an abort during it reaches the catch below like an
      // abort of the request itself.
      if (!isFirst) await pause(publicSpacing, signal);
      isFirst = false;
      const options = { accept: 'text/html', fetcher, signal };
      const page = read(await (await requestFinviz(finvizAddress('finviz', path, query), options)).text());
      networkFailures = 0;
      return page;
    } catch (error) {
      // An abort must leave the whole reading; counted as a failed page, it would let the loops go
      // on.
      if (signal.aborted) throw error;
      lastError = error;
      const kind = error instanceof ServiceError ? error.kind : 'invalid';
      networkFailures = kind === 'network' ? networkFailures + 1 : 0;
      // Quota and rights end the reading at once, network failures after two in a row. Any other
      // result in between resets the count: network, invalid, network counts 1, 0, 1 and goes on.
      isOver = kind === 'quota' || kind === 'rights' || networkFailures >= mostNetworkFailures;
      return undefined;
    }
  }

  for (const symbol of symbols) {
    if (isOver) break;
    const reading = { symbols: new Set([symbol]), observedAt };
    const query = { p: 'd', r: 'm1', t: symbol, ta: '1' };
    const page = await readPage('/stock', query, html => parseFinvizStockPage(html, reading));
    if (!page) continue;
    events.push(...page.events);
    coverage.earnings ||= page.coverage.earnings;
    coverage.dividend ||= page.coverage.dividend;
    // A page that parsed covers the steps of analysts even when it lists none.
    coverage.ratingChanges = true;
  }

  let calendarPages = 0;
  /** Reads a date of one calendar; true when it was read to its end. */
  async function readDate(kind: CalendarKind, date: string): Promise<boolean> {
    for (let page = 1; page <= mostPagesOfDate && !isOver; page++) {
      // Counted before the request, so failed pages use up the budget too. The thirteenth attempt
      // sends nothing and ends the whole reading, not just this date.
      if (++calendarPages > mostCalendarPages) isOver = true;
      if (isOver) return false;
      const query = { dateFrom: date, page: String(page) };
      const found = await readPage(calendarPaths[kind], query, html =>
        parseFinvizCalendarPage(kind, html, { date, page, observedAt }),
      );
      if (!found) return false;
      events.push(...found.events);
      // One page is enough for coverage, whereas the date counts as whole only after a page
      // without a successor.
      coverage[kind] = true;
      if (!found.hasMore) return true;
    }
    return false;
  }
  const whole: string[] = [];
  for (const date of marketDays(sessionClock(observedAt).date)) {
    if (isOver) break;
    const hasEarnings = await readDate('earnings', date);
    const hasDividends = await readDate('dividend', date);
    // A date counts when both calendars were read to their ends. If the reading ended during the
    // earnings, the dividend call returns false without a request.
    if (hasEarnings && hasDividends) whole.push(date);
  }

  // An empty page that could be read still counts as an answer, so this throws only when there are
  // neither events nor coverage.
  if (!events.length && !Object.values(coverage).some(Boolean))
    throw lastError ?? new ServiceError('network', 'Événements Finviz indisponibles.');
  // The dates were visited nearest first; they must be in order before the first and last are
  // taken as the range.
  whole.sort();
  return {
    events,
    coverage,
    ...(whole.length && { calendarRange: { start: whole[0], end: whole.at(-1)! } }),
    retryAfter: retryAfterOf(lastError),
  };
}

const retryAfterOf = (error: unknown) => (error instanceof ServiceError ? error.retryAfter : undefined);

/** Dated events in the order of their days; those without a time come last in theirs. */
function compareEvents(a: FinvizEvent, b: FinvizEvent): number {
  const text = (first: string, second: string) => (first < second ? -1 : Number(first > second));
  // Two events without a time differ by 0 here, so their kind and then their symbol decide.
  const time = (event: FinvizEvent) => event.time ?? Number.MAX_VALUE;
  return (
    text(a.date, b.date) || time(a) - time(b) || text(a.kind, b.kind) || a.symbol.localeCompare(b.symbol)
  );
}

/** Reads the corporate events of the Nasdaq-100 from the trader's export and from the public pages, as far as allowed. */
export async function loadFinvizCorporateEvents(
  access: unknown,
  request: EventRequest = {},
): Promise<FinvizEventSnapshot> {
  const { signal, includeCalendar = true, preferredRatingSymbols = [] } = request;
  const token = finvizApiToken(access);
  if (!token && !includeCalendar)
    throw new ServiceError('rights', 'Accès au calendrier public Finviz requis.');
  // Taken once before the requests, so both sources judge dates against the same moment.
  const fetchedAt = Date.now();
  const preferred = preferredRatingSymbols.map(issuerSymbol).filter(symbol => nasdaqSymbols.has(symbol));
  // The set keeps the first occurrence, so preferred companies stay in front and the heaviest fill
  // the rest: 3 distinct preferred ones leave 9 of the 12 places.
  const ratingSymbols = [...new Set([...preferred, ...byWeight])].slice(0, mostStockPages);

  // A source that isn't asked settles as undefined, and a failure of one doesn't discard the
  // other.
  const [elite, open] = await Promise.allSettled([
    token ? readExport(token, fetchedAt, request) : undefined,
    includeCalendar ? readPublicEvents(ratingSymbols, fetchedAt, request) : undefined,
  ]);
  // Must come before the results are used, since allSettled turns an abort into an ordinary
  // rejection.
  if (signal?.aborted) throw finvizInterruption();
  const exported = elite.status === 'fulfilled' ? elite.value : undefined;
  const read = open.status === 'fulfilled' ? open.value : undefined;
  const eliteError = elite.status === 'rejected' ? elite.reason : undefined;
  // The cast holds because, without an export error, no token was given, so the public pages were
  // asked and must have failed.
  if (!exported && !read) throw eliteError ?? (open as PromiseRejectedResult).reason;

  const events = new Map<string, FinvizEvent>();
  // The export goes first, so on a shared id its event is the known one and the page's event is
  // joined to it.
  for (const event of [...(exported?.events ?? []), ...(read?.events ?? [])]) {
    const known = events.get(event.id);
    events.set(event.id, known ? joinEvents(known, event) : event);
  }
  const covers = (kind: 'earnings' | 'dividend') => Boolean(exported?.coverage[kind] || read?.coverage[kind]);
  const ratingConsensus = Boolean(exported?.coverage.rating);
  const ratingChanges = Boolean(read?.coverage.ratingChanges);
  return {
    source: 'Finviz',
    fetchedAt,
    events: [...events.values()].sort(compareEvents),
    coverage: {
      earnings: covers('earnings'),
      dividend: covers('dividend'),
      rating: ratingConsensus || ratingChanges,
      ratingConsensus,
      ratingChanges,
    },
    ratingSymbols,
    publicCalendar: Boolean(read),
    calendarRange: read?.calendarRange,
    retryAfter: retryAfterOf(eliteError) ?? read?.retryAfter,
  };
}
