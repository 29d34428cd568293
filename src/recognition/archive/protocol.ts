import type { ArchiveAuditQuery, ArchiveAuditResult, AuditProgress } from '../audit/types';
import type { RecognitionQuery, RecognitionResult } from '../search/types';
import type { ArchiveOrigin } from './client';
import type { BucketQuery } from './excerpts';
import type {
  ArchiveDailyBar,
  ArchiveMinute,
  ArchiveZone,
  FastAverageReading,
  OutcomeQuery,
  OutcomeSample,
  SessionOddsCounts,
  VarDistribution,
} from './types';

/** Asks how past trades ended. It came first, and is the one request without a type. */
export interface StatisticsRequest {
  type?: undefined;
  key: string;
  query: OutcomeQuery;
}

/** Asks for some minutes. */
export interface MinuteWindowRequest {
  type: 'minute-window';
  id: number;
  query: { from: number; end: number };
}

/** Asks for the usual distance from the fast averages. */
export interface BaselineRequest {
  type: 'fast-average-baseline';
  key: string;
  query: BucketQuery;
}

/** Asks for the past losses over a horizon. */
export interface VarRequest {
  type: 'position-var';
  key: string;
  query: { asOf: number; horizonMs: number };
}

/** Asks for the analogs of a shape. */
export interface RecognitionRequest {
  type: 'recognition';
  id: number;
  query: RecognitionQuery;
}

/** Asks for the backtest of the reference regression. */
export interface ModelAuditRequest {
  type: 'model-audit';
  id: number;
  query: ArchiveAuditQuery;
}

/** Nobody waits for a search or an audit any more. It has no answer. */
export interface CancelRequest {
  type: 'recognition-cancel' | 'model-audit-cancel';
  id: number;
}

/** Puts the trader's file, or the archive that comes with the program, in the place of the active one. */
export type UpdateRequest =
  | { type: 'import-archive'; id: number; file: File; zone: ArchiveZone }
  | { type: 'restore-integrated'; id: number };

/** What the page sends to the archive's worker. */
export type ArchiveRequest =
  | StatisticsRequest
  | MinuteWindowRequest
  | BaselineRequest
  | VarRequest
  | RecognitionRequest
  | ModelAuditRequest
  | CancelRequest
  | UpdateRequest;

/** Another archive is active. */
export interface ReadyReply {
  type: 'ready';
  count: number;
  start: string;
  end: string;
  dailyBars: ArchiveDailyBar[];
  source: ArchiveOrigin;
  name: string;
  warning?: string;
  /** Lines of the file that are no candle. */
  ignored?: number;
}

/** What the worker sends: answers under the request's `id` or `key`, and news that nobody asked for. */
export type ArchiveReply =
  | ReadyReply
  | { type: 'progress'; text: string }
  | { type: 'error'; text: string }
  | { type: 'session-odds'; counts: SessionOddsCounts }
  | { type: 'session-odds-error'; text: string }
  | { type: 'result'; key: string; sample: OutcomeSample }
  | { type: 'query-error'; key: string; text: string }
  | { type: 'minute-window-result'; id: number; bars: ArchiveMinute[] }
  | { type: 'minute-window-error'; id: number; text: string }
  | { type: 'fast-average-baseline-result'; key: string; reading?: FastAverageReading }
  | { type: 'position-var-progress'; key: string; text: string }
  | { type: 'position-var-result'; key: string; summary: VarDistribution }
  | { type: 'position-var-error'; key: string; text: string }
  | { type: 'recognition-progress'; id: number; progress: number }
  | { type: 'recognition-result'; id: number; result: RecognitionResult }
  | { type: 'recognition-error'; id: number; text: string }
  | { type: 'model-audit-progress'; id: number; progress: AuditProgress }
  | { type: 'model-audit-result'; id: number; result: ArchiveAuditResult }
  | { type: 'model-audit-error'; id: number; text: string }
  | { type: 'archive-update-progress'; id: number; phase: string; text: string; percent?: number }
  | { type: 'archive-update-done'; id: number }
  | { type: 'archive-update-error'; id: number; text: string };
