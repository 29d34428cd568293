import { readSoon, type Turn } from '../orders/turn';
import { closingOrders, isLeaving } from '../records';
import type { ZirivezInventory } from '../types';
import { cancelWhatever } from './cancel-for-close';

/**
 * Leaves a position to the close of it that waits in the market: cancelled, that one would come to nothing. Gives what is
 * to be closed all the same: what has no such close, or has grown beside it.
 */
export async function leaveToClose(
  turn: Turn,
  read: ZirivezInventory,
  byTrader: boolean,
): Promise<ZirivezInventory | undefined> {
  const { position, orders } = read;
  const closing = position ? closingOrders(position, orders) : [];
  if (!position || !isLeaving(position, closing)) return read;
  const others = orders.filter(order => !closing.includes(order));
  // What else works there could add to the position meanwhile, or open the next.
  const isEnough = isLeaving(position, orders);
  if (isEnough && !byTrader) return undefined;
  const { left } = await cancelWhatever(turn, others, read);
  const mayGrow = others.some(({ id, type }) => type === 2 && left.has(id));
  return isEnough || !mayGrow ? undefined : ((await readSoon(turn)) ?? read);
}
