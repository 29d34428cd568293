import { createMemo } from '../../chart/chart-input';
import type { ChartSource, SourceStep } from '../../chart/chart-source';
import { withSupplementalDailyHistory } from '../../chart/history/supplemental-history';
import type { StockDailyHistory } from '../../feeds/chart-history/types';
import type { LiveMarketState } from '../../feeds/types';
import { firstBarFrom } from '../../market-time/candles/bars';

/** Puts the providers' days before the first bar of a source: they never stand in or between the broker's own. */
export function withFinvizDailyHistory(
  source: ChartSource,
  history: StockDailyHistory,
  wanted: number,
): ChartSource {
  const first = source.chartArchive?.[0] ?? source.closed[0] ?? source.current;
  const older = first ? history.bars.slice(0, firstBarFrom(history.bars, first.time)) : history.bars;
  return { ...withSupplementalDailyHistory(source, older, wanted), finvizDailyHistory: history };
}

/** Completes the daily chart of a stock with what the providers gave. */
export function providerDays(market: () => LiveMarketState | undefined): SourceStep {
  const memo = createMemo();
  return (source, { live, unitKey, barCount }) => {
    const history = live && unitKey === '1d' ? market()?.finvizDailyHistory : undefined;
    if (!history) return source;
    const { closed, current, chartArchive, revision } = source;
    // The lists keep their identity while nothing changed, or every study of the chart would start again.
    const completed = memo(
      'days',
      [history.bars, barCount, closed, closed.length, revision, current?.time, chartArchive],
      () => withFinvizDailyHistory(source, history, barCount),
    );
    const lists = { closed: completed.closed, chartArchive: completed.chartArchive };
    return { ...source, ...lists, finvizDailyHistory: history };
  };
}
