import type { AccountKey } from '../../../trading/accounts/account-key';
import type { RiskProfiles } from '../../../trading/risk/limits/profiles';
import type { OrderMarket } from '../../../trading/risk/types';
import type { Lanes } from '../../lane/lanes';
import type { Mutate } from './mutate';
import type { OverdueRequests } from './overdue';
import type { RithmicState } from './state';

/** What every operation on a Rithmic account works with. */
export interface RithmicCore {
  state: RithmicState;
  mutate: Mutate;
  overdue: Pick<OverdueRequests, 'has'>;
  lanes: Lanes;
  profiles: Pick<RiskProfiles, 'profile' | 'live'>;
  /** The market of an expiry; it knows nothing unless the live chart shows that one. */
  orderMarket(expiry: string): OrderMarket;
  /** The accounts whose limits this page enforces now. */
  guarded(): readonly AccountKey[];
}
