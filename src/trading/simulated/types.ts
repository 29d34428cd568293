import type { Side } from '../sides';
import type { BracketLevel } from '../targets/types';

/** The order types of the simulated account. */
export type ReplayOrderType = 'market' | 'limit' | 'stop-market' | 'stop-limit';

/** The replay's last price; before the first bar only its time. */
export interface ReplayQuote {
  time: number;
  price?: number;
}

/** An execution; `sequence` numbers those of one list. */
export interface ReplayFill {
  price: number;
  time: number;
  sequence: number;
}

/** The levels that new simulated entries get. */
export interface BracketSettings {
  enabled: boolean;
  levels: BracketLevel[];
  /** TP1 and SL1 cover the whole position; else each entry has its own. */
  average: boolean;
}

/** What the trader asks for. */
export interface ReplayOrderRequest {
  side: Side;
  type: ReplayOrderType;
  limit?: number;
  stop?: number;
  quantity: number;
}

/** One simulated order. The list of them is the only record of the account. Times are the replay's. */
export interface ReplayOrder extends ReplayOrderRequest {
  id: number;
  placedAt: number;
  /** History of the working price. */
  amendments: { time: number; price: number }[];
  triggeredAt?: number;
  cancelledAt?: number;
  fill?: ReplayFill;
  /** The entry whose tranche this exit closes first. */
  exitEntryId?: number;
  /** On automatic exits: the level's tag, or the risk rule. */
  reason?: string;
  riskExitLabel?: string;
  /** Sent by the chart strategy. */
  strategy?: boolean;
  bracketSettings?: BracketSettings;
}

/** What is still open of one entry. */
export interface ReplayTranche {
  id: number;
  side: Side;
  quantity: number;
  fill: ReplayFill;
}

/** The part of one tranche that one exit closed, with its result: dollars, or points without a point value. */
export interface ReplayTrade {
  /** The ids of entry and exit, joined by an en dash. */
  id: string;
  direction: 1 | -1;
  quantity: number;
  entry: ReplayFill;
  exit: ReplayFill;
  points: number;
  gross: number;
  usd: boolean;
}

/** The account right after one fill. */
export interface FillMark {
  id: number;
  /** Some of it opened or added to a position. */
  added: boolean;
  time: number;
  price: number;
  /** Points. */
  realized: number;
  /** Signed sum of price times quantity over the open tranches. */
  basis: number;
  size: number;
  executed: number;
}

/** Position and result before costs. */
export interface ReplayPnl {
  /** Negative for a short. */
  quantity: number;
  average?: number;
  openedAt?: number;
  realized: number;
  unrealized: number;
  total: number;
  /** The amounts are dollars, not points. */
  usd: boolean;
}

/** Position and result after costs. */
export interface ReplayNetPnl extends ReplayPnl {
  openNet: number;
  daily: number;
  equity?: number;
}

/** US dollars per contract and round trip. */
export interface ReplayCosts {
  commission: number;
  fee: number;
}

/** A contract as far as its results need it. */
export interface PointValue {
  tickSize?: number;
  tickValue?: number;
}

/** What the net result reads of a replay. */
export interface SimulatedAccount {
  orders: readonly ReplayOrder[];
  last?: { price: number; time: number };
  contract?: PointValue;
  costs: ReplayCosts;
  startingBalance: number;
  /** The total result and the executed contracts when the trading day began. */
  dailyPnlBaseline: number;
  dailyCostBaseline: number;
}
