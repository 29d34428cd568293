import type { BetaFigure, GeometricFigure, OpenPositionReport } from '../figures/tiles';
import type { JournalOrigin } from '../journal/journal-dialog';
import type { Closing, TradeUnit } from '../types';

/** The choices of the dialog as its fields hold them: an empty text chooses nothing. */
export interface TradeFilters {
  /** One replay, or one contract. */
  session: string;
  direction: string;
  unit: TradeUnit;
  from: string;
  to: string;
  period: string;
  hour: string;
  duration: string;
  sort: string;
}

/** What a source knows at one moment. `Row` is its own kind of closing, which it gets back. */
export interface TradeReading<Row extends Closing> {
  /** When it changes, the closings are another account's. */
  owner?: number;
  accountName?: string;
  status?: string;
  warning?: string;
  /** The history has been read. */
  known: boolean;
  /** What the first filter offers. */
  choices: [value: string, label: string][];
  /** The closings of the first filter, the unit and the dates, in their order. */
  closings(filters: TradeFilters): Row[];
  geometric(closings: readonly Row[], unit: TradeUnit): GeometricFigure;
  beta(filters: TradeFilters): BetaFigure;
  openPositions(filters: TradeFilters): OpenPositionReport;
  journal(closing: Row): JournalOrigin;
}

/** Where the closings of a statistics dialog come from. */
export interface TradeSource<Row extends Closing> {
  title: string;
  pageSize: number;
  /** `month` is the one that the trader has paged to, if any. */
  read(from: string, to: string, month: string): TradeReading<Row>;
}
