import type { ErrorMetrics } from './errors/metrics';

/** The interval that was frozen with a forecast. */
export interface IssuedBand {
  lower: number;
  upper: number;
  nominalCoverage: number;
  bandIssuedAt: number;
  bandCalibrationN?: number;
  bandMethod?: string;
}

/** One issued forecast of a price. It never changes, but for its outcome. */
export interface ForecastRecord extends Partial<IssuedBand> {
  id: string;
  /** The feed or the replay run, and the symbol. */
  scope: string;
  model: string;
  /** Keeps apart the configurations whose errors must not be pooled. */
  modelVersion: string;
  frame: string;
  horizonMinutes: number;
  /** When it was frozen. */
  originTime: number;
  targetTime: number;
  /** The price at the origin. */
  anchor: number;
  predicted: number;
  /** End of the data that it was computed from. */
  forecastAsOf?: number;
  /** Close of the minute that ends exactly at the target, and when that became known. */
  actual?: number;
  observedAt?: number;
  unscorableReason?: string;
  bandCreatedAt?: number;
  bandAsOf?: number;
  bandCalibrationEnd?: number;
  symbol?: string;
  source?: string;
  originLabel?: string;
  sampleSize?: number;
  /** Made by the reference regression, with its outcome. */
  reference?: boolean;
  period?: number;
  /** Archive references: the prices before they were brought to `referencePrice`. */
  originalAnchor?: number;
  originalPredicted?: number;
  originalActual?: number;
  referencePrice?: number;
  normalizationScale?: number;
  priceNormalization?: string;
  archiveYear?: number;
}

/** A forecast that is offered to the audit, which gives it its id. */
export type ForecastCandidate = Omit<ForecastRecord, 'id'> & { id?: string };

/** A forecast with its outcome. */
export type CompletedRecord = ForecastRecord & { actual: number; observedAt: number };

/** A close with the time at which it was made. */
export interface TimedClose {
  endTime: number;
  c: number;
}

/** The market in which a forecast is made. */
export interface AuditContext {
  scope: string;
  symbol: string;
  source: string;
  frame: string;
  now: number;
}

/** Asks for the reference regression over the archive. */
export interface ArchiveAuditQuery {
  asOf: number;
  /** All errors are brought to this price. */
  referencePrice: number;
  frameMinutes?: number;
  horizonMinutes?: number;
  period?: number;
  limit?: number;
  /** Offset of the candles' grid, in seconds. */
  phase?: number;
  scope?: string;
  symbol?: string;
}

/** How far a reference run has come. */
export interface AuditProgress {
  phase?: string;
  done?: number;
  completed?: number;
  total?: number;
  fraction?: number;
  text?: string;
}

/** What the reference run found in one UTC year. */
export interface AuditYear {
  year: number;
  eligible: number;
  sampled: number;
  missing: number;
  rmse?: number;
  mse?: number;
  mae?: number;
}

/** The reference regression over the archive. */
export interface ArchiveAuditResult {
  records: ForecastRecord[];
  metrics: ErrorMetrics;
  coverage: {
    start: string;
    end: string;
    bars: number;
    asOf: number;
    availableEnd: string;
  };
  eligibleCases: number;
  sampledCases: number;
  missing: number;
  incompleteFrames: number;
  historyBars: number;
  byYear: AuditYear[];
  model: string;
  modelVersion: string;
  referencePrice: number;
  method: string;
  frameMinutes: number;
  horizonMinutes: number;
  period: number;
  priceNormalization: string;
  status: string;
}
