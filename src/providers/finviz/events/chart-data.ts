/*
 * Finds the inline script that hands a stock page's chart its data, parses the JSON in it and
 * makes events of its dividend and earnings entries. Scripts of another shape, other companies and
 * entries without a usable timestamp are passed over without an error. The figures are checked one
 * by one, so a bad one costs only itself.
 */
import { sessionClock } from '../../../market-time/time/clock';
import { type EventMoment, type FinvizEvent, finvizEvent, issuerSymbol } from './event';
import { earningsAmount, earningsFacts } from './figures';

/**
 * Anchored at both ends: a script with any other statement around these two doesn't match. The `s`
 * flag lets the JSON run over several lines.
 */
const payload =
  /^\s*var\s+data\s*=\s*(\{.*\})\s*;\s*(?:window\s*\.\s*)?globalChartConfig\s*\.\s*quoteData\s*=\s*data\s*;\s*$/s;

/**
 * Parsed JSON promises no types, so each field stays unknown until it is checked.
 */
interface ChartEntry {
  eventType?: unknown;
  dateTimestamp?: unknown;
  ordinary?: unknown;
  special?: unknown;
  epsActual?: unknown;
  epsEstimate?: unknown;
  salesActual?: unknown;
  salesEstimate?: unknown;
}

/**
 * `Number.isFinite` converts nothing, so a number written as text gives undefined too.
 */
const finite = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined);

function dividend(symbol: string, date: string, entry: ChartEntry): FinvizEvent {
  const ordinary = finite(entry.ordinary);
  const special = finite(entry.special);
  const facts: Partial<FinvizEvent> = {};
  // An ordinary dividend of 0 is kept as an amount, a special one of 0 is left out.
  if (ordinary !== undefined && ordinary >= 0) facts.amount = ordinary;
  if (special !== undefined && special > 0) facts.specialAmount = special;
  if (facts.amount !== undefined || facts.specialAmount) facts.currency = 'USD';
  return finvizEvent('dividend', symbol, { date }, facts);
}

function earnings(symbol: string, time: number, entry: ChartEntry): FinvizEvent {
  const { date, minute } = sessionClock(time);
  // A publication whose time nobody knows is stamped with the midnight of its day.
  const isDay = minute === 0 && time % 60_000 === 0;
  const moment: EventMoment = isDay
    ? { date }
    : { date, time, timePrecision: time % 60_000 ? 'second' : 'minute' };
  const { epsActual, epsEstimate, salesActual, salesEstimate } = entry;
  // Sales are told in millions.
  const figures = {
    epsActual: [epsActual, ''],
    epsEstimate: [epsEstimate, ''],
    revenueActual: [salesActual, 'M'],
    revenueEstimate: [salesEstimate, 'M'],
  } as const;
  const facts = earningsFacts(field => {
    const [value, letter] = figures[field];
    // Sales of 1500 go on as "1500M", so they pass through the same reader as figures written in a
    // table.
    return finite(value) === undefined ? undefined : earningsAmount(`${value}${letter}`);
  });
  return finvizEvent('earnings', symbol, moment, facts);
}

function readPayload(text: string): { ticker?: unknown; chartEvents?: unknown } | undefined {
  const [, json] = text.match(payload) ?? [];
  try {
    return json ? JSON.parse(json) : undefined;
  } catch {
    return undefined;
  }
}

/** The past and coming events that a stock page gives to its chart. The page's script is read and never run. */
export function chartProfileEvents(document: Document, symbols: ReadonlySet<string>): FinvizEvent[] {
  const events: FinvizEvent[] = [];
  for (const script of document.querySelectorAll('script:not([src])')) {
    const data = readPayload(script.textContent ?? '');
    const symbol = issuerSymbol(data?.ticker);
    if (!symbols.has(symbol) || !Array.isArray(data?.chartEvents)) continue;
    for (const entry of data.chartEvents as (ChartEntry | null)[]) {
      const stamp = entry?.dateTimestamp as number;
      // Stamps are in seconds; 8.64e12 of them make 8.64e15 ms, the last moment that a Date can
      // hold.
      if (!entry || !Number.isSafeInteger(stamp) || stamp <= 0 || stamp > 8.64e12) continue;
      const time = stamp * 1000;
      if (entry.eventType === 'chartEvent/dividends')
        events.push(dividend(symbol, sessionClock(time).date, entry));
      if (entry.eventType === 'chartEvent/earnings') events.push(earnings(symbol, time, entry));
    }
  }
  return events;
}
