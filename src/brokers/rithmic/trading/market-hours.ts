import { whileClosed } from '../../../trading/market-hours';
import type { MarketHours, MovingFigures } from '../../lane/market-hours';
import { closes } from './bare-position';
import type { Mutate } from './mutate';
import type { RithmicState, TradingConnection } from './state';

/** The open results of all positions: they move with the price that the relay sees. */
export const openResults = (
  connection: Pick<TradingConnection, 'accounts'>,
  { read }: Pick<RithmicState, 'read'>,
): MovingFigures =>
  connection
    .accounts()
    .flatMap(({ key }) => read(key)?.positions ?? [])
    .map(({ account, conId, pnl }) => [`${account} ${conId}`, pnl]);

/** Lets no close or reversal leave while the market is closed: the relay would cancel the stops, and sell nothing. */
export const whileOpen =
  (mutate: Mutate, { isClosed }: Pick<MarketHours, 'isClosed'>): Mutate =>
  async (key, action, body, left) =>
    closes.includes(action) && isClosed() ? whileClosed : mutate(key, action, body, left);
