import type { Contract } from '../../feeds/types';
import type { BiasReview, OrderMarket, RiskLocks, RiskProfile } from '../../trading/risk/types';
import type { BracketSettings, ReplayCosts, ReplayOrder } from '../../trading/simulated/types';
import type { TargetPlan } from '../../trading/targets/types';
import type { ReplayData } from '../data/types';

/** A version of the protection, the plan that executes. No plan means no protection. */
export interface PlanVersion {
  plan: TargetPlan | null;
  time: number;
  /** Built from the bracket settings. */
  automatic: boolean;
}

/** A version of the chart's reference trade, which only draws and alerts. */
export interface ChartPlanVersion {
  plan: TargetPlan;
  alerts: boolean;
  time: number;
}

/** Where the account stood when a trading day began. */
export interface PnlDay {
  pnlSession: { start: number; end: number };
  riskDayEquity?: number;
  dailyPnlBaseline: number;
  dailyCostBaseline: number;
}

/** All that was done on an account, each thing with its time: cut at a time, it is the account of that time. */
export interface AccountHistory {
  orders: ReplayOrder[];
  targetChanges: PlanVersion[];
  chartTargetChanges: ChartPlanVersion[];
  bracketSettingsChanges: { time: number; settings: BracketSettings }[];
  lockChanges: { time: number; locks: RiskLocks }[];
  dayChanges: { time: number; day: PnlDay }[];
  /** The alerts of the chart plan; those from before its last version count no more. */
  targetHits: { tag: string; time: number }[];
  targetsVisible: boolean;
}

/** The simulated account's half of a replay's state. */
export interface ReplayAccount extends AccountHistory, PnlDay {
  startingBalance: number;
  /** Replaced, never changed in place. */
  costs: ReplayCosts;
  bracketSettings: BracketSettings;
  /** Those of the last change. */
  riskLocks: RiskLocks;
}

/** An account with what it reads of its replay. */
export interface TradedReplay extends ReplayAccount {
  contract: Contract;
  replayData: Pick<ReplayData, 'bars'>;
  replayTime: number;
  last?: { price: number; time: number };
  replayHasData?: boolean;
}

/** Where the account speaks: its order panel, the ladder's ticket, the chart. */
export type StatusLine = 'panel' | 'ladder' | 'chart';

/** What the rules of the account need of the page. */
export interface AccountHost {
  running(): TradedReplay | undefined;
  profile(): Pick<RiskProfile, 'ready' | 'saving' | 'config' | 'guards'>;
  /** The running replay as the order rules read it, at a price and a time. */
  market(price: number | undefined, time: number): OrderMarket;
  say(text: string, ...lines: StatusLine[]): void;
  /** Opens the risk notice and gives the reason back. */
  refuse(reason: string): string;
  /** True only when the trader confirmed a warning. */
  review(request: BiasReview): Promise<boolean>;
  pause(): void;
  alert(name: string, price: number, time: number, type: string): void;
  /** Drops all that is drafted, armed or held on the chart. */
  dropDrafts(): void;
  /** Releases "Placer TP" and "Placer SL" of the position. */
  disarm(): void;
  /** Redraws all that shows the account. */
  refresh(): void;
}
