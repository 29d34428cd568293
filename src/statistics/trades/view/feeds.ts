import type { ReplayBetaSeries } from '../returns/beta-series';
import type { Closing, Excursions, OpenEquity, RoundTrip, TradeChart, TradeUnit } from '../types';

/** A replay's account with its open position. */
export interface SessionEquity extends Required<OpenEquity> {
  unit: TradeUnit;
}

/** What the statistics read of one recorded replay. */
export interface RecordedSession {
  id: string;
  created: number;
  start: number;
  contract: string;
  costs: { commission: number; fee: number };
  trades: readonly (RoundTrip & Excursions & { gross: number; usd: boolean })[];
  equity?: SessionEquity;
  startingBalance?: number;
  capitalPolicy?: string;
  cashFlows?: readonly { amount: number }[];
  beta?: ReplayBetaSeries;
}

/** The journal of the replays, as "Replay Stat" reads it. */
export interface ReplayFeed {
  /** All sessions in memory, in any order. */
  sessions(): Iterable<RecordedSession>;
  /** The replay that runs, with its account at this moment. */
  running(): { id: string; equity?: SessionEquity } | undefined;
  /** Grows whenever more than an equity has changed, also when storage fails. */
  revision(): number;
  storageFailed(): boolean;
  /** Records the running replay at once, then adds the stored sessions. Never fails. */
  load(): Promise<void>;
  chart(sessionId: string, trade: RoundTrip): Promise<TradeChart | undefined>;
}

/** A closed trade of an account: `net` is in US dollars. */
export interface AccountClosing extends Closing {
  contractId: string;
  points?: number;
}

/** The closed trades of the chosen account, as "VevozudU Stat" reads them. */
export interface AccountFeed {
  snapshot(
    from: string,
    to: string,
    month: string,
  ): {
    account?: number;
    accountName?: string;
    status?: string;
    /** Absent until the history has been read. */
    trades?: readonly AccountClosing[];
    equity?: OpenEquity;
  };
  excursionsLoading(): boolean;
  excursionStatus(): string;
  loadExcursions(trades: readonly AccountClosing[]): Promise<void>;
  loadTradeChart(trade: AccountClosing, account: number, signal: AbortSignal): Promise<TradeChart>;
  stop(): void;
}
