import type { ChartLevel } from '../../market-time/types';

/** The loss limits of an account as far as they were found, in USD. */
export interface ZirivezRiskSnapshot {
  /** The margin left before the MLL, as the trade page shows it. */
  dmll?: number;
  /** The account value at which the account is liquidated, from the trade page's header. */
  mll?: number;
  /** The daily loss limit; 0 means none. */
  dll?: number;
  dashboardMll?: number;
  enteredMll?: number;
  /** The start of the trading day for which `enteredMll` was typed. */
  enteredMllSession?: number;
}

/** Why the pages gave no limit. */
export type MissingReason =
  'tab' | 'access' | 'account' | 'ambiguous' | 'hidden' | 'dashboard-floor' | 'dashboard-tab';

/** What the open pages show of one account. */
export interface PageLimits {
  snapshot?: ZirivezRiskSnapshot;
  reason: MissingReason;
}

/** One poll of the pages. */
export interface MllReading extends PageLimits {
  accountId: number;
  accountName: string;
  /** When the poll started. */
  observedAt: number;
}

/** A threshold that the trader typed, as it is stored. */
export interface EnteredMll {
  name: string;
  session: number;
  value: number;
}

/** The dashboard of an account, as it is stored. */
export interface DashboardLink {
  name: string;
  dashboardId: string;
}

/** Where the MLL in force comes from; "allowance" when all that was found is the size of the allowed loss. */
export type MllSource = 'dashboard' | 'header' | 'entry' | 'allowance';

/** The MLL and the distance to it, as the panel shows them. */
export interface LossDisplay {
  mll?: number;
  mllSource?: MllSource;
  dmll?: number;
  dmllSource?: 'calculated' | 'zirivez';
  /** The margin at the start of the trading day. */
  sessionDmll?: number;
}

/** An account's money at this moment; what would rest on old readings is absent. */
export interface LiveTotals {
  balance?: number;
  realized?: number;
  otherContracts: boolean;
  equity?: number;
  /** `equity`, when balance and inventory are recent too. */
  freshEquity?: number;
  daily?: number;
}

/** How far a position is from the MLL. */
export interface MllProjection {
  margin: number;
  usdPerPoint: number;
  contracts: number;
  /** Counted from a previewed entry, not from the last price. */
  planned?: boolean;
}

/** A price at which a loss limit is reached. */
export interface LossLevel extends ChartLevel {
  mllProjection?: MllProjection;
}
