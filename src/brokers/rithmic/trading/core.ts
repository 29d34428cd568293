import { messageOf } from '../../../shell/net/failures';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import { whileClosed } from '../../../trading/market-hours';
import type { RiskProfiles } from '../../../trading/risk/limits/profiles';
import type { OrderMarket } from '../../../trading/risk/types';
import { type FollowServices, followAccounts } from '../../lane/followed-accounts';
import { createLanes, type LaneServices } from '../../lane/lanes';
import { closingOnce } from './close-once';
import { namingLimits } from './limit-close';
import { rithmicRiskMetrics } from './metrics';
import { createMutate, type Mutate } from './mutate';
import { createOverdue } from './overdue';
import { followingPlaced } from './placed';
import { createRithmicReads } from './reads';
import { createRithmicState, type TradingConnection } from './state';
import { closes, watchingCloses } from './watched-closes';

/** What trading at Rithmic needs of the page. */
export interface RithmicServices
  extends Pick<LaneServices, 'review' | 'dismissReview' | 'changed'>,
    FollowServices {
  connection: TradingConnection;
  profiles: Pick<RiskProfiles, 'profile' | 'live' | 'runEntry'>;
  /** The market of an expiry; it knows nothing unless the live chart shows that one. */
  orderMarket(expiry: string): OrderMarket;
  /** The accounts whose limits this page enforces now. */
  guarded(): readonly AccountKey[];
  /** Shows a result that no click has just asked for. */
  report(result: ActionResult): void;
}

/** Puts snapshots, lanes and the way to the relay together. */
export function createRithmicCore(services: RithmicServices) {
  const { connection, profiles, orderMarket, guarded, report } = services;
  const state = createRithmicState(connection, services.changed);
  const lanes = createLanes({
    ...services,
    busyText: 'Une opération de trading est en cours.',
    describe: messageOf,
  });
  const reads = createRithmicReads(connection, state);
  const { follow, sentOrders, hours, ...watch } = followAccounts('rithmic', services, reads);
  const dangers = { ...watch.dangers, follow: () => follow(placed.follow, once.follow) };
  const overdue = createOverdue(state, lanes, dangers);
  const once = closingOnce(createMutate(connection, state, overdue), state, connection);
  const exitDangers = namingLimits(dangers, key =>
    guarded().includes(key)
      ? profiles.live(key, rithmicRiskMetrics(state, key)).liquidation?.label
      : undefined,
  );
  const followers = { dangers: exitDangers, sentOrders, reads };
  const watched = watchingCloses(once.mutate, state, followers, services.storage);
  // While the market is closed the relay would cancel the stops, and sell nothing.
  const whole: Mutate = async (key, action, body, left) =>
    closes.includes(action) && hours.isClosed() ? whileClosed : watched(key, action, body, left);
  const placed = followingPlaced(whole, state, connection, exitDangers, {
    report,
    refused: ({ key, symbol, id }) => void once.forget(key, symbol, id),
  });
  return {
    state,
    lanes,
    dangers,
    hours,
    mutate: placed.mutate,
    isClosing: once.isClosing,
    sentOrders,
    overdue,
    profiles,
    orderMarket,
    guarded,
    report,
  };
}

/** What every operation on a Rithmic account works with. */
export type RithmicCore = ReturnType<typeof createRithmicCore>;
