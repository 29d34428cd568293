import type { JournalPriceImpulse } from '../arguments/texts';
import type { ConsensusTimeframe } from '../outlook/types';
import type { GradeCap, GradeComponent, SizingProbability, SizingReport } from '../sizing/types';
import type {
  EntryBlock,
  EntryReference,
  RewardRiskShortfall,
  TargetFit,
  TradeIdea,
  TradeLevelProjection,
  TradeSide,
  TradeSize,
  VoiceDecision,
} from '../trade/types';

declare module '../pass/record' {
  interface OptionalGroups {
    grades: PassGrades;
  }
}

/** What the size, the account's rule and the cards say of the journal's trade call. */
export interface PassGrades {
  /** Both scenarios with the verdict; only while somebody wants the comparison. */
  summary?: TradeGradeSummary;
  /** The same for the chart and the arguments, with the price impulse; only while the predictions are shown or said. */
  shown?: TradeGradeSummary;
  /** The scenario on the side of the bias; only with live prices and with `shown`. */
  card?: ScenarioCard;
  /** The only trade call that may be said, drawn or offered. */
  decision?: TradeCall;
  /** French text: why the trade call was withdrawn here, in place of the reason that the trade group gives. */
  message?: string;
  /** How many contracts the journal's trade may have; absent without live prices. */
  report?: PositionSizing;
  /** What the trader's own targets give, by side; only while their dialog is open. */
  previews?: Readonly<Partial<Record<TradeSide, TargetPreview>>>;
  /** The side whose entry has lost its premise. */
  invalidatedSide?: TradeSide;
  /** The entry that the chart may follow from now on. */
  tracked?: EntryProposal;
  /** Past trades don't speak against the entry that the chart marks; the entry guards are asked besides. */
  markerAllowed: boolean;
}

/** The size of a trade call after the account was checked. */
export interface CheckedSize extends TradeSize {
  label?: string;
  propFirm?: boolean;
  grade?: string;
}

/** The journal's trade call with its checked size. */
export interface TradeCall extends VoiceDecision {
  sizing?: CheckedSize;
}

/** An entry that the chart may adopt and follow. */
export interface EntryProposal extends Pick<TradeIdea, 'side' | 'entry' | 'stop' | 'target' | 'durationMs'> {
  orderType?: 'limit' | 'market';
  reference?: EntryReference;
  invalidationPrice?: number;
  /** An order at this entry may be proposed now. */
  confirmed: boolean;
}

/** A target of the trader with its stop, and what the scenario's card says of it. */
export interface TargetPreview {
  projection: TradeLevelProjection;
  /** Contracts that the card proposes. */
  quantity?: number;
  /** Only while past trades are too few: the provisional grade, and how well the target fits. */
  provisionalGrade?: string;
  objective?: TargetFit;
}

/** What the account's own rules say of a side. */
export interface TechnicalRiskVerdict {
  allowed: boolean;
  /** Refused because its data are missing. */
  unavailable?: boolean;
  /** Key of the unit that the rule reads. */
  timeframe?: string;
  condition?: string;
  /** French text. */
  reason?: string;
  accountLabel?: string;
}

export type TechnicalRisk = Partial<Record<TradeSide, TechnicalRiskVerdict>>;

/** A sizing report, on a simulated account where no real one can be sized. */
export interface PositionSizing extends SizingReport {
  simulationFallback?: true;
}

// Scenario cards

/** How many contracts a scenario would have. */
export interface TradeQuantity {
  /** False when no account can be sized. */
  available: boolean;
  /** Absent without an account. */
  proposed?: number;
  /** French texts: the short label, why the proposal is 0, and the explanation of every row. */
  text: string;
  reason?: string;
  detail: string;
  rows: readonly QuantityRow[];
}

/** The share of one account in a quantity. Amounts are in US dollars. */
export interface QuantityRow {
  key: string;
  label: string;
  quantity: number;
  conditional: boolean;
  simulated: boolean;
  /** What the account could take at most, and what could be sent at once. */
  capacity: number;
  executableQuantity: number;
  remainingBudget: number;
  riskAmount?: number;
  effectiveRiskPerContract?: number;
}

/** One compared duration of a trade. */
export interface DurationRow {
  minutes: number;
  /** Past entries; 0 without a sample. */
  n: number;
  pending: boolean;
  /** Enough entries to compare it. */
  enough: boolean;
  /** Conservative result after costs in points, and the same by minute. */
  lowerPoints?: number;
  score?: number;
  frequency?: number;
}

/** How long a scenario is best held. */
export interface DurationEstimate {
  available: boolean;
  /** French text. */
  reason: string;
  /** Only with an available estimate. */
  minutes?: number;
  n?: number;
  lowerPoints?: number;
  /** Only when durations were compared: on which trade, when and how. */
  asOf?: number;
  rows?: readonly DurationRow[];
  compared?: number;
  minimumCases?: number;
  method?: string;
  calibrated?: false;
  basis?: TradeIdea;
  snapshot?: true;
  /** The scenario's levels have moved since. */
  approximate?: boolean;
}

/** What a grade is made of. */
export interface GradeDetails {
  /** Before the caps. */
  rawScore: number;
  components: readonly GradeComponent[];
  caps: readonly ScenarioCap[];
  /** Only on an available card. */
  calibrationCases?: number;
  validationCases?: number;
  validationPassed?: boolean;
  probability?: SizingProbability;
}

/** A ceiling of a scenario's score: that of its grade, or of an entry guard. */
export type ScenarioCap = Omit<GradeCap, 'code'> & { code?: GradeCap['code'] | EntryBlock['code'] };

interface ScenarioFacts {
  side: TradeSide;
  name: 'LONG' | 'SHORT';
  /** From "A+" to "C-" with a plain hyphen, or "—". */
  grade: string;
  highRisk: boolean;
  /** French text. */
  message: string;
  score?: number;
  gradeDetails?: GradeDetails;
  /** Only with live prices. */
  technicalRisk?: TechnicalRiskVerdict;
  /** Something holds the entry back: which guard, and its French reason. */
  entryBlocked?: boolean;
  entryBlockCode?: EntryBlock['code'];
  entryDetail?: string;
  /** French texts: the neutral unit that is waited for, and the account's filter beside it. */
  waitLabel?: string;
  riskFilterLabel?: string;
  durationMs?: number;
  /** Comparable past entries. */
  sampleSize?: number;
}

/** A scenario with its grade and its levels. */
export interface GradedCard extends ScenarioFacts {
  available: true;
  score: number;
  gradeDetails: GradeDetails;
  entry: number;
  stop: number;
  target: number;
  durationMs: number;
  sampleSize: number;
  /** How often the target came before the stop is known, and it speaks for the trade. */
  historyReady: boolean;
  historyPassed: boolean;
  historyDetail?: string;
  /** French text: the first thing that withholds an order. */
  entryIssue?: string;
  /** An order has a size that may be sent. */
  hasOrderSize: boolean;
  quantity: TradeQuantity;
  /** The grade is provisional and rests on the trader's own target; `anchored` when the entry rests on a known level. */
  objective?: TargetFit & { anchored: boolean };
  /** Moved to a better limit entry. */
  repositioned: boolean;
  tradeType?: string;
  rewardRiskNote?: string;
  idealDuration?: DurationEstimate;
  status?: undefined;
  technicalOnly?: undefined;
  noteUnits?: undefined;
  rewardRiskShortfall?: undefined;
}

/** A scenario that can't be graded now; it may have a provisional technical grade. */
export interface UngradedCard extends ScenarioFacts {
  available: false;
  highRisk: false;
  /** French text of a few words. */
  status: string;
  technicalOnly?: true;
  /** The units behind the technical grade. */
  noteUnits?: string;
  rewardRiskShortfall?: RewardRiskShortfall;
  entry?: undefined;
  stop?: undefined;
  target?: undefined;
  historyReady?: undefined;
  historyPassed?: undefined;
  historyDetail?: undefined;
  entryIssue?: undefined;
  hasOrderSize?: undefined;
  quantity?: undefined;
  objective?: undefined;
  repositioned?: undefined;
  tradeType?: undefined;
  rewardRiskNote?: undefined;
  idealDuration?: undefined;
}

/** One side of the market as a trade. */
export type ScenarioCard = GradedCard | UngradedCard;

// Verdict

/** The order that the journal proposes; it sends none. */
export type ProposedOrder = { type: 'limit'; price: number } | { type: 'market' };

/** The verdict on the side of the bias. Labels and the context are French. */
export interface TradeConsensus {
  /** Only with live prices. */
  direction?: number;
  /** "LONG", "SHORT", "ATTENDRE" or "INDISPONIBLE"; the first two may go on with " · ATTENDRE". */
  label: string;
  grade?: string;
  highRisk: boolean;
  context: string;
  /** Only while it may be proposed, with its levels. */
  order?: ProposedOrder;
  entryLevels?: { entry: number; stop: number; target: number };
  orderLabel?: string;
  waitLabel?: string;
  timeframes: readonly ConsensusTimeframe[];
  confluenceBlocked: boolean;
  entryBlockCode?: EntryBlock['code'];
  technicalRisk?: TechnicalRiskVerdict;
}

/** A sign that the market may turn or pause. */
export type RiskSignal = { kind: 'reversal'; direction: number; confirmed: boolean } | { kind: 'correction' };

/** Both scenarios and the verdict at one time. It is advice: no order follows from it. */
export interface TradeGradeSummary {
  asOf: number;
  /** Key of the unit on which the setup is read, and the name of the horizon. */
  frame?: string;
  label?: string;
  durationMs?: number;
  /** The long, then the short. */
  cards: readonly ScenarioCard[];
  consensus: TradeConsensus;
  riskSignals: readonly RiskSignal[];
  /** All of it in French sentences. */
  accessibleLabel: string;
  /** Units that the trader added to the consensus. */
  optionalTimeframes?: readonly ConsensusTimeframe[];
  impulse?: JournalPriceImpulse;
  scenarioRisk?: ScenarioRisk;
}

// Scenario risk

/** How often the market turned against the forecast, or why that isn't known. */
export interface ScenarioRiskRow {
  key: 'correction' | 'reversal';
  /** French text. */
  text: string;
  /** Only with frequencies: the shown one, and the one that was counted. */
  label?: string;
  direction?: number;
  frequency?: number;
  historicalFrequency?: number;
  /** The shown frequency was weighted with the journal's bias. */
  estimated?: boolean;
  /** Only without frequencies: a technical signal warns of it. */
  signal?: boolean;
}

/** The risk of a correction and of a reversal, in this order. */
export interface ScenarioRisk {
  /** There are frequencies. */
  available: boolean;
  rows: readonly ScenarioRiskRow[];
  /** French texts. */
  source: string;
  detail: string;
  calibrated: false;
  horizonMs?: number;
  asOf?: number;
  n?: number;
  direction?: number;
}
