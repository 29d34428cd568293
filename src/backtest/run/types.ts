import type { TradeBiasSelection } from '../../journal/bias-table/trade-bias-table';
import type { BiasStrength } from '../../journal/types';
import type { TestRule } from '../../tables-alerts/conditions/types';

/** The two kinds of events that entries can be kept away from. */
export type EventKind = 'news' | 'earnings';

/** A release or a company's results. One without an hour lasts from `time` to `end`. */
export interface TestEvent {
  kind: EventKind;
  time: number;
  dateOnly?: boolean;
  end?: number;
}

/** What holds from so many minutes before an event to so many after it. A `cap` of 0 adds no limit. */
export interface EventPolicy {
  allow: boolean;
  before: number;
  after: number;
  cap: number;
}

/** A bound on the last closed or the forming candle of a unit. The Volatility Ratio has no measure. */
export interface CandleFilter {
  frame: string;
  bar: 'previous' | 'current';
  comparison: 'minimum' | 'maximum';
  threshold: number;
  measure?: 'points' | 'percent';
}

/** The candle filters: each is `<name>Filter` in the configuration and `<name>Blocked` in the result. */
export type CandleFilterName = 'volatility' | 'range' | 'change' | 'lastRange';

/** Where the bars of a test come from. */
export type BacktestSource = 'zirivez' | 'firstrate' | 'ticks' | 'rithmic';

/** The whole input of a run. Money is in dollars, and a limit of 0 is off. */
export interface BacktestConfig {
  /** Earlier bars only warm the indicators up; `end` is exclusive. */
  start: number;
  end: number;
  /** Length of a source bar in ms, 0 for trades. */
  resolution: number;
  source: BacktestSource;
  instrument: string;
  endsAtRollover: boolean;
  /** 1 long, -1 short. */
  side: number;
  capital: number;
  quantity: number;
  maximum: number;
  /** Of one contract. */
  margin: number;
  leverage: number;
  /** With a leverage, the size follows the balance instead of `quantity`. */
  scale: boolean;
  /** Of one contract, there and back. */
  fee: number;
  /** Ticks lost at every fill. */
  slippage: number;
  tickSize: number;
  pointValue: number;
  /** Positions may outlast the cut-off, a minute of New York's day. */
  swing: boolean;
  cutoff: number;
  /** Longest life in ms of a losing and of a winning position. */
  loser: number;
  winner: number;
  /** Minutes of New York's day in which entries are allowed, also over midnight; none means all. */
  sessions: readonly (readonly [start: number, end: number])[];
  events: readonly TestEvent[];
  eventPolicies: Partial<Record<EventKind, EventPolicy>>;
  /** By horizon, the strengths of a contrary bias that block an entry. */
  biasStrengths?: Readonly<Record<string, readonly BiasStrength[]>>;
  /** The units that are switched on in the journal. */
  biasFrames?: readonly string[];
  /** The journal's settings; they are checked when read. */
  marketBiasWeights?: unknown;
  biasSelection?: TradeBiasSelection;
  /** The biases turning to the selected states make the entry, in place of the rules. */
  biasEntryEnabled?: boolean;
  volatilityFilter?: CandleFilter;
  rangeFilter?: CandleFilter;
  changeFilter?: CandleFilter;
  lastRangeFilter?: CandleFilter;
  entry: readonly TestRule[];
  exit: readonly TestRule[];
  /** Points from the entry. With "and" they act only while the exit conditions hold. */
  stop: number;
  target: number;
  stopJoin: 'and' | 'or';
  targetJoin: 'and' | 'or';
  atrFactor: number;
  atrLength: number;
  atrFrame: string;
}

/** An open position. */
export interface TestPosition {
  entry: number;
  side: number;
  entryTime: number;
  entryIndex: number;
  quantity: number;
  /** The time of the cut-off of the entry's trading day. */
  cutoff: number;
  contractCode?: string;
  stop?: number;
  target?: number;
  atrStop?: number;
  /** Worst and best excursion, in points a contract. */
  mae: number;
  mfe: number;
}

/** A closed trade. */
export interface BacktestTrade extends TestPosition {
  exit: number;
  exitTime: number;
  exitIndex: number;
  reason: string;
  gross: number;
  fees: number;
  net: number;
  /** After this trade. */
  balance: number;
  /** Stop and target both lay inside the last bar. */
  ambiguous: boolean;
}

/** Entries that a candle filter refused by its threshold, and for want of a value. */
export interface FilterCounts {
  threshold: number;
  unavailable: number;
}

/** The trades of a run, and why other signals made none. */
export interface BacktestResult {
  trades: BacktestTrade[];
  balance: number;
  /** Entry signals while flat, and those of them that opened nothing. */
  eligible: number;
  blocked: number;
  biasBlocked: { opposite: number; selection: number; unavailable: number };
  volatilityBlocked: FilterCounts;
  rangeBlocked: FilterCounts;
  changeBlocked: FilterCounts;
  lastRangeBlocked: FilterCounts;
  ambiguous: number;
  /** Entry decisions that the data could not make. */
  missing: number;
}

/** Who follows a run, and who can end it. */
export interface RunOptions {
  signal?: AbortSignal;
  progress?(index: number, total: number): void;
}
