import { mergeBars } from '../../market-time/candles/bars';
import { historyLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { chartBars } from '../chart-data';
import type { ChartSource } from '../chart-source';

/** Completes a daily source that has fewer than `wanted` bars with those of another provider; its own bars win. */
export function withSupplementalDailyHistory(
  source: ChartSource,
  bars: readonly Bar[],
  wanted: number,
): ChartSource {
  if (!bars.length || chartBars(source, wanted).length >= wanted) return source;
  const { closed, current, chartArchive = [] } = source;
  const older = current ? bars.filter(({ time }) => time < current.time) : bars;
  const merged = mergeBars(older, [...chartArchive, ...closed], Number.POSITIVE_INFINITY);
  return {
    ...source,
    closed: merged.slice(-historyLimit),
    chartArchive: merged.length > historyLimit ? merged.slice(0, -historyLimit) : undefined,
  };
}
