import type { Bar } from '../../market-time/types';
import type {
  BiasStrength,
  ChartChoice,
  ConsensusUnit,
  JournalLevel,
  JournalPlan,
  PriceBounds,
  VoteStrength,
} from '../types';

/** One unit of the general horizon with everything that it argues with. */
export interface RecapUnit extends ConsensusUnit {
  trend: string;
  strength?: VoteStrength;
  /** Why the unit leans as it does. */
  evidence: readonly ChartChoice[];
  /** The same, then its price levels and its setups. */
  choices: readonly ChartChoice[];
}

/** Something that a trader should notice right now, whatever unit shows it. */
export interface Highlight extends ChartChoice {
  id: string;
  score: number;
  /** Its price that is closest to the current one; a move has none. */
  nearest?: number;
}

/** Levels of several families that lie together near the price. */
export interface LevelConfluence extends PriceBounds {
  levels: readonly JournalLevel[];
  center: number;
  /** How many families there are among them. */
  families: number;
}

/** Where a price stands in a range. */
export interface RangeLocation extends PriceBounds {
  zone: 'below' | 'low' | 'middle' | 'high' | 'above';
  /** 0 at the low, 1 at the high. */
  relative: number;
  middle: number;
  width: number;
  price: number;
  label: string;
  text: string;
  description: string;
}

/** The bar in which a unit trades now, or the one that has just closed. */
export interface RangeBar {
  bar: Bar;
  end: number;
  forming: boolean;
  partial: boolean;
}

/** The volume of a bar as a multiple of the usual one; without a ratio it can't be told. */
export interface VolumeReading {
  forming: boolean;
  volumeRatio?: number;
  /** Bars that make the usual volume. */
  volumeSampleCount?: number;
  /** The bar or one of those before it lacks trades. */
  volumePartial?: boolean;
}

/** What a bar does at the bounds of a range. */
export interface RangeBreakout {
  /** 0 for a return after wicks on both sides. */
  direction: number;
  boundary?: number;
  status: 'reentered' | 'unconfirmed' | 'forming' | 'missing-volume' | 'weak-volume' | 'confirmed';
  text: string;
  /** The bar of a confirmed breakout and its end. */
  bar?: Bar;
  confirmedAt?: number;
}

/** The range of a neutral bias: where the price stands, how much is traded and whether it breaks out. */
export interface RangeReading extends RangeLocation, VolumeReading {
  /** The unit whose range it is. */
  key?: string;
  unit?: string;
  breakout?: RangeBreakout;
}

/** A break that allows an entry of one side in the middle of a range, for a while. */
export interface EntryRangeConfirmation {
  side: number;
  level: number;
  confirmedAt: number;
  expiresAt: number;
  reason: string;
}

/** The range in whose middle third new entries wait. */
export interface EntryRange extends PriceBounds {
  unit?: string;
  confirmations: readonly EntryRangeConfirmation[];
}

/** The bias of a unit beside those of the others; without a direction it is not available. */
export interface ConsensusTimeframe {
  key: string;
  label: string;
  direction?: number;
  /** The unit that leads the chart's horizon. */
  selected?: boolean;
}

/** How many reference units go with the selected one. */
export interface EntryConfluence {
  key: string;
  label: string;
  direction?: number;
  aligned: number;
  total: number;
  /** The least number that makes a majority. */
  required: number;
}

/** The units of a plan with the reference units and the selected one. */
export interface ConsensusContext {
  units: readonly ConsensusUnit[];
  timeframes: readonly ConsensusTimeframe[];
  confluence?: EntryConfluence;
}

/** The bars of a unit as they were known at a time. */
export interface CausalSource {
  closed: readonly Bar[];
  current?: Bar;
}

/** The account settings that keep orders from going against the journal's bias. */
export interface BiasFilterSettings {
  biasProtectionEnabled?: boolean;
  /** By horizon, the strengths of a bias that an order may not oppose. */
  biasStrengths?: Readonly<Record<string, unknown>>;
  /** One horizon with all strengths, as it was stored before there was a choice. */
  biasHorizon?: string;
  /** "warn" asks instead of blocking. */
  biasProtectionAction?: string;
}

/** The strengths of a horizon's bias that an order may not oppose. */
export interface BiasRule {
  horizon: string;
  strengths: readonly BiasStrength[];
}

/** Gives the bias of a horizon. */
export type BiasReader = (horizon: string) => JournalPlan | undefined;

/** What a rule found. */
export interface RuledHorizon {
  horizon: string;
  label: string;
  bias?: JournalPlan;
  /** The bias has no direction. */
  missing: boolean;
  conflict: boolean;
}

/** Why an order is held back. */
export interface BiasRestriction {
  code: 'opposite' | 'unavailable';
  message: string;
  horizons: readonly RuledHorizon[];
  /** At least one horizon had no bias. */
  unavailable: boolean;
  /** The same text means the same opposing biases. */
  signature: string;
}

/** Whether an order is blocked or must be confirmed. */
export interface BiasDecision extends BiasRestriction {
  mode: 'warn' | 'block';
}
