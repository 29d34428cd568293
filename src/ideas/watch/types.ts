import type { Contract } from '../../feeds/types';
import type { TradeBiasPlan, TradeIdeaSnapshot } from '../../journal/review/types';
import type { ProbabilityAssessment, ProbabilityPolicy } from '../../journal/sizing/types';
import type { OutcomeSample } from '../../journal/statistics/types';
import type { TradeIdea } from '../../journal/trade/types';
import type { Bar } from '../../market-time/types';
import type { TradeIdeaScope } from '../accounts/types';
import type { OrderSizing, ProposedIdea } from '../model/types';
import type { ArgumentStep } from '../voice/argument-steps';
import type { FrameReading, UnitDirection } from './frame-study';
import type { SignalIdea } from './signal-plan';

/** A pass of the journal with what the trader chose in the dialog. */
export interface WatchInput extends TradeIdeaSnapshot {
  probabilityPolicy?: ProbabilityPolicy;
  /** Without it every unit is watched. */
  selectedFrames?: readonly string[];
}

/** What the watch needs to know of a size. */
export type WatchSizing = Pick<OrderSizing, 'suggested' | 'perContract' | 'needsMargin'>;

/** Sizes a signal for an account. */
export type SizeSignal = (signal: {
  scope: TradeIdeaScope;
  contract: Contract;
  idea: TradeIdea;
  plan: TradeBiasPlan;
  sample: OutcomeSample;
  breakEven: number;
}) => WatchSizing | undefined;

/** A trade that the watch has found, with its evidence. */
export interface WatchProposal extends SignalIdea, Pick<ProposedIdea, 'entryNow'> {
  /** The same signal and prices on the same account have the same id. */
  id: string;
  contract: Contract;
  key: string;
  interval: number;
  signal: FrameReading;
  confirmation: readonly UnitDirection[];
  plan: ReturnType<TradeIdeaSnapshot['biasFor']>;
  cohort: OutcomeSample;
  qualification: ProbabilityAssessment;
  sizing: WatchSizing;
  scope: TradeIdeaScope;
  source: { closed: readonly Bar[] };
}

/** The best proposal, and in French what the watch is waiting for. */
export interface WatchResult {
  candidate?: WatchProposal;
  status: string;
}

/** A proposal on the card: it stays as it was first shown. */
export interface WatchOffer extends WatchProposal {
  quantity: number;
  argumentSteps: readonly ArgumentStep[];
}
