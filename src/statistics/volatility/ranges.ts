import { createDistributionCollector } from '../distribution/collector';
import { type VariationDistributionResult, variationDistribution } from '../distribution/distribution';
import { type Bucket, type BySide, emptySides, sideOf } from '../selection/selection';

/** The sums and maxima of the ranges of one bucket, in points and in per cent of the open. */
export interface VolatilityTally {
  count: number;
  points: number;
  percent: number;
  maxPoints: number;
  maxPercent: number;
}

/** The ranges of the counted periods, and how their closes lay against their opens. */
export interface VolatilitySummary {
  /** The trading dates that they cover; empty when there is none. */
  first: string;
  last: string;
  total: number;
  bySide: BySide<VolatilityTally>;
  distribution: VariationDistributionResult;
}

/** The prices of a period. */
export interface Range {
  open: number;
  high: number;
  low: number;
  close: number;
}

/** Two runs of prices as one, the earlier first. */
export const combinedBar = (earlier: Range | undefined, later: Range): Range =>
  earlier
    ? {
        open: earlier.open,
        high: Math.max(earlier.high, later.high),
        low: Math.min(earlier.low, later.low),
        close: later.close,
      }
    : later;

/** Counts periods one by one without keeping them. */
export function createRangeTally() {
  const bySide = emptySides<VolatilityTally>();
  const changes = createDistributionCollector();
  let [first, last, total] = ['', '', 0];
  return {
    add(
      bucket: Bucket,
      { open, high, low, close }: Range,
      from: string,
      to: string,
      label: () => string,
    ): void {
      const tallies = bySide[sideOf(open, close)];
      let tally = tallies.get(bucket);
      if (!tally)
        tallies.set(bucket, (tally = { count: 0, points: 0, percent: 0, maxPoints: 0, maxPercent: 0 }));
      const points = high - low;
      const percent = (100 * points) / open;
      tally.count++;
      tally.points += points;
      tally.percent += percent;
      tally.maxPoints = Math.max(tally.maxPoints, points);
      tally.maxPercent = Math.max(tally.maxPercent, percent);
      changes.add(((close - open) / open) * 100, label);
      total++;
      if (!first || from < first) first = from;
      if (to > last) last = to;
    },
    summary: (): VolatilitySummary => ({
      first,
      last,
      total,
      bySide,
      distribution: variationDistribution(changes.data()),
    }),
  };
}

/** What `createRangeTally` gives. */
export type RangeTally = ReturnType<typeof createRangeTally>;
