import type { HourlyStatisticsRow } from '../../market-time/minute-file/globex-hours';

/** How the time stamps of a file are read when they name no offset. "EST" stays five hours behind UTC all year. */
export type ArchiveZone = 'NY' | 'UTC' | 'EST';

/** New York's offset in seconds from the UTC second beside it on. */
export type UtcOffset = readonly [from: number, offset: number];

/** What is known of a decoded archive. Times are the starts of minutes, as ISO texts. */
export interface ArchiveMetadata {
  count: number;
  start: string;
  end: string;
  /** Name of the file. */
  source: string;
  sourceZone: string;
  priceScale: number;
  utcOffsets: readonly UtcOffset[];
  /** Rows that had a volume. */
  volumeRows: number;
  /** Lines of the file that are no candle. */
  ignored?: number;
}

/**
 * The NQ minute archive in memory: one row a minute, rising in time. Years of minutes are millions of rows, so they are
 * held as columns and never leave the worker.
 */
export interface ImportedNqArchive {
  /** Start of the minute in UTC seconds. */
  time: Uint32Array;
  /** Prices in points × `scale`. */
  o: Int32Array;
  h: Int32Array;
  l: Int32Array;
  c: Int32Array;
  /** 0 where the file gave none. */
  v: Uint32Array;
  /** Unexpected gaps up to this row: two rows of one unbroken stretch have the same number. */
  gaps: Uint32Array;
  scale: number;
  metadata: ArchiveMetadata;
}

/** The trader's file as it is kept on this machine. */
export interface StoredNqArchive {
  file: File;
  zone: ArchiveZone;
  start: string;
  end: string;
  count: number;
  /** Hourly rows for the statistics dashboards, once they were computed. */
  rows?: readonly HourlyStatisticsRow[];
  savedAt: number;
}

/** One minute of the archive, in ms and points. */
export interface ArchiveMinute {
  time: number;
  o: number;
  h: number;
  l: number;
  c: number;
}

/** A closed futures day of the archive. Missing minutes are never filled. */
export interface ArchiveDailyBar extends ArchiveMinute {
  endTime: number;
  v: number;
  /** Start of the first and the last minute counted. */
  firstTime: number;
  lastTime: number;
  observedMinutes: number;
}

export type Direction = -1 | 0 | 1;

/** What the market was like at a bar. */
export interface HistoricalContext {
  atr: number;
  direction: Direction;
  /** Range against the usual one: small, usual, large. */
  band: Direction;
  /** Range and volume against the mean of the 50 bars before. */
  ratio: number;
  volumeRatio?: number;
  rsi: number;
}

/** The question "how did trades like this one end?". Distances are in ATR of the context. */
export interface OutcomeQuery {
  side: 1 | -1;
  riskAtr: number;
  rewardAtr: number;
  offsetAtr: number;
  direction: Direction;
  band: Direction;
  /** New York half hour of the day, 0 to 47. */
  slot: number;
  durationMs: number;
  /** Unit of the context, in minutes. */
  frame: number;
  asOf: number;
  biasFrame?: '1d';
  biasDirection?: Direction;
  biasSettings?: object;
  splitAt?: number;
  rsiMin?: number;
  rsiMax?: number;
  momentumLookbackMs?: number;
  momentumMinAtr?: number;
}

/** How many cases ended in which way. */
export interface OutcomeCounts {
  target: number;
  stop: number;
  /** Target and stop in one minute: nobody knows which came first. */
  ambiguous: number;
  open: number;
  unfilled: number;
}

/** Times from entry to exit in ms, known to the minute. */
export interface DurationStatistics {
  count: number;
  resolution: number;
  min?: number;
  max?: number;
  mean?: number;
  median?: number;
}

/** A share's 95 % confidence interval. */
export interface Interval {
  low: number;
  high: number;
}

/** The cases on one side of a split. */
export interface OutcomeCohort {
  count: OutcomeCounts;
  /** Cases whose entry was touched. */
  entered: number;
  total: number;
  /** Of the share of targets among the entered cases. */
  confidence?: Interval;
  duration: DurationStatistics;
}

/** How past trades like the asked one ended, counted over the whole archive. */
export interface OutcomeSample extends OutcomeCohort {
  targetDuration: DurationStatistics;
  stopDuration: DurationStatistics;
  /** Comparable cases whose end the archive cannot tell. */
  excluded: number;
  coverage: { start: string; end: string; bars: number };
  /** Start of the oldest and the newest case. */
  first?: number;
  last?: number;
  criteria: {
    frame: number;
    direction: Direction;
    band: Direction;
    slot: number;
    normalization: 'ATR 14';
    overlap: false;
    biasFrame?: '1d';
    biasDirection?: Direction;
  };
  fullArchive: true;
  /** Cases that began before the split, and from it on. */
  training?: OutcomeCohort;
  validation?: OutcomeCohort;
  splitAt?: number;
}

/** Loss as a share of the opening price that so many of the past windows stayed below. */
export interface VarQuantiles {
  0.95?: number;
  0.99?: number;
}

/** What positions without a stop lost over a horizon, in windows that don't overlap. */
export interface VarDistribution {
  horizonMs: number;
  frameMs: number;
  asOf: number;
  /** Complete windows. */
  n: number;
  examinedBars: number;
  skippedBars: number;
  quantiles: { long: VarQuantiles; short: VarQuantiles };
  coverage?: { start: string; end: string; archiveStart: string; archiveEnd: string };
}

/** Continuations, pauses and reversals under keys "unit/kind/direction/cohort". */
export type SessionOddsCounts = Record<string, [number, number, number]>;

/** How far a close lies beyond the fast averages: what is usual on one side. */
export interface StretchCalibration {
  threshold: number;
  mean: number;
  samples: number;
}

/** The archive's usual distances from the fast averages, with the archive's name. */
export interface FastAverageReading {
  long?: StretchCalibration;
  short?: StretchCalibration;
  source: string;
}
