import type { RankingContext, VoicePart } from '../arguments/types';
import type { TradeSide } from '../trade/types';
import type { JournalRow, VisualCue } from '../types';

declare module '../pass/record' {
  interface OptionalGroups {
    reasons: TradeReasonSource;
  }
}

/** The side that a reason speaks for; 0 for neither. */
export type ReasonSide = TradeSide | 0;

/** An argument with the name of its unit. */
export interface ReasonArgument extends VoicePart {
  unit?: string;
}

/** What the journal has to say for a side, and how much it weighs. */
export interface JournalTradeReason {
  /** Stays equal while its values move; unique in its list. */
  id: string;
  side: ReasonSide;
  /** Key of its unit. */
  frame?: string;
  /** "<unit> · <text>". */
  label: string;
  /** Points of the bias, only where it supports its own side. */
  contribution?: number;
  /** French text: what it weighs in the bias. */
  description?: string;
  /** What the chart draws of it; absent where there is nothing to draw. */
  visual?: VisualCue;
}

/** The part of a picture that can be stored: prices and times that were known when it was taken. */
export type ReasonVisualSnapshot = Pick<
  VisualCue,
  | 'title'
  | 'frame'
  | 'unit'
  | 'lines'
  | 'candles'
  | 'candleAlignment'
  | 'pivots'
  | 'zone'
  | 'candlestick'
  | 'rsiDivergence'
  | 'pattern'
  | 'patternLabel'
>;

/** A reason as a log stores it: plain data that never changes. */
export interface TradeReasonSnapshot extends JournalTradeReason {
  visual?: ReasonVisualSnapshot;
}

/** The reasons of one analysis for all sides, the weightiest first. */
export interface TradeReasons {
  asOf: number;
  /** Names horizon, trade duration and contract: reasons of another scope belong to another analysis. */
  scope: string;
  reasons: readonly JournalTradeReason[];
}

/** What the reasons of a pass are made from; `journalReasonModel` makes them when somebody asks. */
export interface TradeReasonSource {
  readonly asOf: number;
  readonly scope: string;
  /** The units that made the bias, then the main one. */
  readonly rows: readonly JournalRow[];
  readonly ranking: RankingContext;
  /** The reaction at a daily Fibonacci level, and what the study of past days says. */
  readonly others: readonly ReasonArgument[];
}

/** The arguments of one unit of the consensus. Without a recent analysis there are only its key and its name. */
export interface ConsensusUnitEntry {
  key: string;
  label: string;
  /** The units of the consensus from the shortest to the longest. */
  keys: readonly string[];
  direction?: number;
  /** Time of the analysis. */
  time?: number;
  reasons: readonly JournalTradeReason[];
}

/** The market that an entry of a log belongs to: an instrument, live on a feed or in one replay. */
export interface LogScope {
  instrument: string;
  mode: 'live' | 'replay';
  session: string;
}

/** A proposal of the consensus log, as far as its reasons need it. */
export interface PastProposal extends LogScope {
  id: string;
  side: number;
  start: number;
  /** Key of its unit. */
  frame: string;
  /** The reasons that were recorded, and when. */
  reasons?: readonly TradeReasonSnapshot[];
  reasonsAt?: number;
}
