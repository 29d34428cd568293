import { firstBarFrom } from '../../market-time/candles/bars';
import type { Bar, BarSeries } from '../../market-time/types';

/** A series of closed bars with the older ones that its indicators or its chart know. */
export interface HistorySource extends Partial<Pick<BarSeries, 'partial' | 'incomplete' | 'revision'>> {
  closed: readonly Bar[];
  indicatorHistory?: readonly Bar[];
  chartArchive?: readonly Bar[];
}

const archiveBars = 2000;

interface LongHistory {
  /** What it was made from: the archive, the first, the last and the number of closed bars, the revision. */
  from: readonly unknown[];
  bars: readonly Bar[];
}

const longHistories = new WeakMap<readonly Bar[], LongHistory>();

/**
 * The closed bars of a series behind the older ones of its archive, for statistics that need a long past. The list may
 * be the series' own: it is only to be read.
 */
export function closedBiasHistory(source: HistorySource): readonly Bar[] {
  const { closed, indicatorHistory, chartArchive, revision } = source;
  const archive = indicatorHistory ?? chartArchive;
  if (source.partial || source.incomplete || !closed.length) return [];
  if (!archive || archive === closed || !(archive[0]?.time < closed[0].time)) return closed;

  const from = [archive, archive.length, closed[0], closed[closed.length - 1], closed.length, revision];
  const known = longHistories.get(closed);
  if (known?.from.every((value, index) => value === from[index])) return known.bars;
  const older = archive.slice(
    Math.max(0, archive.length - archiveBars),
    firstBarFrom(archive, closed[0].time),
  );
  const bars = older.concat(closed);
  longHistories.set(closed, { from, bars });
  return bars;
}
