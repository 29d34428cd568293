import { createMemo, type Memo } from '../chart/chart-input';
import type { ChartSource, SourceStep } from '../chart/chart-source';
import type { BrokerArchive, BrokerDailyHistory } from '../feeds/chart-history/types';
import type { LiveMarketState } from '../feeds/types';
import { firstBarFrom, mergeBars } from '../market-time/candles/bars';
import { historyLimit } from '../market-time/time/frames';
import type { Bar } from '../market-time/types';

/** The lists of a source. They keep their identity while nothing changed: every study of the chart hangs on it. */
type Lists = Pick<ChartSource, 'closed' | 'current' | 'chartArchive'>;

const marksOf = ({ closed, current, chartArchive, revision }: ChartSource) => [
  closed,
  closed.length,
  current?.time,
  chartArchive,
  chartArchive?.length,
  revision,
];

/** Days of the dated contract go before those of the series, these before the days of the continuous series. */
function withBrokerDays(source: ChartSource, { bars }: BrokerDailyHistory, now: number): Lists {
  const { closed, current } = source;
  const hasEnded = current !== undefined && (current.endTime ?? Number.POSITIVE_INFINITY) <= now;
  const own = hasEnded ? [...closed, current] : closed;
  const continuous = bars.filter(bar => bar.continuous);
  const exact = bars.filter(bar => !bar.continuous);
  const everything = Number.POSITIVE_INFINITY;
  return {
    closed: mergeBars(mergeBars(continuous, own, everything), exact, historyLimit),
    current: hasEnded ? undefined : current,
    chartArchive: undefined,
  };
}

/** The pages that were read lie before everything that the source has. */
function withOlderPages({ closed, current, chartArchive = [] }: ChartSource, { bars }: BrokerArchive): Bar[] {
  const first = chartArchive[0] ?? closed[0] ?? current;
  const older = first ? bars.slice(0, firstBarFrom(bars, first.time)) : bars.slice();
  while (first && older.length && older[older.length - 1].endTime! > first.time) older.pop();
  return older.concat(chartArchive);
}

/** Completes the chart's bars from what was read of the relay feeds, each market with results of its own. */
export function brokerHistorySteps(market: () => LiveMarketState | undefined): SourceStep[] {
  let shown: LiveMarketState | undefined;
  let memo: Memo = createMemo();
  const liveState = () => {
    const state = market();
    if (shown !== state) {
      shown = state;
      memo = createMemo();
    }
    return state;
  };

  return [
    (source, { live, unitKey, now }) => {
      const history = live && unitKey === '1d' ? liveState()?.brokerDailyHistory : undefined;
      if (!history) return source;
      const isOver = (source.current?.endTime ?? Number.POSITIVE_INFINITY) <= now;
      const lists = memo('days', [history.bars, isOver, ...marksOf(source)], () =>
        withBrokerDays(source, history, now),
      );
      // The forming day moves in place: a remembered record may be an older one.
      const current = isOver ? undefined : source.current;
      return { ...source, ...lists, current, brokerDailyHistory: history };
    },
    (source, { live, unitKey }) => {
      const archive = live ? liveState()?.brokerChartArchives?.get(unitKey) : undefined;
      if (!archive) return source;
      const chartArchive = memo(`pages ${unitKey}`, [archive.bars, ...marksOf(source)], () =>
        withOlderPages(source, archive),
      );
      return { ...source, chartArchive, brokerOlderHistory: archive };
    },
  ];
}
