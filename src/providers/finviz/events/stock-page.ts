/*
 * Turns the HTML page of a stock into events. It walks headings and tables in document order: a
 * heading sets the current company, and the tables after it belong to that company until the next
 * heading. Tables of analysts' steps are known by their column headings, the table of figures by
 * its class. Events are gathered by id, and the page's chart data is laid over them last, once the
 * companies seen are known.
 */
import { sessionClock } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import { headerKey } from '../csv';
import { chartProfileEvents } from './chart-data';
import { cleanText, type FinvizEvent, finvizEvent, issuerSymbol } from './event';
import { plainAmount } from './figures';
import { dayAfter, earningsDate } from './moments';
import { cellText, dateFrom, type PageTable, parsePage, readTable, tableRows } from './page-tables';

/** How the page of a stock is read. */
export interface StockReading {
  /**
   * Tables under a heading that names another company are skipped.
   */
  symbols: ReadonlySet<string>;
  observedAt?: number;
  /** How far back the steps of analysts count. */
  historyDays?: number;
}

/** What the page of a stock tells. */
export interface StockEvents {
  events: FinvizEvent[];
  /** The companies that the page is about. */
  seen: string[];
  /**
   * True when the page has a place for the date, even if the date itself can't be read.
   */
  coverage: { earnings: boolean; dividend: boolean };
}

const actions = /^(?:upgrade|downgrade|reiterated|initiated|resumed|maintained|reaffirmed)$/i;
const arrow = /\s*(?:→|->)\s*/;
/**
 * "Hold → Buy" gives two steps, "Buy" one, and an empty or absent cell none.
 */
const steps = (cell: Element | undefined) => cellText(cell).split(arrow).filter(Boolean);

/** The research firm of a cell, without the letter or ticker that stands for its logo. */
function firmOf(cell: Element | undefined): string {
  const text = cellText(cell);
  const ticker = cleanText(cell?.querySelector('.company-ticker')?.textContent);
  if (ticker && text.startsWith(ticker)) return text.slice(ticker.length).trim();
  // Drops a lone letter only when the next word begins with the same one: "N Northern Research"
  // becomes "Northern Research", while "A Better Firm" stays.
  return text.replace(/^([a-z])\s+(?=\1[a-z])/i, '');
}

function upsideOf(text: string): number | undefined {
  // The typographic minus becomes a hyphen first, so "−3.5%" gives -3.5; text without a percent
  // sign gives undefined.
  const [, percent] = text.replace('\u2212', '-').match(/^([+-]?\d+(?:\.\d+)?)\s*%$/) ?? [];
  return percent === undefined ? undefined : Number(percent);
}

/** The steps of analysts that lie in the history asked for. */
function actionRows(
  table: PageTable,
  symbol: string,
  { observedAt, historyDays }: Required<StockReading>,
): FinvizEvent[] {
  const today = sessionClock(observedAt).date;
  const earliest = dayAfter(today, -historyDays);
  const places = ['date', 'action', 'analyst', 'ratingchange', 'pricetargetchange', 'impliedupside'].map(
    key => table.column(key),
  );
  return table.rows.flatMap(cells => {
    // A missing column has the place -1, which yields undefined and reads as empty text. That lets
    // tables without price targets or upside through.
    const [date, actionCell, analyst, ratings, targets, upside] = places.map(place => cells[place]);
    const moment = dateFrom(date, observedAt);
    const action = cellText(actionCell);
    // A step without a clock time passes the last test, since comparing undefined is false; its
    // date alone then decides.
    if (!moment || moment.date > today || moment.date < earliest || moment.time! > observedAt) return [];
    if (!actions.test(action)) return [];
    const firm = firmOf(analyst);
    const grades = steps(ratings);
    const prices = steps(targets).flatMap(text => plainAmount(text) ?? []);
    // The last step is the current one, the first the previous one. A single grade has no previous
    // one, so it isn't shown as a change from itself.
    const [recommendation, previousRecommendation] = [
      grades.at(-1),
      grades.length > 1 ? grades[0] : undefined,
    ];
    const [targetPrice, previousTarget] = [prices.at(-1), prices.length > 1 ? prices[0] : undefined];
    const details = [action, firm, grades.join(' → '), prices.map(price => `$${price}`).join(' → ')];
    // Tells apart several steps of one company on the same day; rows that agree in all these parts
    // share one identity.
    const identity = [
      moment.time,
      firm,
      action,
      previousRecommendation,
      recommendation,
      previousTarget,
      targetPrice,
    ];
    const facts: Partial<FinvizEvent> = {
      ratingKind: 'action',
      action,
      firm,
      details: details.filter(Boolean).join(' · '),
      recommendation,
      previousRecommendation,
      targetPrice,
      previousTarget,
      upside: upsideOf(cellText(upside)),
    };
    return [finvizEvent('rating', symbol, moment, facts, identity.filter(Boolean).join('|'))];
  });
}

/** The dates that a stock's table of figures tells, by their labels. */
function profileDates(table: Element, symbol: string, observedAt: number) {
  const fields = { earnings: 'earnings', dividendexdate: 'dividend' } as const;
  const events: FinvizEvent[] = [];
  const covered: ('earnings' | 'dividend')[] = [];
  for (const cells of tableRows(table))
    for (let index = 0; index + 1 < cells.length; index += 2) {
      const kind = fields[headerKey(cellText(cells[index])) as keyof typeof fields];
      if (!kind) continue;
      // Noted before the date is read, so a label with an empty value still counts as covered.
      covered.push(kind);
      // Earnings may lack a year and then take the nearest one; a dividend date without a year is
      // dropped.
      const moment = earningsDate(cellText(cells[index + 1]), observedAt, {
        allowYearless: kind === 'earnings',
      });
      if (moment) events.push(finvizEvent(kind, symbol, moment));
    }
  return { events, covered };
}

const actionHeadings = ['date', 'action', 'analyst', 'ratingchange'];

/** Reads the events of the companies that a parsed page is about. */
export function readFinvizStockEvents(document: Document, reading: StockReading): StockEvents {
  const { symbols, observedAt = Date.now(), historyDays = 30 } = reading;
  const events = new Map<string, FinvizEvent>();
  const seen = new Set<string>();
  const coverage = { earnings: false, dividend: false };
  let current: string | undefined;
  for (const element of document.querySelectorAll('h1, table, [role="table"], [role="grid"]')) {
    if (element.localName === 'h1') {
      const symbol = issuerSymbol(element.textContent);
      // An unknown heading clears the company, so that its tables aren't credited to the one
      // before.
      current = symbols.has(symbol) ? symbol : undefined;
      if (current) seen.add(current);
      continue;
    }
    if (!current) continue;
    const table = readTable(element, keys => actionHeadings.every(key => keys.includes(key)));
    let found: FinvizEvent[] = [];
    if (table) found = actionRows(table, current, { symbols, observedAt, historyDays });
    else if (element.classList.contains('snapshot-table2')) {
      const dates = profileDates(element, current, observedAt);
      found = dates.events;
      for (const kind of dates.covered) coverage[kind] = true;
    }
    for (const event of found) events.set(event.id, event);
  }
  // No heading matched, so the page isn't about any company asked for. Throwing keeps this apart
  // from a stock without events.
  if (!seen.size) throw new ServiceError('invalid', 'Fiches de recommandations Finviz illisibles.');

  for (const event of chartProfileEvents(document, seen)) {
    const known = events.get(event.id);
    // The chart's fields win over those of the table with the same id; fields it doesn't carry
    // stay.
    events.set(event.id, known ? { ...known, ...event } : event);
    coverage[event.kind as 'earnings' | 'dividend'] = true;
  }
  return { events: [...events.values()], seen: [...seen], coverage };
}

/** Reads the page of a stock. */
export function parseFinvizStockPage(html: string, reading: StockReading): StockEvents {
  return readFinvizStockEvents(parsePage(html), reading);
}
