import type { Contract } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import type { ArchiveAuditQuery, ArchiveAuditResult, AuditProgress } from '../audit/types';
import type { RecognitionQuery, RecognitionResult } from '../search/types';
import type {
  ArchiveDailyBar,
  ArchiveMinute,
  ArchiveZone,
  Direction,
  FastAverageReading,
  HistoricalContext,
  OutcomeSample,
  SessionOddsCounts,
  VarDistribution,
} from './types';

/** Whose data the archive holds: the trader's file or the one that comes with the program. */
export type ArchiveOrigin = 'imported' | 'integrated';

/** The span of the active archive. */
export interface ArchiveCoverage {
  start: string;
  end: string;
  /** Minutes in the archive. */
  bars: number;
  source: ArchiveOrigin;
  name: string;
  revision: number;
}

/** The active archive and how far it has come. */
export interface ArchiveState {
  source: ArchiveOrigin;
  name: string;
  /** Raised each time another archive becomes active; 0 before the first. */
  revision: number;
  start?: string;
  end?: string;
  count?: number;
  /** Lines of the trader's file that are no candle. */
  ignored?: number;
  warning?: string;
  /** The odds by time of day, which an imported archive has recounted. */
  sessionOdds?: 'pending' | 'ready' | 'error';
  ready: boolean;
  /** Neither ready nor failed. */
  pending: boolean;
  /** French text for the trader. */
  error?: string;
}

/** The archive's days that had closed at a time. */
export interface DailyBarsAnswer {
  bars: readonly ArchiveDailyBar[];
  coverage?: ArchiveCoverage;
  pending?: true;
  error?: string;
}

/** A trade whose like is looked for in the past. */
export interface PotIdea {
  side: 1 | -1;
  entry: number;
  stop: number;
  target: number;
  durationMs: number;
}

/** The present market of a trade idea and what comparable cases must share with it. */
export interface PotOptions {
  contract?: Contract | string;
  /** Present price and its time. */
  price?: number;
  time?: number;
  /** Closed bars of the context's unit; `context` takes their place. */
  bars?: readonly Bar[];
  context?: HistoricalContext;
  /** Unit of the context, in minutes. */
  frame?: number;
  validationSplit?: number;
  rsiLimits?: { min?: number; max?: number };
  reinforcement?: { lookbackMs: number; minimumAtr: number };
  biasFrame?: '1d';
  biasDirection?: Direction;
  biasSettings?: object;
}

/** One of the four: still counting, the counted cases, a failure, or why the archive cannot answer (French). */
export interface PotAnswer {
  pending?: true;
  sample?: OutcomeSample;
  error?: string;
  unsupported?: string;
}

/** The past losses over a horizon, or why there are none yet. */
export type VarAnswer = VarDistribution | { pending: true } | { error: string };

/** How far an import has come. */
export interface ArchiveProgress {
  phase: string;
  /** French text for the trader. */
  message: string;
  /** Absent where nobody knows. */
  percent?: number;
}

/**
 * The page's side of the NQ minute archive. Reads answer at once and never wait: ask again when a listener is called.
 * The worker behind it starts with the first question.
 */
export interface ArchiveClient {
  /** Starts the archive's worker, once, and calls `onChange` whenever the archive or an answer changed. */
  startHistoricalPot(onChange?: () => void): void;
  /** Calls the listener when an archive takes the place of another one, or of a failure. It starts no worker. */
  onArchiveChange(listener: () => void): void;
  /** What the archive is doing, in French. */
  historicalPotStatus(): string;
  historicalNqArchive(): ArchiveState;
  /** The recounted odds by time of day of an imported archive. */
  historicalNqSessionOdds(): SessionOddsCounts | undefined;
  /** Settles once the archive is ready or has failed. */
  waitForHistoricalNqArchive(): Promise<void>;
  /** How past trades like this one ended. */
  historicalPot(idea: PotIdea, options: PotOptions): PotAnswer;
  /** The archive's days that had closed at a time. */
  historicalDailyBars(asOf: number): DailyBarsAnswer;
  /** The usual distance from the fast averages of a unit; nothing while it is being computed. */
  historicalFastAverageBaseline(
    contract: Contract | string | undefined,
    minutes: number,
    phase: number,
    asOf: number,
  ): FastAverageReading | undefined;
  /** Past losses over a horizon; nothing when the archive cannot serve the contract or the horizon. */
  historicalVarSummary(
    contract: Contract | string | undefined,
    horizonMs: number,
    asOf: number,
  ): VarAnswer | undefined;
  /** The archive's minutes that lie wholly in a window of at most 255 minutes. */
  requestHistoricalMinuteWindow(
    window: { from: number; end: number },
    signal?: AbortSignal,
  ): Promise<readonly ArchiveMinute[]>;
  /** The past shapes closest to a pattern. A newer search replaces a running one. */
  requestChartRecognition(
    query: RecognitionQuery,
    progress?: (fraction: number) => void,
    signal?: AbortSignal,
  ): Promise<RecognitionResult>;
  /** The errors of the reference regression over the archive. A newer audit replaces a running one. */
  requestModelAudit(
    query: ArchiveAuditQuery,
    progress?: (progress: AuditProgress) => void,
    signal?: AbortSignal,
  ): Promise<ArchiveAuditResult>;
  /** Makes the trader's file the active archive. */
  importHistoricalNq(
    file: File | undefined,
    zone: ArchiveZone,
    options?: { progress?: (progress: ArchiveProgress) => void },
  ): Promise<ArchiveState>;
  restoreBuiltInHistoricalNq(options?: {
    progress?: (progress: ArchiveProgress) => void;
  }): Promise<ArchiveState>;
}
