import type { Span } from '../../market-time/types';
import type { ScenarioCard, TechnicalRisk, TradeConsensus, TradeGradeSummary } from '../grades/types';
import type { LogScope, PastProposal, TradeReasonSnapshot } from '../reasons/types';
import type { EntryReference, TradeSide } from '../trade/types';
import type { ReadKeptReasons } from './bias/kept-reasons';

// Bias of the units

/** A unit that the chart offers. */
export interface LogUnit {
  key: string;
  label: string;
}

/** What the candle that forms does: its move in points and, for a 100-trade candle, the trades in it. */
export interface FormingCandle {
  move: number;
  count?: number;
}

/** The bias of one unit now. */
export interface BiasReading {
  direction: number;
  strength?: string;
  forming?: FormingCandle;
  /** What stands behind it; asked only when the log begins an entry. */
  reasons(): readonly TradeReasonSnapshot[] | undefined;
}

/** Reads the bias of a unit; nothing where it can't be told. */
export type ReadUnitBias = (key: string) => BiasReading | undefined;

/** A time during which a unit kept its bias. The log completes it when it ends. */
export interface BiasLogEntry {
  readonly id: number;
  readonly key: string;
  readonly label: string;
  /** The bias in French: readings with the same text are one entry. */
  readonly bias: string;
  readonly direction: number;
  readonly start: number;
  /** Taken when it began. */
  readonly reasons: ReadKeptReasons;
  /** Only while it lasts. */
  forming?: FormingCandle;
  end?: number;
  /** It ended because the unit could no longer be read, not because another bias came. */
  interrupted?: boolean;
}

// Proposals of the consensus

/** Why a proposal ended. */
export type ConsensusEnd =
  'neutral' | 'ended' | 'changed' | 'interrupted' | 'stop' | 'target' | 'structure' | 'opposite' | 'expired';

/** What the account's technical filter said of a side, as the log keeps it. */
export interface TechnicalRiskRecord {
  allowed: boolean;
  /** It couldn't be evaluated. */
  unavailable: boolean;
  accountLabel?: string;
  timeframe?: string;
  condition?: string;
  /** Only where it forbids the entry. */
  reason?: string;
}

/** A trade that the consensus proposes. */
export interface ConsensusSetup {
  /** Key of its unit, and the name of the horizon. */
  frame: string;
  label: string;
  side: TradeSide;
  /** From "A+" to "C-" with a plain hyphen. */
  grade: string;
  provisional: boolean;
  tradeType?: string;
  /** Indicative without an order that may be placed. */
  orderType: 'market' | 'limit' | 'indicative';
  entry: number;
  stop: number;
  target: number;
  plannedDurationMs?: number;
  technicalRisk?: TechnicalRiskRecord;
  /** The last time that the filter forbade the entry. */
  lastTechnicalBlock?: TechnicalRiskRecord;
  /** Names the signal of the entry: a signal that has ended doesn't open another proposal. */
  signalKey?: string;
  /** Beyond this price the entry has lost its premise. */
  invalidationPrice?: number;
}

/** A proposal of the consensus, in memory as in the storage. It is open until it has an end. */
export interface ConsensusLogRow extends ConsensusSetup, PastProposal {
  frame: string;
  side: TradeSide;
  /** The trading session in which it began. */
  sessionStart?: number;
  sessionEnd?: number;
  /** The last analysis that still had a direction. */
  lastSeen: number;
  /** From its start to its end, or to `lastSeen` while it is open. */
  durationMs: number;
  expiresAt?: number;
  end?: number;
  endReason?: ConsensusEnd;
  /** The signal that may not open another proposal on this side. */
  blockedSignalKey?: string;
  /** Its reasons, stored as a text; `reasons` itself is only there once they were opened. */
  packedReasons?: string | Promise<string>;
}

/** The grades as the log reads them. Where nothing was graded there is only the direction with its units. */
export interface ObservedSummary extends Pick<TradeGradeSummary, 'asOf' | 'frame' | 'label' | 'durationMs'> {
  cards?: readonly ScenarioCard[];
  consensus: Partial<TradeConsensus>;
}

/** What the entry of a proposal rests on. */
export interface EntryEvidence {
  side: TradeSide;
  entry?: number;
  reference?: Pick<EntryReference, 'time' | 'price'> & { kind: string };
  invalidationPrice?: number;
}

/** What one pass of the journal tells the log. */
export interface ConsensusObservation {
  /** Absent without an instrument. */
  scope?: LogScope;
  time: number;
  /** The market trades, or a replay runs. */
  observed: boolean;
  summary: ObservedSummary;
  evidence?: EntryEvidence;
  /** The side whose entry has lost its premise. */
  invalidatedSide?: TradeSide;
  /** Absent while it isn't known; a side without a verdict has no filter. */
  technicalRisk?: TechnicalRisk;
  /** The reasons of this moment. */
  reasons?(): readonly TradeReasonSnapshot[] | undefined;
  /** The trading session. */
  session?: Span;
  price?: number;
  priceTime?: number;
}
