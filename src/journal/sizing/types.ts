import type { Contract } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import type { CandleSequence } from '../readings/candle-sequence';
import type { FibonacciContext } from '../readings/fibonacci-retracement';
import type { OutcomeSample } from '../statistics/types';
import type { TradeIdea } from '../trade/types';
import type { JournalPlan } from '../types';

/** What the value of a contract is read from. */
export type SizedContract = Partial<Pick<Contract, 'id' | 'name' | 'tickSize' | 'tickValue'>>;

/** How often a target before the stop the trader asks for. */
export interface ProbabilityPolicy {
  /** Least share, in per cent. */
  minimum: number;
  /** "adaptive" also asks for more than the break-even after costs. */
  mode: 'explore' | 'adaptive';
  /** Percentage points above the break-even. */
  edge: number;
  /** Dollars a contract for the round trip. */
  commission: number;
  /** Ticks for the round trip. */
  slippage: number;
  /** The lower bound of the interval counts, not the share itself. */
  strict: boolean;
}

/**
 * How a trade's past outcomes meet the policy. Distances and scores are in points, rates run from 0 to 1. What the levels
 * or the contract don't allow to compute is not a number; what too few cases don't tell is absent.
 */
export interface ProbabilityAssessment {
  policy: ProbabilityPolicy;
  /** The levels and the contract allow the computation. */
  valid: boolean;
  /** There are enough past entries. */
  enough: boolean;
  risk: number;
  reward: number;
  cost: number;
  breakEven: number;
  required: number;
  frequency?: number;
  interval?: { low: number; high: number };
  /** The rate that is compared. */
  tested?: number;
  /** Mean result after costs when each unresolved case counts as a stop. */
  conservativePoints?: number;
  advantage?: number;
  favorable: boolean;
  allowed: boolean;
  /** Enough cases, but no advantage in them. */
  exploratory: boolean;
}

/** The trader's position sizing. Amounts are in US dollars. */
export interface SizingSettings {
  mode: 'auto' | 'custom';
  /** A simulated account of a prop firm. */
  accountType?: 'prop-firm';
  /** Risk of a trade in per cent of the account. */
  riskPercent: number;
  /** Most of the loss cushion that a trade may risk, in per cent. */
  cushionPercent: number;
  /** Contracts of an account, those that it holds included. */
  maxContracts: number;
  requestedQuantity?: number;
  /** Round trip of one contract, in dollars and in ticks. */
  commission: number;
  slippageTicks: number;
  varConfidence: 0.95 | 0.99;
  simulationRiskBudgets: readonly number[];
  accountSize?: number;
  /** Typed by the trader: ceilings only. */
  manualAvailableMargin?: number;
  manualAvailableDrawdown?: number;
}

/** Settings that a computation may use, with French texts of the fields that were refused. */
export interface CheckedSizingSettings extends SizingSettings {
  warnings: readonly string[];
}

/** What is known of a setup beside its levels. Directions are -1, 0 or 1. */
export interface QualityEvidence {
  trendDirection?: number;
  momentumDirection?: number;
  /** From 0 to 1, or a word for it. */
  dataQuality?: number | 'complete' | 'good' | 'limited' | 'stale' | 'missing';
  countertrend?: boolean;
  /** A re-entry after a break. */
  reclaim?: boolean;
  uncertain?: boolean;
  /** Somebody else established an independent validation. */
  validationPassed?: boolean;
  candleSequence?: Pick<CandleSequence, 'available' | 'label' | 'reasons'>;
  fibonacci?: Pick<FibonacciContext, 'available' | 'label' | 'reasons'>;
}

/** What past cases of the same trend did next. */
export interface ContinuationCounts {
  total: number;
  continued: number;
  /** The side in which a continuation was counted. */
  direction?: number;
  frame?: string;
  /** French text: what counts as a continuation. */
  definition?: string;
}

/** How often trends like this one continued. */
export interface ContinuationEvidence {
  available: boolean;
  calibrated: false;
  n: number;
  direction?: number;
  frame?: string;
  definition?: string;
  frequency?: number;
  lower?: number;
  upper?: number;
  /** Counted in the direction of the trade. */
  aligned: boolean;
  label: string;
}

/** One criterion of a grade. */
export interface GradeComponent {
  key: 'trend' | 'momentum' | 'history' | 'continuation' | 'data' | 'objective';
  label: string;
  /** Points that it can give. */
  max: number;
  available: boolean;
  score: number;
  detail: string;
}

/** A ceiling of the score and its French reason. */
export interface GradeCap {
  maximum: number;
  reason: string;
  code?: 'missing-outcomes' | 'validation' | 'historical-edge';
}

/** A grade for the cards of the journal, from part of the evidence. */
export interface ProvisionalGrade {
  /** From "A+" to "C-", with a plain hyphen. */
  grade: string;
  /** After the caps, and before them. */
  score: number;
  rawScore: number;
  components: readonly GradeComponent[];
  gradeCaps: readonly GradeCap[];
}

/** The grade of a setup. It sorts setups and foretells nothing. */
export interface QualityGrade extends ProvisionalGrade {
  reasons: readonly string[];
  calibrationCases: number;
  validationCases?: number;
  /** Cases that didn't make the grade bear it out. */
  validationPassed: boolean;
  /** Share of the risk budget that the setup may use. */
  riskMultiplier: number;
  countertrend: boolean;
  reclaim: boolean;
  uncertain: boolean;
}

/** What a position without a stop lost in past windows as long as the trade. It is no greatest loss. */
export interface VarResult {
  available: boolean;
  confidence?: number;
  horizonMs?: number;
  /** Length of the bars that it was read from. */
  frameMs?: number;
  asOf?: number;
  side?: number;
  /** The price that the past returns were scaled to. */
  price?: number;
  dollarsPerPoint?: number;
  contractKey?: string;
  /** Complete windows, and how many are needed. */
  n: number;
  minSamples: number;
  calibrated: false;
  /** Neither fees nor slippage are in the loss. */
  costsIncluded: boolean;
  method?: string;
  /** French texts: how it is made, and why there is none or what it rests on. */
  basis?: string;
  reason: string;
  examinedBars?: number;
  skippedBars?: number;
  /** Older bars were left out. */
  truncated?: boolean;
  /** Only with an available result. */
  lossPoints?: number;
  lossPerContract?: number;
  source?: string;
  fullArchive?: true;
  /** The archive hasn't answered yet. */
  pending?: true;
  coverage?: { start: string; end: string; archiveStart: string; archiveEnd: string };
}

/** One account as the sizing sees it. Amounts are in US dollars; an unknown one is absent, never 0. */
export interface SizingAccount {
  key?: string;
  label?: string;
  /** Absent for the replay. */
  provider?: 'ibkr' | 'rithmic' | 'zirivez';
  equity?: number;
  accountBalance?: number;
  /** The loss that the account may still take. */
  cushion?: number;
  availableMargin?: number;
  marginPerContract?: number;
  /** Contracts that its margin allows for one more order. */
  marginMaximum?: number;
  /** Its own limit of contracts, those that it holds included. */
  contracts?: number;
  /** Held or waiting to be filled. */
  existingQuantity?: number;
  inventoryComplete?: boolean;
  /** What the existing positions and orders risk, and the same down to their stops only. */
  existingRisk?: number;
  existingStopRisk?: number;
  existingRiskBasis?: 'stop-plus-two-tick-reserve';
  knownExistingTradingCost?: number;
  propFirm?: boolean;
  eligible?: boolean;
  /** French text; empty when nothing speaks against the account. */
  error?: string;
  simulationOnly?: boolean;
  /** French notes on what is missing, and the same in one text. */
  constraints?: readonly string[];
  status?: string;
}

/** Whether the caller's own guards let the entry pass; without an answer it isn't established. */
export interface SizingEligibility {
  allowed?: boolean;
  reason?: string;
}

/** What a sizing report is made from. */
export interface SizingInput {
  idea?: TradeIdea;
  contract?: SizedContract;
  policy?: SizingSettings;
  probabilityPolicy?: Partial<ProbabilityPolicy>;
  sample?: OutcomeSample;
  continuation?: ContinuationCounts;
  quality?: QualityEvidence;
  plan?: Pick<JournalPlan, 'direction' | 'regimeConflict' | 'regimeShift'>;
  varRisk?: VarResult;
  asOf?: number;
  accounts?: readonly SizingAccount[];
  /** The account to simulate while there is no real one. */
  simulation?: { account?: SizingAccount };
  eligibility?: SizingEligibility;
}

/** What a pass of the journal keeps for its sizing reports. */
export interface JournalSizingInput extends SizingInput {
  setupFrame?: string;
  price?: number;
  /** Closed bars from which a value at risk can be read, and their length. */
  varBars: readonly Bar[];
  varFrameMs: number;
}

/** The proposal for one account or one simulated scenario. Amounts are in US dollars. */
export interface SizingRow {
  key: string;
  label: string;
  simulated: boolean;
  equity?: number;
  /** The retained cushion, that of the account and the typed one. */
  cushion?: number;
  brokerCushion?: number;
  manualAvailableDrawdown?: number;
  manualDrawdownUsed: boolean;
  drawdownConditional: boolean;
  propFirm: boolean;
  marginKnown: boolean;
  /** The retained margin, that of the account and the typed one. */
  availableMargin?: number;
  brokerAvailableMargin?: number;
  manualAvailableMargin?: number;
  manualMarginUsed: boolean;
  marginPerContract?: number;
  marginMaximum?: number;
  marginRequired?: number;
  existingQuantity?: number;
  existingRisk?: number;
  existingStopRisk?: number;
  /** What the existing exposure takes from the budget, and the same with the proposal. */
  existingReserve?: number;
  combinedRisk?: number;
  riskPercent: number;
  accountRiskLimit?: number;
  /** Before and after the grade, and after the existing exposure. */
  baseBudget?: number;
  budget?: number;
  remainingBudget: number;
  /** Of one contract, costs included: at its stop, its value at risk, and the larger of both. */
  stopRiskPerContract?: number;
  varRiskPerContract?: number;
  effectiveRiskPerContract?: number;
  tradingCost?: number;
  /** What the budget allows. */
  riskQuantity: number;
  quantity: number;
  /** 0 unless all checks agree. */
  executableQuantity: number;
  conditional: boolean;
  /** Contracts that the account still has room for. */
  maximum: number;
  riskAmount: number;
  /** French texts, each once. */
  constraints: readonly string[];
}

/** How often trades like this one reached their target before their stop. */
export interface SizingProbability
  extends Pick<ProbabilityAssessment, 'frequency' | 'valid' | 'allowed' | 'favorable' | 'tested'> {
  calibrated: false;
  label: string;
  n: number;
  lower?: number;
  upper?: number;
  strict: boolean;
  breakEven?: number;
  required?: number;
  entryRequired?: number;
}

/** How many contracts a trade may have, and everything that limits them. */
export interface SizingReport extends QualityGrade {
  probability: SizingProbability;
  continuation: ContinuationEvidence;
  varRisk: VarResult;
  policy: CheckedSizingSettings;
  accounts: readonly SizingRow[];
  /** Alternatives, only while there is no account. */
  scenarios: readonly SizingRow[];
  rows: readonly SizingRow[];
  total: {
    quantity: number;
    riskAmount: number;
    executableQuantity: number;
    label: string;
  };
}
