import type { CandleStreak } from '../../market-time/indicators/candle-metrics';
import type { UnitVolumeLevel } from '../../market-time/levels/unit-volume-levels';
import type { Bar } from '../../market-time/types';
import type { ArchiveState } from '../../recognition/archive/client';
import type {
  OutcomeSample as ArchiveSample,
  DurationStatistics,
  OutcomeCounts,
} from '../../recognition/archive/types';
import type { SpokenCue } from '../arguments/spoken-forms';
import type { ReversalContext } from '../readings/reversal-context';
import type { StreakReading } from '../readings/streak';
import type { JournalForecast, JournalPlan, JournalRow, VisualCue, VoteStrength } from '../types';

declare module '../pass/record' {
  interface OptionalGroups {
    study: PassStudy;
  }
}

/** The range of a bar against the mean range of the bars before it. */
export interface VolatilityEntry {
  average: number;
  ratio: number;
  band: 'quiet' | 'normal' | 'wide';
}

/** A moving average of the close with its value at each bar. */
export interface AverageSeries {
  kind: 'SMA' | 'EMA';
  period: number;
  values: readonly (number | undefined)[];
}

/** How long the price has kept to one side of an average. */
export interface PriceAge extends Pick<AverageSeries, 'kind' | 'period'> {
  /** The average at the last bar. */
  price: number;
  direction: number;
  /** Bars in a row on that side; 0 on the average itself. */
  count: number;
  /** Start of the first of them. */
  since: number;
  /** The history begins with that side: it may be older. */
  limited: boolean;
}

/** How long the close has kept to the right side of a trend line. */
export interface TrendLineAge {
  /** 1 for a line through lows, -1 for one through highs. */
  direction: number;
  field: 'h' | 'l';
  slope: number;
  count: number;
  /** Start of the first of them; absent when the last close is on the wrong side. */
  since?: number;
}

/** The trend of a bar, by which past cases are found that resemble it. */
export interface TrendRegime {
  direction: number;
  /** Bars that it has lasted. */
  age: number;
  group: string;
  /** Whether the close is beyond most of the long averages in the trend's direction. */
  alignment: 'aligned' | 'mixed' | 'absent';
  /** The trend is as old as the study: it may be older. */
  limited?: boolean;
}

/** What the bar after a biased one did. */
export type OutcomeCategory = 'continuation' | 'light' | 'medium' | 'deep' | 'reversal' | 'other';

/** What the bar after a biased one did; a correction also tells which average it reached and whether it closed back. */
export interface ContinuationOutcome {
  category: OutcomeCategory;
  bounced?: boolean;
  level?: number;
}

/** A biased bar of the past and the bar after it. */
export interface BiasCase {
  /** Place of the biased bar in the study. */
  index: number;
  direction: number;
  strength: VoteStrength;
  /** The next bar leaned the other way. */
  reversal: boolean;
  /** How far the next bar went above and below the close, and where it closed. */
  up: number;
  down: number;
  change: number;
  regime?: TrendRegime;
  /** The next bar kept the bias and closed further in it. */
  continued: boolean;
  outcome: ContinuationOutcome;
}

/** The journal's bias of a unit at each of its recent closed bars, and what came after. */
export interface BiasStudy {
  key: string;
  /** The bars are still being read: its lists are not to be used yet. */
  pending: boolean;
  /** French text of a failed study. */
  error?: string;
  bars: readonly Bar[];
  averages: readonly AverageSeries[];
  /** By place of the bar; absent where too few bars are before it. */
  volatility: readonly (VolatilityEntry | undefined)[];
  /** By place of the bar; absent where the journal had too few signals, and before the first bar read. */
  directions: readonly (number | undefined)[];
  /** Every bar that the next one followed without a gap, with its direction. */
  potCases: readonly Pick<BiasCase, 'index' | 'direction'>[];
  /** Those that had a side, as far back as the reader looks. */
  cases: readonly BiasCase[];
  /** Longest time in ms between the starts of two bars that follow each other. */
  maximumGap?: number;
  /** The trend of the last bar. */
  regime?: TrendRegime;
}

/** A target and a stop, in points, that held up in the newer cases after the older ones had set them. */
export interface HistoricalSignal {
  target: number;
  stop: number;
  wins: number;
  /** The newer cases. */
  sampleSize: number;
}

/** How far after a case the price is followed: some bars, or some time. */
export type TouchDeadline =
  | { count: number; ms?: undefined; completeGlobexSessions?: undefined }
  | {
      ms: number;
      count?: undefined;
      /** Only whole trading days count. */
      completeGlobexSessions?: boolean;
    };

/** How often a price as far away as this one was touched, and how soon: in ms, or in bars of a unit without a length. */
export interface LevelTouches {
  hits: number;
  /** Touches while the bias stayed the same. */
  maintainedHits: number;
  min?: number;
  max?: number;
  mean?: number;
  median?: number;
}

/** How often some prices were touched in situations like the present one. */
export interface TouchOdds {
  total: number;
  /** Cases in which the bias stayed the same until the end. */
  maintained: number;
  volatility: VolatilityEntry;
  bias: number;
  /** Which of two compared prices lies on the side of the position. */
  tp?: 0 | 1;
  /** Which of two compared prices was touched first. */
  first: { levels: [number, number]; ambiguous: number; neither: number };
  /** Delays are in ms, else in bars. */
  elapsed: boolean;
  levels: readonly LevelTouches[];
}

/** How often the end of a projected path was touched; no share with too few cases. */
export interface PathTouch {
  price: number;
  total: number;
  probability?: number;
}

/**
 * How past trades like an idea ended, counted over a study or over the archive of minutes, which tells more. A unit
 * without a length has no resolution.
 */
export interface OutcomeSample extends Partial<Omit<ArchiveSample, 'count' | 'duration'>> {
  count: OutcomeCounts;
  /** Cases whose entry was reached. */
  entered: number;
  total: number;
  duration: Omit<DurationStatistics, 'resolution'> & { resolution?: number };
}

/** What the bars after trends like the present one did. */
export interface ContinuationResults {
  total: number;
  counts: Record<OutcomeCategory, number>;
  /** Cases whose next bar kept the bias and closed further in it. */
  continued: number;
  corrections: number;
  bounced: number;
}

/** Where trends like the present one were after each of the next bars. */
export interface ContinuationForecast {
  direction: number;
  total: number;
  counts: Record<'continuation' | 'correction' | 'reversal' | 'other', number>;
  /** The 10th, 50th and 90th percentiles of the change since the last close, as shares; none with too few cases. */
  paths?: readonly [readonly number[], readonly number[], readonly number[]];
  /** What the cases of an archive share with the present, and the dates that it covers (French). */
  cohort?: string;
  coverage?: readonly string[];
}

/** The average that a bar touched before it closed back in the trend's direction. */
export interface ConfirmedPullback {
  direction: number;
  level: number;
  bar: Bar;
}

/** The outcomes of one time of day that the odds were blended from. */
export interface OddsSource {
  key: string;
  label: string;
  /** Continuations, pauses or corrections, reversals. */
  counts: readonly [number, number, number];
  n: number;
  weight: number;
}

/** How the next bar of a unit ended after a reading like the present one at this time of day. */
export interface SessionOdds {
  /** Shares of continuations, of pauses or corrections, and of reversals. */
  probabilities: readonly [number, number, number];
  /** Length of the unit. */
  minutes: number;
  context: Pick<ReversalContext, 'kind' | 'direction'>;
  /** Names of the current session and of its window. */
  session?: string;
  window?: string;
  /** The most specific first. */
  sources: readonly OddsSource[];
  total: number;
  hasRelease: boolean;
  /** The imported archive that they were counted in. */
  archiveCoverage?: ArchiveState;
}

/** The closed futures days that the daily bias was read from. Times are ISO texts unless said. */
export interface DailyBiasCoverage {
  start?: string;
  end?: string;
  /** Days known, and days that the bias needs. */
  available: number;
  lookback: number;
  archiveError?: string;
}

/** The bias of the closed futures days, or why there is none. */
export interface DailyBiasContext {
  bars: readonly Bar[];
  biasDirection?: number;
  /** The archive may still bring the missing days. */
  biasPending: boolean;
  /** French text. */
  biasError?: string;
  biasCoverage?: DailyBiasCoverage;
}

/** A projection as it is spoken; its picture carries the projection itself. */
export interface ForecastCue extends SpokenCue {
  visual: VisualCue & { forecast: JournalForecast };
}

/** The last closed candle of a unit and its trend as they are spoken. */
export interface TrendCue {
  /** Another one means that there is something new to say. */
  signature: string;
  /** Key of the unit, and its name as it is spoken. */
  frame: string;
  unit: string;
  direction?: number;
  trendText?: string;
  /** How trends like this one went on at the next bar; not beside a projection. */
  futureText?: string;
  /** The closed candle, then the trend. */
  pieces: readonly { text: string; visual?: VisualCue }[];
}

/** A BUY or a SELL that comparable bars of the past speak for. */
export interface StatisticalSignal {
  side: 'buy' | 'sell';
  /** The last moment of its bar. */
  time: number;
  entry: number;
  stop: number;
  target: number;
  /** French text: the levels, and how often the target came before the stop. */
  statsDetails: string;
}

/** What the statistics say of the horizon's leading unit in one pass. */
export interface PassStudy {
  /** The main unit; for the general horizon the one whose short reversal weighs most, else 15 minutes. */
  readonly key: string;
  readonly study: BiasStudy;
  /** The unit with the bars of the chart where the journal has none. */
  readonly row: JournalRow;
  /** Its closed bars, the archive's included. */
  readonly history: readonly Bar[];
  /** What followed trends like the present one; nothing while the study runs or without a trend. */
  readonly results?: ContinuationResults;
  /** The latest candles of one colour, the forming one included. */
  readonly streak?: CandleStreak;
  /** The colour of the forming one: 1, -1, or 0 for a doji; absent when none forms. */
  readonly formingSide?: number;
  /** The closed ones, and whether they ran too far. */
  readonly exhaustion: StreakReading;
  /** The closed candles ran too far, in either direction. */
  readonly extreme: boolean;
  /** The same, and the next candle still forms. */
  readonly currentExtreme: boolean;
  /** The words that stand in place of the plan's where the bias is shown or said. */
  readonly presentation?: Required<Pick<JournalPlan, 'label' | 'tone'>>;
  /** Only with fresh prices. */
  readonly forecast?: ForecastCue;
  /** The projection of another unit, when its length is known and there are cases; nothing without fresh prices. */
  forecastFor(row: JournalRow): ForecastCue | undefined;
  readonly trend?: TrendCue;
  readonly formingCandle?: SpokenCue;
  readonly volumeLevels: readonly UnitVolumeLevel[];
  readonly vwapCue?: SpokenCue;
  /** French text: how often a bias like this one turned at the next candle, or why that can't be told. */
  readonly reversal?: string;
  /** Not yet seen by the guards of the trade call. */
  readonly signal?: StatisticalSignal;
}
