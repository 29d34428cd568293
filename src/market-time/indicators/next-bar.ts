import type { Bar } from '../types';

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

const minimumSample = 30;

const directionOf = (bar: Pick<Bar, 'o' | 'c'>) => Math.sign(bar.c - bar.o);

/** The value below which a share of sorted values lies; between two of them in proportion. */
export function percentile(sorted: ArrayLike<number>, share: number): number {
  const position = (sorted.length - 1) * share;
  const below = Math.floor(position);
  const above = Math.min(below + 1, sorted.length - 1);
  return sorted[below] + (sorted[above] - sorted[below]) * (position - below);
}

/** `directions` counts the bars that fell, stayed flat and rose. */
function summarize(ranges: Float64Array, directions: ArrayLike<number>): NextBarSummary | null {
  const n = ranges.length;
  if (n < minimumSample) return null;
  const [bear, flat, bull] = [0, 1, 2].map(i => (100 * directions[i]) / n);
  ranges.sort();
  return { n, bull, bear, flat, percentiles: [0.2, 0.5, 0.8].map(share => percentile(ranges, share)) };
}

/** Counts what each closed bar did after the one before it. */
export function nextBarStats(closed: readonly Pick<Bar, 'o' | 'h' | 'l' | 'c'>[]): NextBarStats {
  const { length } = closed;
  // One row for each direction of the bar before: down, flat, up.
  const ranges = new Float64Array(3 * length);
  const counts = new Uint32Array(3);
  const directions = new Uint32Array(9);
  let before = length ? directionOf(closed[0]) + 1 : 0;
  for (let i = 1; i < length; i++) {
    const bar = closed[i];
    const direction = directionOf(bar) + 1;
    if (before >= 0 && direction >= 0 && bar.o > 0 && bar.h >= bar.l) {
      ranges[before * length + counts[before]++] = (100 * (bar.h - bar.l)) / bar.o;
      directions[3 * before + direction]++;
    }
    before = direction;
  }
  const rows = [0, 1, 2].map(row => ranges.subarray(row * length, row * length + counts[row]));
  const all = new Float64Array(counts[0] + counts[1] + counts[2]);
  let filled = 0;
  for (const row of rows) {
    all.set(row, filled);
    filled += row.length;
  }
  const overall = summarize(
    all,
    [0, 1, 2].map(i => directions[i] + directions[3 + i] + directions[6 + i]),
  );
  const [afterBear, afterFlat, afterBull] = rows.map((row, i) =>
    summarize(row, directions.subarray(3 * i, 3 * i + 3)),
  );
  return { overall, byDirection: { '-1': afterBear, 0: afterFlat, 1: afterBull } };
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
