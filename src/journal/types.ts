import type { CandlestickPattern } from '../chart/detectors/candlestick-patterns';
import type { ChartPattern } from '../chart/detectors/chart-pattern-analysis';
import type { TrendAnchor } from '../chart/detectors/chart-trends';
import type { PriceChannel, TestedLevel } from '../chart/indicators/chart-price-indicators';
import type { DrawnCandlestick, DrawnFigure } from '../chart/layers/figures';
import type { RollingWindow } from '../market-time/candles/journal-window';
import type { PriceField } from '../market-time/candles/price-rows';
import type { BollingerBands } from '../market-time/indicators/oscillators';
import type { RegressionLine } from '../market-time/indicators/regression';
import type { ElliottCount, SqueezeReading } from '../market-time/indicators/wave-squeeze';
import type { MarketStructure } from '../market-time/structure/patterns';
import type { RsiDivergence } from '../market-time/structure/rsi-divergence';
import type { Bar, BarSeries } from '../market-time/types';
import type { NqStudyEvidence } from '../recognition/study/types';
import type { MarketConfirmation, MarketIndexReading } from './adjustments/types';
import type { CheckedSize } from './grades/types';
import type { Highlight, RecapUnit } from './outlook/types';
import type { AverageCrossing } from './readings/average-crossings';
import type { CandleSequence } from './readings/candle-sequence';
import type { CandleReading } from './readings/candle-trend';
import type { ExtremesReading } from './readings/extremes';
import type { FailedExtremeSignal } from './readings/failed-extremes';
import type { FibonacciContext } from './readings/fibonacci-retracement';
import type { PriceLevelReading } from './readings/price-levels';
import type { RangeReentry } from './readings/range-reentries';
import type { RegimeShift } from './readings/regime';
import type { ReversalContext } from './readings/reversal-context';
import type { SetupHistory, SetupReading } from './readings/setups';
import type { MarketStretch } from './readings/stretch';
import type { SwingBreakReading } from './readings/swing-breaks';
import type { TrendLineReading } from './readings/trend-lines';
import type { OpeningGapReading, OpeningTestChoice, SessionBiasReading } from './session/types';

/** The bars of a unit as the journal reads them: a series of the feed, of a replay or a derived one. */
export interface JournalSource
  extends Partial<
    Pick<
      BarSeries,
      | 'current'
      | 'partial'
      | 'incomplete'
      | 'lastTradeTime'
      | 'sessionMinutes'
      | 'indicatorHistory'
      | 'revision'
    >
  > {
  /** Closed bars in rising time; a replay may hold bars beyond its clock. */
  closed: readonly Bar[];
  /** False once the forming bar no longer follows the market. */
  inProgress?: boolean;
  /** The account of a window that slides with the clock. */
  rollingWindow?: RollingWindow;
}

/** Where the bars of a unit end. */
export interface UnitWindow {
  intervalMs: number;
  endFor(bar: Bar): number;
  /** The last closed bar. */
  last?: Bar;
  /** The forming bar slides with the clock: it may end exactly now. */
  rolling: boolean;
}

/** The weight of each unit in a horizon, in whole per cents that add up to 100. */
export type UnitWeights = Readonly<Record<string, number>>;

/** How a short reversal is recognised and how much it counts. */
export interface ReversalSettings {
  enabled: boolean;
  /** Longest unit on which a reversal is read, in minutes. */
  maxMinutes: number;
  /** Factor of the unit's weight while its reversal is active. */
  multiplier: number;
  /** Least body in per cent of the range, and least range and volume as multiples of the usual ones. */
  bodyPercent: number;
  rangeRatio: number;
  volumeRatio: number;
}

/** How many points of bias each kind of news may move. */
export interface NewsWeights {
  enabled: boolean;
  majorMacro: number;
  otherMacro: number;
  topEarnings: number;
  otherEarnings: number;
  analyst: number;
  headlines: number;
  maxAdjustment: number;
}

/** How many points of bias each named session may move. */
export interface SessionWeights {
  enabled: boolean;
  limits: Readonly<Record<string, number>>;
}

/** The trader's weighting of the bias. */
export interface BiasWeights {
  /** By horizon key. */
  horizons: Readonly<Record<string, UnitWeights>>;
  /** By technical factor, in whole per cents that add up to 100. */
  technical: Readonly<Record<string, number>>;
  reversal: Readonly<ReversalSettings>;
  news: Readonly<NewsWeights>;
  sessions: Readonly<SessionWeights>;
}

/** The weighting with what the readings need beside it. */
export interface JournalSettings extends BiasWeights {
  tickSize?: number;
  /** Wave indicators that the trader switched off are false. */
  waveIndicators?: { elliott?: boolean; squeeze?: boolean };
}

/** The highest and the lowest price of a range. */
export interface PriceBounds {
  high: number;
  low: number;
}

/** The value of a simple average at the last closed bar. */
export interface SimpleAverage {
  family: 'SMA';
  label: string;
  price: number;
  length: number;
  field: PriceField;
}

/** Everything that the closed bars of a unit say, read once until another bar closes. */
export interface HistoryAnalysis {
  /** Bars before the judged one that make its usual range and volume, at most 50. */
  baseline: number;
  range?: number;
  volume?: number;
  smas: readonly SimpleAverage[];
  /** Exponential averages of the close by length, at the last closed bar and at the one before. */
  emas: ReadonlyMap<number, number>;
  previousEmas: ReadonlyMap<number, number>;
  structure: MarketStructure;
  rangeBounds?: PriceBounds;
  regression: RegressionLine | null;
  structureFailures: readonly FailedExtremeSignal[];
  trendAnchors: readonly TrendAnchor[];
  patterns: readonly ChartPattern[];
  candlesticks: readonly CandlestickPattern[];
  previousRsiSide?: number;
  rsiDivergences: readonly RsiDivergence[];
  elliott?: ElliottCount;
  squeeze?: SqueezeReading;
  setupHistory: SetupHistory;
  channel: PriceChannel | null;
  testedLevels: readonly TestedLevel[];
  /** RSI and Bollinger bands of the closed bars. */
  closedRsi: number | null;
  closedBands: BollingerBands | null;
}

/** The vote of each technical factor, from -1 to 1; a factor that says nothing is absent. */
export interface TechnicalVotes {
  regression?: number;
  sma?: number;
  structure?: number;
  ema?: number;
  trendLines?: number;
  bos?: number;
  choch?: number;
  sweep?: number;
  orderBlock?: number;
  retest?: number;
  pattern?: number;
  fvg?: number;
  ifvg?: number;
  rsi?: number;
  bollinger?: number;
  candle?: number;
  /** Chooses the setup to talk about; it has no weight. */
  setup?: number;
  candlestick?: number;
  fibonacci?: number;
  vwap?: number;
}

/** How strongly the technical factors of a unit agree. */
export type VoteStrength = 'faible' | 'normale' | 'forte';

/** How strong the bias of a horizon is. */
export type BiasStrength = 'weak' | 'normal' | 'strong';

/** What the forming candle changes in the vote of the closed ones. */
export interface CandlePressure {
  closed: number;
  live: number;
  /** The forming candle's part of the vote, at most a half. */
  share: number;
  currentOnly: boolean;
  combined: number;
  /** The unit's direction by its closed candles alone. */
  confirmedDirection?: number;
  scoreDelta: number;
}

/** The average price of the session and the side on which the price stands. */
export interface SessionVwapReading {
  price: number;
  start: number;
  /** End of the last minute included. */
  time: number;
  label: string;
  distance: number;
  direction: number;
}

/** A price that the journal names. */
export interface JournalLevel {
  price: number;
  label: string;
  family?: string;
  /** Key and name of the unit that it comes from. */
  key?: string;
  frame?: string;
}

/**
 * The journal's reading of one unit at a price and a time. What a unit can't tell is absent; without a direction it has
 * no vote, with 0 it stands in a range.
 */
export interface JournalRow {
  key: string;
  label: string;
  /** The forming bar, else the last closed one. */
  bar?: Bar;
  trend?: string;
  direction?: number;
  strength?: VoteStrength;
  /** The direction that an active break of regime replaced. */
  rawDirection?: number;
  regimeShift?: RegimeShift;
  biasVotes?: TechnicalVotes;
  smaVote?: number;
  candlePressure?: CandlePressure;
  /** The price at which the unit was read. */
  reference?: number;
  range?: number;
  rangeBounds?: PriceBounds;
  baseline?: number;
  regression?: RegressionLine | null;
  structure?: MarketStructure;
  levels: readonly JournalLevel[];
  averageSource?: { closed: readonly Bar[]; current?: Bar };
  averageCrossings?: readonly AverageCrossing[];
  sessionVwap?: SessionVwapReading;
  structureFailures?: readonly FailedExtremeSignal[];
  swingBreaks?: readonly SwingBreakReading[];
  rangeReentries?: readonly RangeReentry[];
  candleSequence?: CandleSequence;
  fibonacciContext?: FibonacciContext;
  /** What the last closed bar made of the trend before it, and the same where it is an active reversal. */
  recentContext?: ReversalContext;
  shortReversal?: ReversalContext;
  formingReversal?: ReversalContext;
  trendLines?: TrendLineReading;
  priceLevels?: PriceLevelReading;
  patterns?: readonly ChartPattern[];
  /** There are enough closed bars for a chart figure. */
  patternHistoryReady?: boolean;
  /** The candlestick patterns that speak for a side now, and all of them. */
  candlestickSignals?: readonly CandlestickPattern[];
  candlesticks?: readonly CandlestickPattern[];
  elliott?: ElliottCount;
  squeeze?: SqueezeReading;
  setups?: SetupReading;
  rsiDivergences?: readonly RsiDivergence[];
  rsiDivergenceReady?: boolean;
  extremes?: ExtremesReading;
  candle?: CandleReading;
  volume?: number;
  /** Range and volume of the bar as multiples of the usual ones. */
  rangeRatio?: number;
  volumeRatio?: number;
  rollingWindow?: RollingWindow;
  partial?: true;
  /** Set by the journal panel, with the row of the next longer unit. */
  stretch?: MarketStretch;
  stretchHigher?: JournalRow;
  /** Where the price stands in the bar's range, on the rows of the long sliding units. */
  position?: number;
}

/** What a unit counts in its horizon right now. */
export interface WeightedUnit {
  /** The trader's weight of the unit. */
  baseWeight: number;
  /** The same after its reversal, its break of regime or its forming candle. */
  weight: number;
  direction?: number;
  /** The active reversal and the active break of regime. */
  reversal?: ReversalContext;
  regimeShift?: RegimeShift;
}

/** One unit of a horizon's consensus. */
export interface ConsensusUnit extends WeightedUnit {
  key: string;
  label: string;
  row?: JournalRow;
  /** Its share of the weight of all units that have a direction. */
  effective?: number;
}

/** The strongest recent reversal or exhaustion of a horizon, with the unit that shows it. */
export type RecentReading = ReversalContext & { key: string; label: string; argument?: ChartChoice };

/** A stop or a target that goes with a bias. */
export interface PlanLevel {
  price: number;
  label: string;
  /** No level was near: the price is a distance from the entry. */
  projected?: boolean;
}

/**
 * The bias of one horizon. Every step of the outlook makes a new plan with fields of its own; a field of a step that had
 * nothing to say is absent.
 */
export interface JournalPlan {
  label?: string;
  /** "neutral", or the side and the strength: "bull-strong". */
  tone?: string;
  /** 0 for a range or a shared bias; absent when the history is too short. */
  direction?: number;
  strength?: BiasStrength;
  consensus?: { units: readonly ConsensusUnit[]; available: number; aligned?: number };
  recent?: RecentReading;
  technicalAgreement?: number;
  context?: string;
  typicalRange?: number;
  entryLevels?: readonly number[];
  sl?: PlanLevel;
  tp?: PlanLevel;
  range?: PriceBounds & { key?: string; label?: string; positionSide?: number; location?: number };
  /** The break of regime that leads the horizon, and what the plan said before it. */
  regimeShift?: RegimeShift;
  regimeMessage?: string;
  regimeConflict?: boolean;
  baseDirection?: number;
  baseLabel?: string;
  argumentsFound?: readonly ChartChoice[];

  /** The units of the general horizon with their arguments; only a general plan has them. */
  recap?: readonly RecapUnit[];
  highlights?: readonly Highlight[];
  /** The leading argument, then the best opposing one. */
  brief?: readonly ChartChoice[];
  /** Why there is no bias. */
  reason?: string;
  regimeArgument?: ChartChoice;

  /** What the steps after the outlook read, in their order. */
  sessionBias?: SessionBiasReading & { score?: number };
  newsAdjusted?: true;
  marketConfirmation?: MarketConfirmation;
  openingTests?: readonly OpeningTestChoice[];
  /** What the options say, and by how many points they moved the score. */
  optionsContext?: { text: string; speech: string; direction: number; contribution: number };
  /** The score after the options. */
  optionsScore?: number;
  marketIndexBias?: MarketIndexReading & { score?: number };
  /** The opening gap while it is being filled. */
  openingGap?: OpeningGapReading;
  nqStudy?: NqStudyEvidence;
}

/** One argument of the journal, as its lists show it and its voice says it. */
export interface ChartChoice {
  /** Its identity within a list. */
  key: string;
  text?: string;
  /** What the chart shows of it; a function where the picture is costly. */
  visual?: VisualCue | (() => VisualCue | undefined);
  /** The side that it speaks for. */
  direction?: number;
  speech?: string;
  /** A line that sums up weights. */
  summary?: boolean;
  candleAlignment?: CandleAlignment;
  levelType?: string;
  kind?: string;
  /** The family of a setup. */
  concept?: string;
  audioSection?: string;
  /** The technical factors and the unit that it argues with. */
  argument?: { factors: readonly string[]; frame?: string };
  /** Time of the event that it tells. */
  time?: number;
  provisional?: boolean;
  /** Worth being spoken. */
  available?: boolean;
  /** Changes when there is something new to announce. */
  signature?: string;
  /** Orders it among arguments of its kind. */
  weight?: number;
}

/** Whether a candle goes with the rising or with the falling trend of its unit. */
export type CandleAlignment = 'bull' | 'bear';

/** A horizontal price line of a cue, from its start or the left edge to its end or the right edge. */
export interface CueLine {
  price: number;
  label?: string;
  /** "#" and six hexadecimal digits. */
  color?: string;
  time?: number;
  end?: number;
  /** Short text of the price axis. */
  tag?: string;
  /** "recognition-target" stands on the price axis instead of the plot. */
  kind?: string;
  family?: string;
  name?: string;
}

/** A band of prices of a cue, from its start or the left edge to the right edge. */
export interface CueZone extends PriceBounds {
  time?: number;
  bullish?: boolean;
}

/** A moving average of a cue, drawn from the cue's `source`. */
export interface CueAverage {
  family: 'SMA' | 'EMA';
  length: number;
  price: number;
}

/** A swing that a cue names. */
export interface CuePivot {
  label?: string;
  price: number;
  time: number;
  field?: 'h' | 'l';
}

/** A stop or target guide; `tag` begins with "TP" or "SL". */
export interface ProtectionLevel {
  tag: string;
  price: number;
  /** Signed distance from the entry, as it is spoken and as it is written. */
  distance?: string;
  distanceLabel?: string;
  /** From 0 to 1. */
  probability?: number;
  probabilityLabel?: string;
  delayLabel?: string;
}

/** The grade of a setup as its badge shows it. */
export interface SetupGradeCue {
  grade: string;
  side: 1 | -1;
  entry: number;
  frame?: string;
  label?: string;
  time: number;
  setupId: string;
  accessibleLabel: string;
}

/** The proposed trade as the chart shows it. */
export interface DecisionCue {
  side: 'buy' | 'sell';
  time?: number;
  entry: number;
  stop: number;
  target: number;
  orderType?: 'market' | 'limit';
  marketImmediate?: boolean;
  levels?: readonly ProtectionLevel[];
  setupLabel?: string;
  sizing?: CheckedSize;
  /** Beyond this price the entry has lost its premise. */
  entryPolicy?: { invalidationPrice?: number };
  durationMs?: number;
}

/** An operation that the automation proposes. A closing has neither a stop nor a target. */
export interface ProposalCue extends Pick<DecisionCue, 'side' | 'time' | 'entry'> {
  stop?: number;
  target?: number;
  quantity?: number;
  action?: 'close' | 'reinforce';
  /** Minutes. */
  horizon?: number;
}

/** One way in which the market may go on; `frequency` runs from 0 to 1. */
export interface ForecastScenario {
  key: 'continuation' | 'correction' | 'reversal' | 'other';
  label: string;
  direction: number;
  color?: string;
  frequency?: number;
  text?: string;
}

/** The projection of a unit over its next bars. */
export interface JournalForecast {
  key: string;
  /** The price from which the paths start. */
  anchor: number;
  /** Prices bar by bar of the low, the central and the high path. */
  paths?: readonly (readonly number[])[];
  touchProbabilities?: readonly { price: number; total: number; probability?: number }[];
  scenarios?: readonly ForecastScenario[];
  sampleSize: number;
  direction: number;
  horizonMs: number;
  asOf: number;
  closedAt: number;
  summary?: string;
  potSummary?: string;
  coverage?: string;
  /** First and last date of the archive that it was counted on. */
  archiveCoverage?: readonly [string, string];
  title?: string;
}

/** A forecast of the chart recognition, as far as a cue needs it. */
export interface RecognitionCue {
  frame: string;
  asOf: number;
  /** Minutes. */
  horizon: number;
  direction?: number;
}

/** A session band of the chart; nothing after `asOf` is shown. */
export interface SessionFocus {
  label: string;
  start: number;
  end: number;
  asOf: number;
  color?: string;
  overlays?: readonly SessionFocus[];
}

/**
 * What the chart shows while an item of the journal is spoken, selected or clicked. Whoever draws it draws every field
 * that is there.
 */
export interface VisualCue {
  title?: string;
  /** Key of the unit whose candles and averages it speaks of, and the name that is shown. */
  frame?: string;
  unit?: string;
  /** Explanations below the chart. */
  summary?: readonly string[];

  lines?: readonly CueLine[];
  zone?: CueZone;
  candle?: Bar;
  /** Several candles, in place of `candle`. */
  candles?: readonly Pick<Bar, 'time' | 'endTime' | 'h' | 'l'>[];
  candleAlignment?: CandleAlignment;
  candlestick?: DrawnCandlestick;
  pattern?: DrawnFigure;
  /** Draws the figure as a guide with this label. */
  patternLabel?: string;

  averages?: readonly CueAverage[];
  /** The bars from which the averages are drawn. */
  source?: { closed: readonly Bar[]; current?: Bar };
  regression?: RegressionLine | null;
  /** The forming bar, up to which the regression is projected. */
  current?: Bar;
  pivots?: readonly CuePivot[];
  trends?: readonly (TrendAnchor & { level?: number; next?: number })[];
  rsiDivergence?: Pick<RsiDivergence, 'kind' | 'direction' | 'field' | 'first' | 'last'>;
  /** Stands in place of the chart's own line of that unit. */
  vwap?: {
    frame: { key: string; label: string };
    points: readonly { time: number; availableAt: number; price: number }[];
  };

  decision?: DecisionCue;
  /** Drawn like a decision. */
  proposal?: ProposalCue;
  protectionLevels?: readonly ProtectionLevel[];
  setupGrade?: SetupGradeCue;

  forecast?: JournalForecast;
  /** The forecast that the chart must prefer meanwhile. */
  forecastKind?: 'pot' | 'recognition';
  recognitionForecast?: RecognitionCue;
  sessionFocus?: SessionFocus;

  /** The price scale must hold its prices. */
  fitLevels?: boolean;
  /** The trader chose it: the price scale holds its prices, too. */
  manual?: boolean;
  weightLabel?: string;
  /** Cues drawn together with this one. */
  layers?: readonly VisualCue[];
  /** A caption for a reason that has no picture. */
  argumentCaption?: { label: string; side: number; time: number };
}

/** Shows a cue on the chart, or none; `reveal` brings the chart back to its live end. */
export type ShowOnChart = (cue: VisualCue | undefined, reveal: boolean) => void;
