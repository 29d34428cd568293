import { createLiveState } from '../../feeds/market-state';
import type { LiveMarketState } from '../../feeds/types';
import type { OwnOrder } from './types';

/** A Friday morning in New York. */
export const now = Date.parse('2026-03-06T10:00:30-05:00');

/** A market of 20 dollars a point that last traded at 100. */
export function ladderMarket(id = 'NQ'): LiveMarketState {
  const market = createLiveState('zirivez');
  market.contract = { id, name: `${id}H6`, tickSize: 0.25, tickValue: 5 };
  market.last = { price: 100, time: now };
  return market;
}

/** A working purchase of one contract. */
export const ownOrder = (price: number, more?: Partial<OwnOrder>): OwnOrder => ({
  id: 7,
  side: 'buy',
  price,
  quantity: 1,
  canCancel: true,
  ...more,
});
