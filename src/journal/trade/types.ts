import type { MarketState } from '../../feeds/types';
import type { UnitVolumeLevel } from '../../market-time/levels/unit-volume-levels';
import type { Bar } from '../../market-time/types';
import type { EntryConfluence, EntryRange } from '../outlook/types';
import type { DailyFibonacciReaction } from '../readings/daily-fibonacci';
import type { FastAverageExtension } from '../readings/fast-average-extension';
import type { ExitContext } from '../sizing/position-exit-context';
import type { JournalSizingInput, SizingReport } from '../sizing/types';
import type { ReadBiasStudy } from '../statistics/study-reader';
import type { ForecastCue, OutcomeSample, SessionOdds, StatisticalSignal } from '../statistics/types';
import type {
  ChartChoice,
  CueAverage,
  JournalForecast,
  JournalRow,
  PriceBounds,
  ProtectionLevel,
} from '../types';
import type { TradeFrame } from './durations';

/** 1 for a long, -1 for a short. */
export type TradeSide = 1 | -1;

/** One trade to study or to send. */
export interface TradeIdea {
  side: TradeSide;
  entry: number;
  stop: number;
  target: number;
  /** The longest time that it may be held. */
  durationMs: number;
  /** The time counts in whole trading days. */
  completeGlobexSessions?: boolean;
  orderType?: 'limit' | 'market';
  /** A market entry that was confirmed as immediate; false for any other prepared entry. */
  marketImmediate?: boolean;
  /** What chose its entry. */
  entryPolicy?: EntryOrderDecision;
  /** The stops of its pairs, the first one included. */
  stops?: readonly number[];
}

// Entry guards

/** The readings that may forbid a new entry; an absent one forbids nothing. */
export interface EntryReadings {
  confluence?: EntryConfluence;
  extension?: FastAverageExtension;
  reversal?: ReversalBlock;
  dailyFibonacci?: DailyFibonacciReaction;
  range?: EntryRange;
}

/** Why a side may not be entered now. */
export interface EntryBlock {
  allowed: false;
  code:
    | 'timeframe-confluence'
    | 'fast-average-extension'
    | 'opposing-reversal'
    | 'daily-fibonacci-reaction'
    | 'middle-range';
  /** Short French text for cards; the middle of a range without a unit has none. */
  label?: string;
  /** French sentence. */
  reason: string;
  /** The side that it blocks, where the reading names one. */
  side?: TradeSide;
}

/** A reversal against a side, followed by a strong push. */
export interface ReversalBlock extends EntryBlock {
  code: 'opposing-reversal';
  label: string;
  side: TradeSide;
  /** The price that ends the block. */
  invalidation: number;
  /** The pushing candle is still forming. */
  pending: boolean;
}

/** Whether a side may be entered at a price. An allowed entry has a reason only as an exception in a range. */
export type EntryGuardResult = EntryBlock | { allowed: true; reason?: string };

/**
 * What the last pass knew about entries, kept until an order is prepared. It has no confluence and no over-extension:
 * both belong to the moment of the analysis.
 */
export interface JournalEntrySnapshot extends Omit<EntryReadings, 'confluence' | 'extension'> {
  state: MarketState;
  asOf: number;
  /** The quote was live. */
  live: boolean;
  forecast?: JournalForecast;
  fastEntry?: FastAverageEntryReading;
  confirmation?: EntryConfirmation;
  supports: readonly EntryLevel[];
  resistances: readonly EntryLevel[];
  /** The last three closed bars of the trade unit. */
  wicks: readonly Bar[];
}

// Order of an entry

/** A price at which a limit order may wait. */
export interface EntryLevel {
  price: number;
  name?: string;
  /** How often it was tested. */
  count?: number;
  time?: number;
  asOf?: number;
  endTime?: number;
  expiresAt?: number;
}

/** A trigger that asks for an entry at once. */
export interface EntryConfirmation {
  confirmed: boolean;
  requiresImmediate: boolean;
  side: number;
  triggerPrice: number;
  time: number;
  frameMs?: number;
  /** A break of price and volume that was confirmed on a close, and the level that it broke. */
  kind?: 'confirmed-breakout';
  level?: number;
}

/** What an entry rests on. */
export interface EntryReference {
  kind:
    | 'fast-average-zone'
    | 'support'
    | 'resistance'
    | 'recent-lower-wick'
    | 'recent-upper-wick'
    | 'confirmed-breakout'
    | 'confirmed-immediate-trigger';
  /** The price itself, and for a limit the tick price made of it. */
  price: number;
  entry?: number;
  zone?: PriceBounds;
  name?: string;
  count?: number;
  time?: number;
}

/** The forecast that an entry was compared with. */
export interface ForecastContext {
  asOf: number;
  horizonMs: number;
  tradeHorizonMs: number;
  /** Both look equally far ahead. */
  comparable: boolean;
  sampleSize?: number;
}

/** A likely scenario against an entry. */
export interface ForecastConflict extends Pick<ForecastContext, 'asOf' | 'horizonMs' | 'comparable'> {
  kind: 'continuation' | 'correction' | 'reversal';
  direction: number;
  frequency: number;
  sampleSize: number;
}

interface EntryDecisionFacts {
  action?: 'buy' | 'sell';
  /** French text. */
  reason: string;
  forecastContext?: ForecastContext;
  forecastConflict?: ForecastConflict;
}

/** No entry for now. */
export interface EntryWait extends EntryDecisionFacts {
  allowed: false;
  conditional: true;
  marketImmediate: false;
  /** The price ran too far from the fast averages. */
  code?: 'extended-pullback';
  orderType?: undefined;
  entry?: undefined;
  reference?: undefined;
  invalidationPrice?: undefined;
}

/** An entry price, and how to get there. It permits no order: that is for the guards to say. */
export interface EntryOrder extends EntryDecisionFacts {
  allowed: true;
  action: 'buy' | 'sell';
  orderType: 'limit' | 'market';
  entry: number;
  /** False for a market entry only. */
  conditional: boolean;
  marketImmediate: boolean;
  reference: EntryReference;
  /** Beyond this price the entry has lost its premise. */
  invalidationPrice?: number;
}

/** How a side may be entered. */
export type EntryOrderDecision = EntryWait | EntryOrder;

// Pullbacks on the fast averages

interface FastAverageSearch {
  /** A strong trend is there to look for a pullback in. */
  active: boolean;
  side?: TradeSide;
  /** The fast averages at the last closed bar. */
  averages: readonly CueAverage[];
  /** French sentences. */
  reasons: readonly string[];
  text: string;
  /** No success rate belongs to this search. */
  calibrated: false;
}

/** Why no pullback can be looked for. */
export interface FastAverageUnavailable extends FastAverageSearch {
  available: false;
  state: 'inactive' | 'unavailable';
  candidate?: undefined;
  rejectionConfirmed?: undefined;
}

/** The conditional entry after a pullback that was rejected on a close. It is no order. */
export interface FastAverageCandidate {
  side: TradeSide;
  entry: number;
  triggerPrice: number;
  triggerReached: boolean;
  /** Start and end of the bar that rejected the zone. */
  referenceTime: number;
  confirmedAt: number;
}

/** Where the price stands towards the zone of EMA and SMA 9 and 10 in a strong trend. */
export interface FastAverageEntry extends FastAverageSearch {
  available: true;
  side: TradeSide;
  state: 'broken' | 'misaligned' | 'extended' | 'confirmed' | 'approach' | 'waiting';
  asOf: number;
  frameMs: number;
  atr: number;
  /** EMA and SMA 20, with their change since the bar before. */
  trendAverages: readonly (CueAverage & { slope: number })[];
  aligned20: boolean;
  /** The band of the fast averages at the last closed bar, and at the bar before: the one that it tested. */
  zone: PriceBounds;
  testedZone: PriceBounds;
  buffer: number;
  nearDistance: number;
  extensionDistance: number;
  /** From the zone to the price, in the trade's direction. */
  distance: number;
  priorAligned: boolean;
  touched: boolean;
  rejectionConfirmed: boolean;
  /** The last closed bar, and its end when it confirms the rejection. */
  bar: Bar;
  confirmedAt?: number;
  /** Continuous closed bars that were read. */
  count: number;
  speech: string;
  candidate?: FastAverageCandidate;
}

export type FastAverageEntryReading = FastAverageEntry | FastAverageUnavailable;

// Setups

/** The structural setup that the last closed bar shows. */
export interface JournalSetup {
  side: 'buy' | 'sell';
  setupLabel: string;
  /** The price that it rests on. */
  level: number;
  /** Just before the end of its bar. */
  time: number;
  /** The averages of a pullback. */
  averages?: readonly CueAverage[];
}

// Stops and targets

/** A target that the trader chose in place of the computed one. */
export interface ManualTarget {
  value: number;
  unit: 'points' | 'percent' | 'usd' | 'price';
}

/** The trader's targets for one instrument. */
export interface JournalTargets {
  long?: ManualTarget;
  short?: ManualTarget;
}

/** How well a chosen target fits the market and the risk. */
export interface TargetFit {
  /** From 0 to 25. */
  score: number;
  ratio: number;
  /** In points: to the target, and the favourable move to expect meanwhile. */
  distance: number;
  reference: number;
  /** The target lies beyond that move. */
  distant: boolean;
  belowRatio: boolean;
  /** The move was measured on past windows. */
  empirical: boolean;
  afterCosts: boolean;
  /** French text. */
  detail: string;
}

/** How often past windows reached a level. It doesn't tell whether the target came before the stop. */
export interface TouchFrequency {
  wins: number;
  n: number;
  frequency: number;
  lower: number;
  upper: number;
}

/** One of the three targets or the three stops of a projection. */
export interface TradeLevel {
  /** "TP 1" to "TP 3" and "SL 1" to "SL 3". */
  tag: string;
  kind: 'target' | 'stop';
  /** The pair that it belongs to, from 1. */
  index: number;
  price: number;
  /** Points from the entry. */
  distance: number;
  probTouch?: TouchFrequency;
  meetsRewardRisk: boolean;
}

/** Why no target reaches the wanted reward for its risk. Distances are in points, sources are French. */
export interface RewardRiskShortfall {
  best: number;
  required: number;
  stopDistance: number;
  targetDistance: number;
  stopSource: string;
  targetSource: string;
}

/** The recent extreme behind which the stop stands. */
export interface WickBoundary {
  count: number;
  lastTime: number;
  anchor: number;
  bufferPoints: number;
}

/** How far the market moved in past windows of the same length. Quantiles are in ATR, keyed "p50". */
export interface ExcursionReading {
  available: boolean;
  n: number;
  reason?: string;
  quantilesATR?: { mfe: Readonly<Record<string, number>>; mae: Readonly<Record<string, number>> };
  probTouchTP?: readonly TouchFrequency[];
  probTouchSL?: readonly TouchFrequency[];
}

/** What the levels were made from. */
export interface LevelBasis {
  method: 'historical-atr-wick' | 'atr-wick-horizon-heuristic';
  description: string;
  /** The wanted reward for one of risk, and what the first pair gives. */
  rewardRisk: number;
  actualRewardRisk?: number;
  rewardRiskMet?: boolean;
  targetLimit?: number;
  manualTarget?: ManualTarget;
}

interface LevelFacts {
  /** French text: the failure, or the quality of the levels. */
  reason: string;
  horizonMs?: number;
  frameMs?: number;
  asOf?: number;
  wick?: WickBoundary;
  volatility?: ExcursionReading;
  basis?: LevelBasis;
}

/** Three targets and three stops for an entry. */
export interface ReadyLevels extends LevelFacts {
  ready: true;
  side: TradeSide;
  entry: number;
  /** The first pair. */
  stop: number;
  target: number;
  /** The targets, then the stops. */
  levels: readonly TradeLevel[];
  atr: number;
  horizonMs: number;
  frameMs: number;
  asOf: number;
  wick: WickBoundary;
  volatility: ExcursionReading;
  basis: LevelBasis;
}

/** Why an entry gets no levels. */
export interface RefusedLevels extends LevelFacts {
  ready: false;
  side?: TradeSide;
  entry?: number;
  atr?: number;
  rewardRiskShortfall?: RewardRiskShortfall;
}

/** The levels of an entry for some horizon, from the closed bars of one unit. */
export type AdaptiveLevels = ReadyLevels | RefusedLevels;

interface ProjectedUnit {
  /** Key of the trade unit, and its length. */
  frame: string;
  barMinutes?: number;
}

/** Stops and targets for an entry. */
export interface ReadyProjection extends ReadyLevels, ProjectedUnit {
  /** The closed bars that it was read from, and the trade that it makes. */
  bars?: readonly Bar[];
  idea?: TradeIdea;
}

/** Why an entry gets no stop and no target. */
export interface RefusedProjection extends RefusedLevels, ProjectedUnit {
  idea?: undefined;
}

/** The levels of an entry for the duration that the trader chose. */
export type TradeLevelProjection = ReadyProjection | RefusedProjection;

// Trade call and grades

/** A side whose scenario can be graded. */
export interface GradeCandidate {
  side: TradeSide;
  idea: TradeIdea;
  /** Made before for the journal's own idea; without one it is still to be sized. */
  report?: SizingReport;
  sample?: OutcomeSample;
  /** The sample is still being counted. */
  pending: boolean;
  /** Moved to a better limit entry. */
  repositioned?: boolean;
  rewardRisk: number;
  /** Only with a target of the trader. */
  objectiveFit?: TargetFit;
  objectiveProjection?: TradeLevelProjection;
  tradeType?: string;
}

/** A side that can't be graded yet. */
export interface WaitingCandidate {
  side: TradeSide;
  idea?: undefined;
  /** French texts. */
  status: string;
  reason: string;
  /** Closed bars are missing. */
  awaitingBars: boolean;
  rewardRiskShortfall?: RewardRiskShortfall;
}

/** A stop or a target as the trade call says and shows it. */
export interface DecisionLevel extends ProtectionLevel {
  kind: 'target' | 'stop';
  /** The usual time until it is reached, as it is spoken. */
  delay?: string;
}

/** How many contracts a trade may have in the selected account. */
export interface TradeSize {
  /** Absent when it can't be told; 0 when the risk of one contract is too much. */
  suggested?: number;
  /** The account that it was computed for. */
  key?: string;
  /** It rests on something unconfirmed: the trader must check it before an order. */
  conditional?: boolean;
}

/** The journal's trade call. */
export interface VoiceDecision {
  side: 'buy' | 'sell';
  entry: number;
  stop: number;
  target: number;
  durationMs: number;
  orderType: 'limit' | 'market';
  marketImmediate: boolean;
  conditional: boolean;
  entryPolicy: EntryOrder;
  levelAnalysis: ReadyProjection;
  levels: readonly DecisionLevel[];
  /** The duration as it is spoken. */
  window: string;
  atr: number;
  /** Key of the trade unit. */
  atrFrame: string;
  cases?: number;
  /** Share of the entered trades of the sample that reached their target. */
  winRate?: number;
  sample?: OutcomeSample;
  /** The same when it comes from the archive. */
  history?: OutcomeSample;
  historyPending: boolean;
  rewardRisk: number;
  sizing?: TradeSize;
  /** It trades the rejection of a range's bound. */
  rangeTrade: boolean;
  setupLabel?: string;
}

/** An entry that was shown and is followed until it ends. It never changes: each step makes another. */
export interface TrackedJournalEntry {
  /** The contract and the settings that it was made with. */
  scope: string;
  /** The signal that it came from. */
  key: string;
  side: TradeSide;
  entry: number;
  stop: number;
  target: number;
  invalidationPrice?: number;
  orderType: 'limit' | 'market';
  /** The latest analysis confirmed the order at the same price. */
  confirmed: boolean;
  seenAt: number;
  expiresAt: number;
  /** It ended: kept so that the same signal isn't taken again. */
  retired: boolean;
}

// What a pass knows of the trade call

/** A buy or a sell that the chart marks at its bar. */
export interface SignalMark {
  side: 'buy' | 'sell';
  time: number;
  /** A setup without statistics has none. */
  entry?: number;
  stop?: number;
  target?: number;
  quantity?: number;
  /** It closes the opposite position or adds to the one that is open; else it opens one. */
  action?: 'close' | 'reinforce';
  /** Minutes. */
  horizon?: number;
  /** An automation proposes it. */
  proposal?: boolean;
  /** A named setup that no statistics speak for. */
  setupOnly?: boolean;
  setupLabel?: string;
}

/** The setup of the last closed bar as a signal: with the levels and the figures of the statistics where both agree. */
export interface NamedSignal extends SignalMark, Partial<Pick<StatisticalSignal, 'statsDetails'>> {
  setupLabel: string;
  /** The price that the setup rests on. */
  level: number;
}

/** The position that is held in the shown contract. */
export interface OpenPosition {
  side: TradeSide;
  entry: number;
  quantity: number;
}

/** Reads the bias study of a unit for a trade that spans some of its bars. */
export type ReadTradeStudy = (
  key: string,
  bars: readonly Bar[],
  extraBars?: number,
) => ReturnType<ReadBiasStudy>;

/** The unit that real-time speech follows, only while its quote is fresh. */
export interface RealtimeTrade {
  row: JournalRow;
  volumes: readonly UnitVolumeLevel[];
  fast?: FastAverageEntryReading;
  forecast?: ForecastCue;
  odds?: SessionOdds;
  /** Prices below and above the quote that a limit entry may wait for. */
  supports: readonly EntryLevel[];
  resistances: readonly EntryLevel[];
}

/**
 * The trade call of one pass and everything that it was made from. `decision` isn't the last word: size, account rules
 * and scenario cards judge it next, and only what they leave may be said, drawn or offered.
 */
export interface PassTrade {
  /** The unit in which the trade is timed, with its closed bars. */
  readonly execution: TradeFrame & { readonly bars: readonly Bar[] };
  /** 0 for a trade of the day while the futures session is closed. */
  readonly durationMs: number;
  readonly rewardRisk: number;
  readonly targets: JournalTargets;
  /** The unit of the setup. */
  readonly setupFrame: string;
  readonly setupRow: JournalRow;
  readonly entry: EntryReadings;
  /** The daily Fibonacci reaction as an argument. */
  readonly fibonacci?: ChartChoice;
  /** What the last closed bar shows, and the same when an entry is allowed on its side. */
  readonly setup?: JournalSetup;
  readonly validated?: JournalSetup;
  /** The statistical signal, unless a guard forbids its entry. */
  readonly signal?: StatisticalSignal;
  readonly namedSignal?: NamedSignal;
  readonly fastEntry?: FastAverageEntryReading;
  readonly confirmation?: EntryConfirmation;
  readonly supports: readonly EntryLevel[];
  readonly resistances: readonly EntryLevel[];
  /** The projection that entries are compared with. */
  readonly forecast?: ForecastCue;
  readonly decision?: VoiceDecision;
  readonly policy?: EntryOrderDecision;
  readonly levels?: TradeLevelProjection;
  /** The guard that stopped the call, with the side that was asked for; in a range that is both. */
  readonly blocked?: EntryBlock;
  /** French text: why there is no call. */
  readonly message?: string;
  /** French text: why an entry in the middle of a range is allowed after all. */
  readonly rangeReason?: string;
  /** All that a sizing report of this pass starts from; the trader's sizing settings are still to be added. */
  readonly sizing: JournalSizingInput;
  /** What the selected account allows for the idea of the call, also when that is nothing. */
  readonly size?: TradeSize;
  /** The outcomes of past trades like it are still being counted. */
  readonly historyPending: boolean;
  /** The trade to size: that of the call, else the one that its levels would make. */
  readonly idea?: TradeIdea;
  /** By side, what a target of the trader gives; only while its dialog is open. */
  readonly previews: Readonly<Partial<Record<TradeSide, TradeLevelProjection>>>;
  readonly position?: OpenPosition;
  /** Whether the market speaks for leaving it. */
  readonly exit?: ExitContext;
  readonly realtime?: RealtimeTrade;
  /** Reads each study once in this pass. */
  readonly readStudy: ReadTradeStudy;
}

declare module '../pass/record' {
  interface OptionalGroups {
    trade: PassTrade;
  }
}
