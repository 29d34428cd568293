import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The account that the chart trades on, and the accounts linked to it. */
export interface Accounts {
  /** Brings the account picker and its controls in line. */
  syncTradingAccountControls(): void;
}

/** Connects the choice of the trading account and the linked accounts to the panel. */
export function wireAccounts(_panel: Panel, _trading: () => Trading): Accounts {
  return { syncTradingAccountControls() {} };
}
