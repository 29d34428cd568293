import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The one door through which a prepared order leaves, and the panel that shows what came of it. */
export interface Desk {
  /** An order waits for the trader's confirmation. */
  hasStagedOrder(): boolean;
}

/** Connects the order desk, the confirmation bar and the account's panel. */
export function wireOrderDesk(_panel: Panel, _trading: () => Trading): Desk {
  return { hasStagedOrder: () => false };
}
