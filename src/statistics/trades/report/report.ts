import type { VariationDistributionResult } from '../../distribution/distribution';
import type { CalendarMonth, DayRow } from '../figures/calendar';
import type { DurationBin } from '../figures/duration-bins';
import type { MetricTile, OpenPositionReport } from '../figures/tiles';

/** The trade statistics as they go on paper. A part that is absent has no page. */
export interface StatsReport {
  title: string;
  subtitle: string;
  filters: readonly string[];
  metrics: readonly MetricTile[];
  /** Writes a result in the report's unit. */
  amount(value: number): string;
  curve: readonly number[];
  bins?: readonly DurationBin[];
  open?: OpenPositionReport;
  methodology?: readonly string[];
  distribution?: VariationDistributionResult;
  distributionUnit: string;
  /** The one day to which the distribution and the closings are limited. */
  journalDay?: string;
  month?: CalendarMonth;
  sessions?: readonly [day: string, row: DayRow][];
  journalSort?: string;
  /** How many of the closings have both excursions. */
  excursions?: number;
  rows: readonly { cells: readonly string[]; tone: number }[];
}
