import type { Bar } from './types';

/** What the bars of a sample did: shares in per cent, ranges in per cent of the open. */
export interface NextBarSummary {
  n: number;
  bull: number;
  bear: number;
  flat: number;
  /** The 20th, 50th and 80th percentiles of the ranges. */
  percentiles: number[];
}

/** What followed the closed bars of a unit, in all and by the direction of the bar before; null where too rare. */
export interface NextBarStats {
  overall: NextBarSummary | null;
  byDirection: Record<'-1' | '0' | '1', NextBarSummary | null>;
}

/** What to expect of the bar after a reference bar. */
export interface NextBarEstimate {
  n: number;
  bull: number;
  bear: number;
  flat: number;
  /** Counted only after bars of the reference bar's direction. */
  conditional: boolean;
  /** The 20th, 50th and 80th percentiles of the range. */
  ranges: { percent: number; points: number }[];
}

/** The ranges of some bars and how many of them fell, stayed flat and rose. */
interface Sample {
  ranges: number[];
  directions: number[];
}

const minimumSample = 30;

const directionOf = (bar: Pick<Bar, 'o' | 'c'>) => Math.sign(bar.c - bar.o);

function percentile(sorted: ArrayLike<number>, share: number): number {
  const position = (sorted.length - 1) * share;
  const below = Math.floor(position);
  const above = Math.min(below + 1, sorted.length - 1);
  return sorted[below] + (sorted[above] - sorted[below]) * (position - below);
}

function summarize({ ranges, directions }: Sample): NextBarSummary | null {
  const n = ranges.length;
  if (n < minimumSample) return null;
  const [bear, flat, bull] = directions.map(count => (100 * count) / n);
  const sorted = new Float64Array(ranges).sort();
  return { n, bull, bear, flat, percentiles: [0.2, 0.5, 0.8].map(share => percentile(sorted, share)) };
}

/** Counts what each closed bar did after the one before it. */
export function nextBarStats(closed: readonly Pick<Bar, 'o' | 'h' | 'l' | 'c'>[]): NextBarStats {
  // By the direction of the bar before: down, flat, up.
  const samples: Sample[] = [-1, 0, 1].map(() => ({ ranges: [], directions: [0, 0, 0] }));
  for (let i = 1; i < closed.length; i++) {
    const bar = closed[i];
    const sample = samples[directionOf(closed[i - 1]) + 1];
    if (!sample || !(bar.o > 0) || !(bar.h >= bar.l)) continue;
    sample.ranges.push((100 * (bar.h - bar.l)) / bar.o);
    sample.directions[directionOf(bar) + 1]++;
  }
  const all: Sample = {
    ranges: samples.flatMap(sample => sample.ranges),
    directions: [0, 1, 2].map(i => samples.reduce((sum, sample) => sum + sample.directions[i], 0)),
  };
  const [afterBear, afterFlat, afterBull] = samples.map(summarize);
  return { overall: summarize(all), byDirection: { '-1': afterBear, 0: afterFlat, 1: afterBull } };
}

/** What to expect after the reference bar, by its direction where enough bars tell; null without statistics. */
export function estimateNextBar(
  stats: NextBarStats | null | undefined,
  reference: Pick<Bar, 'o' | 'c'> | null | undefined,
): NextBarEstimate | null {
  if (!stats?.overall || !reference || !(reference.c > 0)) return null;
  const byDirection: Record<string, NextBarSummary | null | undefined> = stats.byDirection;
  const conditional = byDirection[directionOf(reference)];
  const { n, bull, bear, flat, percentiles } = conditional ?? stats.overall;
  return {
    n,
    bull,
    bear,
    flat,
    conditional: Boolean(conditional),
    ranges: percentiles.map(percent => ({ percent, points: (percent * reference.c) / 100 })),
  };
}
