import type { Direction } from '../archive/types';

/** The prices of a candle, in points. */
export interface CandlePrices {
  o: number;
  h: number;
  l: number;
  c: number;
}

/** A candle of a shape; `time` is its start in ms. */
export interface PatternCandle extends CandlePrices {
  time: number;
}

/** Says that the direction is that of the chart's own regression line. */
export interface TrendReference {
  /** Older snapshots say "journal-projection". */
  source: 'chart-regression' | 'journal-projection';
  minutes: number;
  asOf: number;
  /** Closes used. */
  window?: number;
}

/** The shape that a search compares, taken from the chart or from a file. */
export interface RecognitionSnapshot {
  /** 12 to 120 candles, oldest first. */
  pattern: readonly PatternCandle[];
  minutes: number;
  frameKey: string;
  /** Elapsed minutes of the last candle; 0 when it is complete. */
  partialMinutes: number;
  /** The time up to which the shape is known. */
  asOf: number;
  /** Offset of the candles' grid from UTC, in seconds; 0 for days. */
  phase: number;
  snapshotNote?: string;
  referenceDirection?: Direction;
  trendReference?: TrendReference;
}

/** The question "what followed shapes like this one?". */
export interface RecognitionQuery
  extends Pick<RecognitionSnapshot, 'pattern' | 'minutes' | 'partialMinutes' | 'asOf' | 'trendReference'> {
  phase?: number;
  /** Minutes of future to study. */
  horizon: number;
  /** Only analogs of the same two-hour New York slot; the default. */
  sameSession?: boolean;
}

/** What a move is against the reference direction. */
export type RecognitionCategory = 'continuation' | 'correction' | 'reversal' | 'neutral';

/** A step of a path into the future, in current prices. */
export interface PathCandle extends CandlePrices {
  /** Minutes from the cut to the end of the step. */
  offset: number;
  /** Shorter than a candle of the unit. */
  partial: boolean;
}

/** A step of what really followed an analog; `time` is its end in ms. */
export interface FutureCandle extends PathCandle {
  time: number;
}

/** One analog, in current prices. Times are in ms. */
export interface RecognitionMatch {
  rank: number;
  start: number;
  /** End of its shape: its own "now". */
  cut: number;
  futureEnd: number;
  /** Its distance from the pattern. */
  mse: number;
  history: PatternCandle[];
  future: FutureCandle[];
  category: RecognitionCategory;
  /** Points from the anchor to its last future close. */
  projectedChange: number;
}

/** The analogs of one category. */
export interface RecognitionScenario {
  key: RecognitionCategory;
  count: number;
  /** Only with 30 analogs and a direction. */
  frequency?: number;
  interval?: { low: number; high: number };
  /** Their mean future; empty under 5 analogs. */
  path: PathCandle[];
  /** Their mean move at the horizon, in points; absent without an analog. */
  change?: number;
}

/** How far the newer analogs ended from the mean path of the older ones. Only the counts, 0, under 30 analogs. */
export interface RecognitionValidation {
  training: number;
  cases: number;
  splitDate?: number;
  mse?: number;
  rmse?: number;
}

/** What a list of analogs says together. */
export interface RecognitionStatistics {
  n: number;
  /** At least 30 analogs. */
  enough: boolean;
  direction: Direction;
  /** Continuation, correction, reversal, neutral. */
  categories: RecognitionScenario[];
  /** The mean future of all analogs. */
  path: PathCandle[];
  up?: number;
  down?: number;
  flat?: number;
  validation: RecognitionValidation;
}

/** The answer of a search. */
export interface RecognitionResult extends RecognitionStatistics {
  matches: RecognitionMatch[];
  trendReference?: TrendReference;
  /** Close of the pattern's last candle. */
  anchor: number;
  atr: number;
  pattern: readonly PatternCandle[];
  horizon: number;
  partialMinutes: number;
  asOf: number;
  minutes: number;
  /** Windows that could be compared. */
  scanned: number;
  /** First and last minute of the archive, as ISO texts. */
  coverage: { start: string; end: string };
}
