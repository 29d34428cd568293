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
