/*
 * Turns the candle filters of a configuration into a checked list, then holds an entry price
 * against that list. planRun builds the list once, and also adds the frame of each filter to the
 * frames that the market rebuilds, which is why the trackers can be looked up here without a
 * check. A value that can't be measured refuses the entry just as a missed threshold does, but
 * under its own code.
 */
import { percent } from '../../market-time/indicators/averages';
import { candleRatios } from '../../market-time/indicators/candle-metrics';
import type { TestTracker, TrackerBar } from '../types';
import type { BacktestConfig, CandleFilter, CandleFilterName, FilterCounts } from './types';

/** A candle filter that is switched on. */
export interface ActiveFilter extends CandleFilter {
  name: CandleFilterName;
}

/** In the order in which they are asked, with their names in a sentence. */
const labels: Record<CandleFilterName, string> = {
  volatility: 'du Volatility Ratio',
  range: 'de la volatilité',
  change: 'de la variation',
  lastRange: 'de Last vs Range',
};

/** The candle filters of a configuration. Fails in French on one that can't be applied. */
export function activeFilters(config: BacktestConfig): ActiveFilter[] {
  // The key order of labels sets the order of the list, and so which refusal gets counted when
  // several filters would refuse.
  return (Object.keys(labels) as CandleFilterName[]).flatMap(name => {
    const filter = config[`${name}Filter`];
    if (!filter) return [];
    const { threshold, comparison, measure = '' } = filter;
    // Only a change or a position in the range can be negative: a close may lie below its open,
    // and a price below the low of an earlier bar. A missing measure becomes an empty string,
    // which fails for all but volatility.
    const isSound =
      Number.isFinite(threshold) &&
      (threshold >= 0 || name === 'change' || name === 'lastRange') &&
      ['minimum', 'maximum'].includes(comparison) &&
      (name === 'volatility' || ['points', 'percent'].includes(measure));
    if (!isSound) throw new Error(`Vérifie le seuil ${labels[name]}.`);
    return { ...filter, name };
  });
}

function measured(filter: ActiveFilter, closed: TrackerBar[], bar: TrackerBar, price: number): number | null {
  const { name, measure } = filter;
  if (name === 'volatility') return candleRatios(closed, bar, filter.bar === 'current').rangeRatio;
  const range = bar.h - bar.l;
  // For a bar with open 110, high 130, low 90 and close 100, and a price of 100: range 40, change
  // -10, lastRange 10. In percent, lastRange is taken of the range, so 10 of 40 gives 25; the
  // other two are taken of the open.
  const points = { range, change: bar.c - bar.o, lastRange: price - bar.l }[name];
  if (measure === 'points') return points;
  const base = name === 'lastRange' ? range : bar.o;
  // A bar without any range has no position within it, so the result is null and the entry counts
  // as unavailable.
  return base > 0 ? percent(points, base) : null;
}

/** The first filter that refuses an entry at a price, and why. */
export function candleRestriction(
  filters: readonly ActiveFilter[],
  states: ReadonlyMap<string, TestTracker>,
  price: number,
): { name: CandleFilterName; code: keyof FilterCounts } | undefined {
  for (const filter of filters) {
    const { name, comparison, threshold } = filter;
    const { closed, current } = states.get(filter.frame)!;
    const bar = filter.bar === 'current' ? current : closed.at(-1);
    const value = bar ? measured(filter, closed, bar, price) : null;
    if (value === null) return { name, code: 'unavailable' };
    if (comparison === 'maximum' ? value > threshold : value < threshold) return { name, code: 'threshold' };
  }
  return undefined;
}
