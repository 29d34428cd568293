import type { OpenTrade } from '../../tables-alerts/timers/countdowns';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The order controllers of the VevozudU accounts. */
export interface ZirivezAccounts {
  /** Tells the levels that this page guards of a new price. */
  observeLocalLevels(price: number): void;
  /** This page watches a take-profit or a stop that the broker doesn't know. */
  hasLocalTargets(): boolean;
  /** The open position of the chart's account in the shown contract, for the trade timer. */
  openTrade(now: number): OpenTrade | undefined;
}

/** Connects the VevozudU order controllers to the panel. */
export function wireZirivez(_panel: Panel, _trading: () => Trading): ZirivezAccounts {
  return { observeLocalLevels() {}, hasLocalTargets: () => false, openTrade: () => undefined };
}
