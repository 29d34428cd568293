/*
 * Sorts one reading of quotes into counts for the index. A single pass gives two independent
 * results: the change and 200-day figures need nothing but the quote, while new highs and lows
 * also need a stored range made for the very day of the reading. A company that lacks one figure
 * drops out of that coverage alone, so the coverages may differ from one another and from the
 * number of quotes.
 */
import { finvizPricePerformance } from '../../providers/finviz/minute-returns/returns';
import { historySession } from '../../providers/finviz/minute-returns/session';
import type { FinvizNasdaqQuote } from '../../providers/finviz/quotes';
import { type FinvizRangeRecord, usableRange } from './ranges';

/** How many companies of the index go which way; each `coverage` counts those that are known. */
export interface NasdaqBreadth {
  advance: number;
  decline: number;
  unchanged: number;
  changeCoverage: number;
  aboveSma200: number;
  belowSma200: number;
  atSma200: number;
  smaCoverage: number;
  newHigh26: number;
  newLow26: number;
  coverage26: number;
  newHigh52: number;
  newLow52: number;
  coverage52: number;
}

/** Counts the companies of a reading against the day before, their 200-day average and their ranges. */
export function nasdaqFinvizBreadth(
  quotes: readonly FinvizNasdaqQuote[],
  ranges: ReadonlyMap<string, FinvizRangeRecord>,
  fetchedAt: number,
): NasdaqBreadth {
  const { date } = historySession(fetchedAt);
  const [changes, distances] = [
    { above: 0, below: 0, at: 0 },
    { above: 0, below: 0, at: 0 },
  ];
  const count = (sides: typeof changes, value: number | undefined) => {
    // Unknown and non-finite values land on no side, which keeps them out of the coverage as well;
    // a true 0 counts as `at`.
    if (value !== undefined && Number.isFinite(value))
      sides[value > 0 ? 'above' : value < 0 ? 'below' : 'at']++;
  };
  const extremes = { 26: { high: 0, low: 0, known: 0 }, 52: { high: 0, low: 0, known: 0 } };
  for (const { symbol, price, previousClose, changePct, sma200Pct, dayHigh, dayLow } of quotes) {
    // The change worked out from the prices comes first; the quoted `changePct` steps in where
    // that yields nothing.
    count(changes, finvizPricePerformance(price, previousClose)?.percent ?? changePct);
    count(distances, sma200Pct);
    const record = ranges.get(symbol);
    // Comparisons with undefined are false, so a missing high or low of the day also ends here.
    // The change and the average are already counted by then.
    if (record?.day !== date || !(dayLow! > 0 && dayHigh! >= dayLow!)) continue;
    for (const weeks of [26, 52] as const) {
      const range = usableRange(record, weeks);
      if (!range) continue;
      extremes[weeks].known++;
      // Equalling the old extreme is not enough. With a range of 4 to 9, a day from 3.5 to 9.5
      // counts as a new high and a new low.
      if (dayHigh! > range.high) extremes[weeks].high++;
      if (dayLow! < range.low) extremes[weeks].low++;
    }
  }
  const total = ({ above, below, at }: typeof changes) => above + below + at;
  return {
    advance: changes.above,
    decline: changes.below,
    unchanged: changes.at,
    changeCoverage: total(changes),
    aboveSma200: distances.above,
    belowSma200: distances.below,
    atSma200: distances.at,
    smaCoverage: total(distances),
    newHigh26: extremes[26].high,
    newLow26: extremes[26].low,
    coverage26: extremes[26].known,
    newHigh52: extremes[52].high,
    newLow52: extremes[52].low,
    coverage52: extremes[52].known,
  };
}
