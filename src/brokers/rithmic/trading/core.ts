import { messageOf } from '../../../shell/net/failures';
import { createDangers } from '../../lane/dangers';
import { createLanes, type LaneServices } from '../../lane/lanes';
import { watchingCloses } from './bare-position';
import { createMutate } from './mutate';
import { createOverdue } from './overdue';
import { repeatingCloses } from './repeated-close';
import { createRithmicState, type TradingConnection } from './state';
import type { RithmicCore } from './types';

/** What trading at Rithmic needs of the page. */
export interface RithmicServices
  extends Pick<LaneServices, 'review' | 'dismissReview' | 'changed'>,
    Pick<RithmicCore, 'orderMarket' | 'guarded'> {
  connection: TradingConnection;
  profiles: RithmicCore['profiles'] & LaneServices['profiles'];
  /** Rings a danger. */
  alarm(text: string): void;
}

/** Puts snapshots, lanes and the way to the relay together. */
export function createRithmicCore(services: RithmicServices) {
  const { connection, profiles, orderMarket, guarded } = services;
  const state = createRithmicState(connection, services.changed);
  const lanes = createLanes({
    ...services,
    busyText: 'Une opération de trading est en cours.',
    describe: messageOf,
  });
  const dangers = createDangers(lanes.busy, services.alarm);
  const overdue = createOverdue(state, lanes.exiting, dangers);
  const repeating = repeatingCloses(createMutate(connection, state, overdue), state);
  const mutate = watchingCloses(repeating, state, dangers);
  return { state, lanes, dangers, mutate, overdue, profiles, orderMarket, guarded };
}
