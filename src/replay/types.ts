import type { Contract, ReplayMarketState } from '../feeds/types';
import type { SessionVolume } from '../market-time/levels/session-volume';
import type { Bar } from '../market-time/types';
import type { AccountHistory, ReplayAccount } from './account/types';
import type { ReplayData } from './data/types';

/** The load of the days before the start. */
export interface DailyDepth {
  wanted: number;
  pending: boolean;
  error?: string;
  /** Before this time of the computer's clock the same depth is not asked again. */
  retryAt?: number;
}

/** What follows from the bars and the clock alone, with the name of the run. */
export interface ReplayMarket extends ReplayMarketState {
  contract: Contract;
  replayData: ReplayData;
  sessionVolume: SessionVolume;
  /** Number of execution bars that have been run. */
  revealed: number;
  /** A bar has been revealed: before that, `last` is no price to trade at. */
  replayHasData?: boolean;
  /** Ends the loads of this state when another takes its place. */
  historyAbort: AbortController;
  dailyDepth?: DailyDepth;

  statsId: string;
  statsCreated: number;
  statsStart: number;
}

/** The market on screen while a replay runs. A restart or a jump back makes a new one: never keep it. */
export interface ReplayState extends ReplayMarket, ReplayAccount {}

/** What is kept of a run that may go on later. */
export type SavedReplay = AccountHistory & Pick<ReplayMarket, 'statsId' | 'statsCreated' | 'statsStart'>;

/** The account's share of one advance. */
export interface AccountRun {
  /** Limits, exits and fills of one bar, before the bar reaches `last` and the candles. True when something filled. */
  bar(bar: Bar): boolean;
  /** A waiting order is judged by indicators: a long jump may then not leave them out. */
  needsIndicators?(): boolean;
  /** The bars are through and the clock is set: draws the account and tells what happened. */
  end(now: number): void;
}

/** How rules look at a replay. */
export interface RulesLook {
  prime?: boolean;
  rebuilding?: boolean;
}

/** A feature that follows a replay. One that fails stops neither the others nor the account. */
export interface ReplayObserver {
  /** A new state is on screen: a start, a restart, a jump back or another instrument. `entering` from the live market. */
  enter?(state: ReplayState, change: { entering: boolean; restored: boolean }): void;
  /** The replay has ended with this state; the live market is on screen again. */
  leave?(state: ReplayState): void;
  /**
   * One bar, after the account and before the candles; its place in the data is `state.revealed`. A rebuild begins
   * anywhere: who needs the earlier bars reads them in the data.
   */
  bar?(state: ReplayState, bar: Bar, filled: boolean): void;
  /** Candles may have closed: for the rules that the trader has made. `prime` only notes how things stand. */
  rules?(state: ReplayState, time: number, options: RulesLook): void;
  /** As `rules`, for the mass of signals that a long jump leaves out. */
  signals?(state: ReplayState, time: number, options: RulesLook): void;
  /** It trades by `rules`: a long jump may then leave out no bar. */
  needsIndicators?(state: ReplayState): boolean;
}
