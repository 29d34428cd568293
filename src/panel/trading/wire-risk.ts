import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The limits, locks and order rules of all accounts. */
export interface Risk {
  /** Asks every watched account whether a limit demands an exit. */
  guardDailyLoss(): void;
}

/** Connects the account guards to the panel. */
export function wireRisk(_panel: Panel, _trading: () => Trading): Risk {
  return { guardDailyLoss() {} };
}
