import type { Contract } from '../../feeds/types';
import type { BacktestConfig, BacktestResult } from '../run/types';
import type { SourceColumns } from '../sources/columns';
import type { MinuteConnection } from '../sources/rithmic-history';

/** What a test reads of the economic calendar. Dates are those of New York, YYYY-MM-DD. */
export interface TestCalendar {
  loadHistory(
    from: string,
    to: string,
    options: { signal: AbortSignal; progress(month: string): void },
  ): Promise<{ failures: readonly { month: string }[]; blsMonths: readonly string[] }>;
  getEvents(): readonly { time?: number; allDay?: boolean; cancelled?: boolean }[];
}

/** What a test reads of the earnings calendar. */
export interface TestEarnings {
  loadEarnings(): Promise<unknown>;
  getEarnings(): readonly { symbol: string; time: number; end: number; dateOnly: boolean }[];
}

/** The rest of the workstation, as a test asks it at its start. */
export interface BacktestServices {
  getConnection(): { contract?: Contract; token?: string; rithmic?: MinuteConnection };
  economic: TestCalendar;
  earnings: TestEarnings;
  journalUnitEnabled(key: string): boolean;
  journalWeights(): unknown;
}

/** How a run is followed and ended. */
export interface LaunchWatch {
  signal: AbortSignal;
  say(text: string): void;
  /** Whether Rithmic's history has holes, which the trader may accept. */
  offerPartial(offered: boolean): void;
}

/** What a successful run was made of. */
export interface BacktestExecution {
  /** With those of the warm-up. */
  bars: SourceColumns;
  config: BacktestConfig;
  instrument: string;
  /** What the trader should know of the data. */
  coverage: string[];
}

/** A successful run and its trades. */
export interface BacktestOutcome {
  execution: BacktestExecution;
  result: BacktestResult;
}
