/*
 * Gathers the analysts' consensus, price target, upside and counts from a company's page. Each
 * block with a label and a value adds its part to one summary, and what the page lacks is filled
 * in or worked out from the figures passed in.
 */
import { finvizQuantity } from '../csv';
import { percentageOf, wordsOf } from './page-text';
import type { AnalystSummary } from './profile';

function readBlock(label: string, value: string): AnalystSummary | undefined {
  // A consensus in other words is ignored, as are unknown labels: the result is undefined, which
  // Object.assign skips.
  if (label === 'Consensus' && /^(?:(?:Strong|Moderate) )?(?:Buy|Hold|Sell)$/.test(value))
    return { consensus: value };
  if (label === 'Avg. Price Target') return { target: finvizQuantity(value) };
  if (label === 'Implied Upside') return { upside: percentageOf(value) };
  if (label === 'Analysts' && /^\d/.test(value)) return { count: Number.parseInt(value, 10) };
  const counts = label === 'Rating Distribution' && value.match(/(\d+) Buy ?· ?(\d+) Hold ?· ?(\d+) Sell/);
  return counts ? { distribution: { buy: +counts[1], hold: +counts[2], sell: +counts[3] } } : undefined;
}

/** Reads the analysts' block of a company's page; the table of figures fills in a target that it lacks. */
export function readAnalysts(page: Document, { targetPrice, price }: Record<string, number>): AnalystSummary {
  const summary: AnalystSummary = {};
  const island = page.querySelector('[data-ssr-island="AnalystRatings"], #ssr-island-analyst-ratings-0');
  for (const block of island?.querySelectorAll('div > div') ?? [])
    if (block.childElementCount > 1)
      Object.assign(summary, readBlock(wordsOf(block.firstElementChild), wordsOf(block.lastElementChild)));
  // Written as a negation so that a missing or NaN target is replaced too.
  if (!(summary.target! > 0) && targetPrice > 0) summary.target = targetPrice;
  // Must follow the target above. A target of 175 at a price of 140 gives an upside of 25 percent.
  if (summary.upside === undefined && summary.target! > 0 && price > 0)
    summary.upside = (summary.target! / price - 1) * 100;
  return summary;
}
