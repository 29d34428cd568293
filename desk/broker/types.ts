export type Side = 'buy' | 'sell';

/** What a contract is worth and costs. Money is in the account's currency, costs are for one contract and one side. */
export interface Terms {
  tickSize: number;
  pointValue: number;
  fee: number;
  commission: number;
}

/** The market as a book sees it. A symbol is whatever names a contract at that broker. */
export interface BookMarket {
  now(): number;
  terms(symbol: string): Terms | undefined;
  quote(symbol: string): { last: number; bid: number; ask: number };
  /** The trades later than `after`, up to the present. */
  prints(symbol: string, after: number): { time: number; price: number }[];
}

/** A protection's place: a price, or ticks from the entry's average fill, signed as prices are. */
export type Level = { price: number } | { ticks: number };

/** An order as it is asked for. */
export interface OrderRequest {
  account: string;
  symbol: string;
  side: Side;
  kind: 'market' | 'limit' | 'stop' | 'stop-limit' | 'trailing';
  size: number;
  limit?: number;
  /** The trigger; of a trailing stop the first one, whose distance from the market it then keeps. */
  stop?: number;
  /** Orders of one group cancel each other, contract by contract. */
  oco?: string;
  /** Placed as the order fills. */
  takeProfit?: Level;
  stopLoss?: Level;
  tag?: string;
  /** What the broker's own layer wants to find again. */
  notes?: Record<string, unknown>;
}

/** An order in the book. */
export interface BookOrder extends OrderRequest {
  id: number;
  status: 'working' | 'filled' | 'cancelled' | 'rejected';
  filled: number;
  averageFill?: number;
  /** The entry that this order protects, or "position" for an account's automatic brackets. */
  protects?: number | 'position';
  /** Points that a trailing stop stays behind the best price. */
  trail?: number;
  triggered?: boolean;
  created: number;
  updated: number;
}

/** What an account holds of one contract. A reversal is a new position with a new id. */
export interface BookPosition {
  id: number;
  account: string;
  symbol: string;
  /** Below 0 for a short; 0 only in the event that tells its end. */
  quantity: number;
  average: number;
  created: number;
}

/** One fill. */
export interface Execution {
  id: number;
  orderId: number;
  account: string;
  symbol: string;
  side: Side;
  size: number;
  price: number;
  /** Gross; `null` when nothing was closed. */
  pnl: number | null;
  fee: number;
  commission: number;
  time: number;
  /** The broker has taken it back. */
  voided?: boolean;
}

/** The money of an account. */
export interface BookAccount {
  id: string;
  balance: number;
  /** The broker keeps a target and a stop this many ticks from the average of every position. */
  positionBrackets?: { takeProfit: number; stopLoss: number };
}

/** A change of the book; the record is a copy. */
export type BookEvent =
  | { kind: 'order'; record: BookOrder }
  | { kind: 'position'; record: BookPosition }
  | { kind: 'execution'; record: Execution }
  | { kind: 'account'; record: BookAccount };

/** How slowly orders fill. */
export interface FillPace {
  /** At most so many contracts a fill; 0 for all at once. */
  partialFills: number;
  /** An order waits this long before its first fill and between two, in ms of the played time. */
  fillDelay: number;
}
