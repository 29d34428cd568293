import { messageOf } from '../../../shell/net/failures';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import type { RiskProfiles } from '../../../trading/risk/limits/profiles';
import type { OrderMarket } from '../../../trading/risk/types';
import { type FollowServices, followAccounts, type RelayReads } from '../../lane/followed-accounts';
import { createLanes, type LaneServices } from '../../lane/lanes';
import { watchingCloses } from './bare-position';
import { closingOnce } from './close-once';
import { watchingLateCloses } from './late-close';
import { openResults, whileOpen } from './market-hours';
import { createMutate } from './mutate';
import { createOverdue } from './overdue';
import { followingPlaced } from './placed';
import { createRithmicNews } from './reopened';
import { createRithmicState, hasLists, holding, type TradingConnection } from './state';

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
  const reads: RelayReads = {
    held: (key, expiry) => holding(state.read(key), expiry),
    isReadSince: (key, moment) => state.since(key, moment).length > 0,
    isUnread(key) {
      const snapshot = state.read(key);
      return snapshot !== undefined && !hasLists(snapshot);
    },
    news: createRithmicNews(connection, state),
    figures: () => openResults(connection, state),
  };
  const { follow, sentOrders, hours, ...watch } = followAccounts('rithmic', services, reads);
  const dangers = { ...watch.dangers, follow: () => follow(placed.follow) };
  const overdue = createOverdue(state, lanes, dangers);
  const once = closingOnce(createMutate(connection, state, overdue), state, connection);
  const watched = watchingCloses(once.mutate, state, { dangers, sentOrders, reads }, services.storage);
  const whole = whileOpen(watchingLateCloses(watched, state, dangers, sentOrders), hours);
  const placed = followingPlaced(whole, state, connection, dangers, {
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
