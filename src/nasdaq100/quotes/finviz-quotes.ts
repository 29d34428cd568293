/*
 * Turns a Finviz export into quotes and merges in the changes over minutes that were worked out
 * elsewhere. Changes are taken from two real prices where both are known; for the rest, an amount
 * in dollars is estimated from the rounded per cent. The time of the export serves as the time of
 * each quote.
 */
import { type FinvizReturns, finvizPricePerformance } from '../../providers/finviz/minute-returns/returns';
import type { FinvizNasdaqQuote, FinvizQuoteSnapshot } from '../../providers/finviz/quotes';
import type { NasdaqQuote, PeriodReturn } from './quote';

/** The change behind a rounded per cent; undefined when the per cent can't be one. */
export function estimatedFinvizPerformance(
  price: number,
  percent: number | undefined,
): PeriodReturn | undefined {
  // At -100 per cent the divisor below would be zero, and beyond that negative.
  if (!Number.isFinite(percent) || percent! <= -100) return undefined;
  // The price already contains the change, hence the divisor: 110 after a rise of 10 per cent
  // gives 110 × 10 / 110 = 10 dollars.
  const changeUsd = (price * percent!) / (100 + percent!);
  return { percent: percent!, ...(Number.isFinite(changeUsd) && { changeUsd, usdApproximate: true }) };
}

/** Turns an export of the index into quotes, with the changes over some minutes where they are known. */
export function finvizNasdaqSnapshots(
  { fetchedAt: end, quotes }: FinvizQuoteSnapshot<FinvizNasdaqQuote>,
  returns: FinvizReturns = new Map(),
): Map<string, NasdaqQuote> {
  const source = 'Finviz Elite';
  const found = new Map<string, NasdaqQuote>();
  for (const { symbol, price, changePct, weekPct, previousClose, dayOpen } of quotes) {
    // The previous close gives the more exact change; the exported per cent steps in where that
    // fails.
    const regular =
      finvizPricePerformance(price, previousClose) ?? estimatedFinvizPerformance(price, changePct);
    const changes = {
      regular,
      day: finvizPricePerformance(price, dayOpen),
      week: estimatedFinvizPerformance(price, weekPct),
    };
    // A copy, so that the caller's returns aren't written to.
    const rollingReturns: NasdaqQuote['rollingReturns'] = { ...returns.get(symbol) };
    // A change that isn't known adds no entry, so a missing period can be told from a change of
    // zero.
    for (const [period, change] of Object.entries(changes))
      if (change) rollingReturns[period as keyof typeof changes] = { ...change, end, source };
    found.set(symbol, {
      price,
      percent: regular?.percent,
      time: end,
      tradeTime: false,
      feed: source,
      ...(Object.keys(rollingReturns).length && { rollingReturns }),
    });
  }
  // Stocks with returns but no row in the export still get an entry, though without a price.
  for (const [symbol, rollingReturns] of returns)
    if (!found.has(symbol)) found.set(symbol, { rollingReturns });
  return found;
}
