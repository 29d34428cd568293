import type { ChartChoice, JournalRow } from '../types';

/** How often past trades like the one of an argument reached their target before their stop. */
export interface TradeSuccess {
  outcome: 'tp-before-sl';
  side: number;
  /** How long the trades were followed. */
  horizonMs: number;
  wins: number;
  total: number;
  /** What the cases have in common beside side and duration; only equal ones are compared. */
  comparisonKey?: string;
  symbol?: string;
}

/** What the arguments of a horizon are ranked by. */
export interface RankingContext {
  /** The trader's weight of each technical factor, in per cent. */
  technical: Readonly<Record<string, number>>;
  /** The units that made the bias, with their weights in it. */
  frames?: readonly { key: string; weight: number; row?: JournalRow }[];
  /** The main unit; it stands alone where no units are given. */
  metrics?: JournalRow;
}

/** A valid success as it is shown: with its share and the 95 % interval of it. */
export interface HistoricalSuccess extends Omit<TradeSuccess, 'total'> {
  n: number;
  frequency: number;
  lower: number;
  upper: number;
}

/** What an argument weighs in the bias. Without a contribution a weight or a vote is missing; nothing is assumed. */
export interface ArgumentPriority {
  /** Points of the bias, and the same with the side they push to. */
  contribution?: number;
  signedContribution?: number;
  /** The unit that it was measured on, and that unit's share of the bias. */
  frame?: string;
  frameShare?: number;
  factors: readonly string[];
  historicalSuccess?: HistoricalSuccess;
  explanation: string;
}

/** The weight of an argument as the screen tells it; its narration leaves it out. */
export interface ArgumentPresentation {
  kind: 'argument' | 'context';
  label: string;
  description: string;
  success?: string;
}

/** One thing to say or to show: an argument with its place in the report. */
export interface VoicePart extends Partial<ChartChoice> {
  /** Builds the part anew from the newest pass each time it is spoken. */
  liveKey?: string;
  frame?: string;
  frameOrder?: number;
  /** The main part of its section. */
  reportLead?: true;
  /** The call that it made no longer holds. */
  invalidation?: true;
  priority?: number;
  id?: string;
  argument?: ChartChoice['argument'] & { success?: TradeSuccess };
  speechHeadlines?: readonly { title: string; public?: boolean }[];
  argumentPriority?: ArgumentPriority;
  presentation?: ArgumentPresentation;
}
