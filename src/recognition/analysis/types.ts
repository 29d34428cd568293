import type { ArchiveAuditResult, AuditProgress, ForecastRecord } from '../audit/types';

/** What the analysis shows, as its owner knows it now. */
export interface AnalysisInput {
  /** Those of the shown market, with the archive's references. */
  records: readonly ForecastRecord[];
  currentForecast?: ForecastRecord;
  archiveAudit?: ArchiveAuditResult;
  /** The replay's clock during a replay. */
  asOf: number;
  revision: number;
  status: string;
  /** Too few cases: opening the analysis runs the archive, once for each key. */
  autoArchiveNeeded: boolean;
  autoArchiveKey: string;
}

/** Runs the reference regression; its results are in the next input. */
export type Backtest = (run: {
  signal: AbortSignal;
  onProgress(message: string | AuditProgress): void;
}) => Promise<void>;

/** Who holds the forecasts. */
export interface AnalysisOwner {
  read(): AnalysisInput;
  onRefresh(): void;
  onBacktest: Backtest;
}
