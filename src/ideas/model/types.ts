import type {
  IdeaLevel,
  IdeaSignal,
  TradeBiasPlan,
  TradeIdeaSnapshot,
  TradeProfile,
} from '../../journal/review/types';
import type {
  ProbabilityAssessment,
  QualityEvidence,
  SizingReport,
  SizingRow,
} from '../../journal/sizing/types';
import type { OutcomeSample } from '../../journal/statistics/types';
import type { EntryOrderDecision, TradeIdea } from '../../journal/trade/types';

/** How the distance of a target or a stop is typed. */
export type LevelUnit = 'price' | 'points' | 'percent' | 'usd' | 'ticks';

/** How a duration is typed. */
export type DurationUnit = 's' | 'm' | 'h';

/** An idea that the automation or the watch has found. */
export interface ProposedIdea extends TradeIdea {
  /** The unit that it was found on. */
  key?: string;
  quantity?: number;
  /** Decides its entry again, by the rule and on the unit that made `entryPolicy`. */
  entryNow?(snapshot: TradeIdeaSnapshot, price: number, asOf: number): EntryOrderDecision;
}

/** An idea that is ready to leave. */
export interface SizedIdea extends ProposedIdea {
  quantity: number;
}

/** An idea as the trader typed it, for one contract. */
export interface TypedIdea extends ProposedIdea {
  contract: string;
  symbol: string;
  durationUnit?: DurationUnit;
  targetUnit?: LevelUnit;
  targetInput?: number;
  stopUnit?: LevelUnit;
  stopInput?: number;
}

/** An idea of the saved list. Old ones count their duration in candles. */
export interface StoredIdea extends Omit<TypedIdea, 'durationMs' | 'entryNow'> {
  id: string;
  durationMs?: number;
  bars?: number;
}

/** What the journal is asked about one analysis unit. */
export interface TradeAnalysisProfile extends TradeProfile {
  biasKey: string;
  /** Length of the candles of `resolution`. */
  statisticalMinutes: number;
  durationMs: number;
}

/** A verdict on an idea; an empty tone says that too little is known. */
export interface TradeOpinion {
  title: string;
  text: string;
  tone: 'positive' | 'warn' | 'negative' | '';
}

/** What the account's budget allows at the stop. Amounts are in US dollars. */
export interface OrderSizing {
  budget: number;
  /** Not a number for a contract without a dollar value. */
  perContract: number;
  maximum: number;
  suggested: number;
  needsMargin: boolean;
  propFirm: boolean;
  brokerCushion?: number;
  cushion: number;
  manualAvailableDrawdown?: number;
  /** The cushion is the typed one alone. */
  conditional: boolean;
}

/** The budget's sizing under the grade, the value at risk and the margin. Without a budget its fields are absent. */
export interface TradeIdeaSizing
  extends Partial<OrderSizing>,
    Pick<QualityEvidence, 'candleSequence' | 'fibonacci'> {
  /** The highest quantity that everything allows. */
  max: number;
  suggested: number;
  quantity: number;
  assessment: SizingReport;
  row?: SizingRow;
  label?: string;
}

/** All that was found of an idea on one unit, in one pass. */
export interface IdeaAnalysis {
  idea: TypedIdea;
  snapshot: TradeIdeaSnapshot;
  profile: TradeAnalysisProfile;
  plan?: TradeBiasPlan;
  signals: readonly IdeaSignal[];
  levels: readonly IdeaLevel[];
  /** The first candlestick with a side, and the tests of the opening. */
  candleSignal?: IdeaSignal;
  openingSignals: readonly IdeaSignal[];
  /** The past cases are still being counted. */
  pending: boolean;
  sample?: OutcomeSample;
  qualification: ProbabilityAssessment;
  /** French text of the median duration; only with enough confirmed exits. */
  medianText?: string;
  verdict: TradeOpinion;
  sizing: TradeIdeaSizing;
}
