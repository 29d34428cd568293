import type { Bar, BarSeries } from '../market-time/types';
import { guard } from '../shell/guard';
import type { ChartMoment } from './chart-input';

/** What a provider has brought of the older bars that the chart asked for. */
export interface HistoryExtension {
  bars?: readonly Bar[];
  pending?: boolean;
  /** French text for the trader. */
  error?: string;
  /** Fewer bars came than were asked for. */
  short?: boolean;
  /** The provider has nothing older. */
  complete?: boolean;
  /** The trader has to allow the provider first. */
  permission?: boolean;
}

/** The bars that the chart shows for its unit, with what is known of their history. */
export interface ChartSource extends BarSeries {
  chartArchiveLoading?: boolean;
  chartArchiveError?: boolean;
  brokerDailyHistory?: HistoryExtension;
  zirivezDailyHistory?: HistoryExtension;
  /** Paging of older intraday bars. */
  brokerOlderHistory?: HistoryExtension;
  finvizDailyHistory?: HistoryExtension;
  rithmicDailyArchive?: HistoryExtension;
}

/** Completes the bars of the chart's unit. It gives back another record and never changes the one it gets. */
export type SourceStep = (source: ChartSource, moment: ChartMoment) => ChartSource;

/** The steps that complete the displayed bars, each working on the result of the one before. */
export interface SourceSteps {
  add(order: number, step: SourceStep): void;
  complete(source: ChartSource, moment: ChartMoment): ChartSource;
}

/** No steps yet: the displayed bars stay as they are. */
export function createSourceSteps(): SourceSteps {
  const steps: { order: number; step: SourceStep }[] = [];
  return {
    add(order, step) {
      steps.push({ order, step });
      steps.sort((a, b) => a.order - b.order);
    },
    complete: (source, moment) =>
      steps.reduce(
        (bars, { order, step }) => guard(`chart source ${order}`, () => step(bars, moment)) ?? bars,
        source,
      ),
  };
}
