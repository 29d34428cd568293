import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { calendarDate } from '../../../market-time/time/wall-time';

/** What Finviz tells of a company's year, in the order in which the chart names it. */
export const finvizEventKinds = ['earnings', 'dividend', 'rating'] as const;

/** One of the kinds of corporate events. */
export type FinvizEventKind = (typeof finvizEventKinds)[number];

/** When an event takes place, as exactly as its source tells. */
export interface EventMoment {
  /** New York date YYYY-MM-DD. */
  date: string;
  /** Before the open, after the close or during market hours. */
  timing?: 'bmo' | 'amc' | 'dmt';
  time?: number;
  timePrecision?: 'second' | 'minute';
}

/** A publication of earnings, the ex-date of a dividend, or an analyst's opinion. Money is in US dollars. */
export interface FinvizEvent extends EventMoment {
  /** Events with the same id are one. */
  id: string;
  kind: FinvizEventKind;
  symbol: string;
  source: 'Finviz';
  epsActual?: number;
  epsEstimate?: number;
  revenueActual?: number;
  revenueEstimate?: number;
  /** Dividend a share. */
  amount?: number;
  specialAmount?: number;
  currency?: 'USD';
  /** The event in words. */
  details?: string;
  /** The mean of all opinions, from 1 (buy) to 5 (sell), or the step of one analyst. */
  ratingKind?: 'consensus' | 'action';
  rating?: number;
  /** When the consensus was read. */
  observedAt?: number;
  /** When the workstation first had the event, where that is told. */
  knownAt?: number;
  targetPrice?: number;
  action?: string;
  firm?: string;
  recommendation?: string;
  previousRecommendation?: string;
  previousTarget?: number;
  /** Distance of the target from the price, in per cent. */
  upside?: number;
}

/** A text of a field or a cell: one blank between words, not endless. */
export function cleanText(text: string | null | undefined): string {
  return (text ?? '').replace(/\s+/g, ' ').trim().slice(0, 160);
}

/** A company's symbol as events name it: in capitals, a dash before a share class. */
export function issuerSymbol(text: unknown): string {
  return String(text ?? '')
    .trim()
    .toUpperCase()
    .replaceAll('.', '-');
}

/** The companies of the Nasdaq-100. */
export const nasdaqSymbols: ReadonlySet<string> = new Set(
  ndxConstituents.map(([symbol]) => issuerSymbol(symbol)),
);

/** Makes an event with its id. One company has one event a kind and date, unless a suffix tells them apart. */
export function finvizEvent(
  kind: FinvizEventKind,
  symbol: string,
  moment: EventMoment,
  facts: Partial<FinvizEvent> = {},
  suffix = '',
): FinvizEvent {
  const id = ['finviz', kind, symbol, moment.date, suffix].filter(Boolean).join(':');
  return { id, kind, symbol, source: 'Finviz', ...moment, ...facts };
}

/**
 * Joins two records of one event: what the later one tells replaces the earlier, but a time to the minute never
 * replaces the second within it.
 */
export function joinEvents(earlier: FinvizEvent, later: FinvizEvent): FinvizEvent {
  const told = Object.entries(later).filter(([, value]) => value !== undefined);
  const joined: FinvizEvent = { ...earlier, ...Object.fromEntries(told) };
  const minuteOf = ({ time }: FinvizEvent) => Math.floor(time! / 60_000);
  const isFiner = earlier.timePrecision === 'second' && later.timePrecision === 'minute';
  if (isFiner && minuteOf(earlier) === minuteOf(later))
    Object.assign(joined, { time: earlier.time, timePrecision: earlier.timePrecision });
  return joined;
}

const eventSymbol = /^[A-Z\d.-]{1,12}$/;

/** Whether a stored record is an event that can be shown. */
export function isFinvizEvent(event: FinvizEvent): boolean {
  return (
    finvizEventKinds.includes(event?.kind) &&
    typeof event.symbol === 'string' &&
    eventSymbol.test(event.symbol) &&
    typeof event.date === 'string' &&
    calendarDate(event.date) !== undefined
  );
}
