import type { LiveMarketState } from '../../../feeds/types';
import type { StorageArea } from '../../../shell/host';
import { messageOf } from '../../../shell/net/failures';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { createDangers } from '../../../trading/dangers/dangers';
import { followReducedPositions } from '../../../trading/dangers/left-orders';
import { createSentOrders } from '../../../trading/sent-orders';
import { createLanes, type LaneServices } from '../../lane/lanes';
import { createMarketHours } from '../../lane/market-hours';
import { watchingCloses } from './bare-position';
import { closingOnce } from './close-once';
import { watchingLateCloses } from './late-close';
import { openResults, whileOpen } from './market-hours';
import { createMutate } from './mutate';
import { createOverdue } from './overdue';
import { followingPlaced } from './placed';
import { followRithmicReopenings } from './reopened';
import { createRithmicState, hasLists, holding, type TradingConnection } from './state';
import type { RithmicCore } from './types';

/** What trading at Rithmic needs of the page. */
export interface RithmicServices
  extends Pick<LaneServices, 'review' | 'dismissReview' | 'changed'>,
    Pick<RithmicCore, 'orderMarket' | 'guarded' | 'report'> {
  connection: TradingConnection;
  profiles: RithmicCore['profiles'] & LaneServices['profiles'];
  /** The live market; none during a replay. */
  market(): LiveMarketState | undefined;
  /** What all windows share, and the next start finds. */
  storage: StorageArea;
  /** Rings a danger. */
  alarm(text: string): void;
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
  function isUnread(key: AccountKey): boolean {
    const snapshot = state.read(key);
    return snapshot !== undefined && !hasLists(snapshot);
  }
  const { follow, ...others } = createDangers(isUnread, services.alarm);
  const followReduced = followReducedPositions(services.storage, 'rithmicReducedPositions', others, {
    held: (key, expiry) => holding(state.read(key), expiry),
    isReadSince: (key, moment) => state.since(key, moment).length > 0,
  });
  const sentOrders = createSentOrders(services.storage, 'rithmicSentOrders');
  const followReopenings = followRithmicReopenings(
    connection,
    state,
    others,
    followReduced,
    services.storage,
    sentOrders,
  );
  const hours = createMarketHours(services.market, () => openResults(connection, state));
  const dangers = {
    ...others,
    follow() {
      hours.look();
      followReopenings();
      placed.follow();
      return follow();
    },
  };
  const overdue = createOverdue(state, lanes, dangers);
  const once = closingOnce(createMutate(connection, state, overdue), state, connection);
  const watched = watchingCloses(once.mutate, state, dangers, services.storage, sentOrders);
  const whole = whileOpen(watchingLateCloses(watched, state, dangers, sentOrders), hours);
  const placed = followingPlaced(whole, state, connection, others, {
    report,
    refused: ({ key, symbol, id }) => void once.forget(key, symbol, id),
  });
  const { mutate } = placed;
  const { isClosing } = once;
  return {
    state,
    lanes,
    dangers,
    followReduced,
    hours,
    mutate,
    isClosing,
    sentOrders,
    overdue,
    profiles,
    orderMarket,
    guarded,
    report,
  };
}
