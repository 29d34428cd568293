/*
 * Turns an Elite CSV export into events, up to three for each company asked for. Columns are found
 * by their header keys, so their order doesn't matter and absent ones read as empty cells. An
 * export without a ticker column or without any of the three kinds is refused. A single unreadable
 * cell only leaves out what it would have told.
 */
import { sessionClock } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import { finvizTable } from '../csv';
import {
  cleanText,
  type EventMoment,
  type FinvizEvent,
  finvizEvent,
  issuerSymbol,
  nasdaqSymbols,
} from './event';
import { dividendFacts, plainAmount } from './figures';
import { earningsDate, reportedTime } from './moments';

/** How events are read from an answer. */
export interface EventReading {
  /** When the answer was read. */
  observedAt?: number;
  /** The companies whose events count; those of the Nasdaq-100 by default. */
  symbols?: ReadonlySet<string>;
}

/** Events with the kinds that their source could tell. */
export interface ExportedEvents {
  events: FinvizEvent[];
  /**
   * Tells which columns were there, not whether they gave events: a dividend column full of dashes
   * still counts as covered.
   */
  coverage: { earnings: boolean; dividend: boolean; rating: boolean };
}

/**
 * The names must be written as `headerKey` gives them, in small letters and digits only; "Ex-Date"
 * is found as "exdate". A name with a blank or a capital would never match.
 */
const columns = {
  ticker: ['ticker', 'symbol'],
  earnings: ['earnings', 'earningsdate', 'earningsreportdate'],
  earningsTime: ['earningstime', 'earningsreporttime'],
  rating: ['recom', 'analystrecom', 'analystrecommendation', 'recommendation'],
  target: ['targetprice', 'pricetarget', 'analysttargetprice'],
  dividend: ['exdate', 'dividendexdate', 'exdividenddate', 'exdividend'],
  dividendTime: ['exdatetime', 'exdividendtime', 'dividendexdatetime'],
  amount: ['amount', 'dividendamount'],
  special: ['special', 'specialdividend'],
};

/** The headers under which Finviz tells the ex-date of a dividend. */
export const dividendHeaders: readonly string[] = columns.dividend;

type Column = keyof typeof columns;

/** The opinion of all analysts together, as it was read. */
function consensus(symbol: string, observedAt: number, rating: number, target?: number): FinvizEvent {
  const facts: Partial<FinvizEvent> = { ratingKind: 'consensus', rating, observedAt };
  // A missing target and one of 0 both leave out the price and the sentence.
  if (target) Object.assign(facts, { targetPrice: target, details: `Cible moyenne Finviz : ${target} USD` });
  // The consensus has no date of its own and takes the New York day of the reading, so two
  // readings on one day share an id. The suffix keeps it apart from other ratings of that company
  // and day.
  return finvizEvent('rating', symbol, { date: sessionClock(observedAt).date }, facts, 'consensus');
}

/** Reads the events of an Elite export: dates of earnings, dividends and the consensus of the analysts. */
export function parseFinvizEventCsv(
  csv: string,
  { observedAt = Date.now(), symbols = nasdaqSymbols }: EventReading = {},
): ExportedEvents {
  const { keys, rows } = finvizTable(csv);
  // The first matching column wins; -1 stands for none.
  const placeOf = (column: Column) => keys.findIndex(key => columns[column].includes(key));
  const places = Object.fromEntries(
    (Object.keys(columns) as Column[]).map(column => [column, placeOf(column)]),
  ) as Record<Column, number>;
  const coverage = {
    earnings: places.earnings >= 0,
    dividend: places.dividend >= 0,
    rating: places.rating >= 0,
  };
  if (places.ticker < 0 || !Object.values(coverage).some(Boolean))
    throw new ServiceError('invalid', 'Export Finviz sans colonnes d’événements reconnues.');

  const events: FinvizEvent[] = [];
  for (const row of rows) {
    // For an absent column the place is -1, where a row has nothing, so the cell reads as empty.
    const cell = (column: Column) => row[places[column]] ?? '';
    const symbol = issuerSymbol(cell('ticker'));
    if (!symbols.has(symbol)) continue;
    const momentOf = (date: Column, time: Column, allowYearless: boolean): EventMoment | undefined => {
      const moment = earningsDate(cell(date), observedAt, { allowYearless });
      // A readable time column replaces the moment told by the date column; otherwise that moment
      // stays. Without a date the time isn't looked at.
      return moment && (reportedTime(moment.date, cleanText(cell(time))) ?? moment);
    };
    const earnings = momentOf('earnings', 'earningsTime', true);
    if (earnings) events.push(finvizEvent('earnings', symbol, earnings));
    // A rating that can't be read becomes 0, which the range from 1 to 5 then shuts out.
    const rating = plainAmount(cell('rating')) ?? 0;
    if (rating >= 1 && rating <= 5)
      events.push(consensus(symbol, observedAt, rating, plainAmount(cell('target'))));
    // Unlike the earnings, an ex-date must name its year: "Mar 9" alone gives no dividend.
    const dividend = momentOf('dividend', 'dividendTime', false);
    if (dividend)
      events.push(finvizEvent('dividend', symbol, dividend, dividendFacts(cell('amount'), cell('special'))));
  }
  return { events, coverage };
}
