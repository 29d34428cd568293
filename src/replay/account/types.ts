import type { Contract } from '../../feeds/types';
import type { RiskLocks } from '../../trading/risk/types';
import type { BracketSettings, ReplayCosts, ReplayOrder } from '../../trading/simulated/types';
import type { TargetPlan } from '../../trading/targets/types';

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
  /** The tags of the chart plan that have alerted, with their times. */
  targetHits: Map<string, number>;
  targetsVisible: boolean;
}

/** The simulated account's half of a replay's state. */
export interface ReplayAccount extends AccountHistory, PnlDay {
  startingBalance: number;
  /** Replaced, never changed in place. */
  costs: ReplayCosts;
  bracketSettings: BracketSettings;
  riskLocks: RiskLocks;
}

/** An account with what it reads of its replay. */
export interface TradedReplay extends ReplayAccount {
  contract: Contract;
  replayTime: number;
  last?: { price: number; time: number };
  replayHasData?: boolean;
}
