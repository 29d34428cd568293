import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';

/** How far the market moved after a publication, in points. */
export interface ImpactMetrics {
  /** Close before the publication. */
  reference: number;
  change: number;
  percent: number;
  up: number;
  down: number;
  range: number;
  /** Candles from the publication's minute on. */
  count: number;
}

/** Measures the move after a publication on one-minute candles; undefined when they don't allow it. */
export function newsImpactMetrics(bars: readonly Bar[], time: number): ImpactMetrics | undefined {
  const reference = bars.findLast(bar => bar.time + minute <= time)?.c ?? 0;
  const start = Math.floor(time / minute) * minute;
  const after = bars.filter(bar => bar.time >= start);
  if (!(reference > 0) || !after.length) return undefined;
  const high = Math.max(...after.map(({ h }) => h));
  const low = Math.min(...after.map(({ l }) => l));
  const change = after.at(-1)!.c - reference;
  return {
    reference,
    change,
    percent: (change / reference) * 100,
    up: Math.max(0, high - reference),
    down: Math.min(0, low - reference),
    range: high - low,
    count: after.length,
  };
}
