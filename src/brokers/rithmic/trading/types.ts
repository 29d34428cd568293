import type { AccountKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import type { Dangers } from '../../../trading/dangers/dangers';
import type { RiskProfiles } from '../../../trading/risk/limits/profiles';
import type { OrderMarket } from '../../../trading/risk/types';
import type { SentOrders } from '../../../trading/sent-orders';
import type { Lanes } from '../../lane/lanes';
import type { MarketHours } from '../../lane/market-hours';
import type { Mutate } from './mutate';
import type { OverdueRequests } from './overdue';
import type { RithmicState } from './state';

/** What every operation on a Rithmic account works with. */
export interface RithmicCore {
  state: RithmicState;
  mutate: Mutate;
  overdue: Pick<OverdueRequests, 'has' | 'isElsewhere'>;
  dangers: Pick<Dangers, 'watch' | 'tells'>;
  /** A close of the contract's position has left, from whichever window, and may still trade. */
  isClosing(key: AccountKey, symbol: string): Promise<boolean>;
  sentOrders: Pick<SentOrders, 'isSince' | 'entered'>;
  lanes: Lanes;
  hours: Pick<MarketHours, 'isClosed'>;
  profiles: Pick<RiskProfiles, 'profile' | 'live'>;
  /** The market of an expiry; it knows nothing unless the live chart shows that one. */
  orderMarket(expiry: string): OrderMarket;
  /** The accounts whose limits this page enforces now. */
  guarded(): readonly AccountKey[];
  /** Shows a result that no click has just asked for. */
  report(result: ActionResult): void;
}
