import { reducingOrder } from '../../risk/orders/order-rules';
import { fromZirivezSide } from '../../sides';
import { orderTypes } from '../orders/wire';
import { signedSize } from '../records';
import type { OrderBody, ZirivezInventory } from '../types';

/**
 * A resting order that only makes the position smaller. It leaves without a bracket, which would open a new position
 * once the old one is gone.
 */
export const isRestingExit = (
  { type, side, size }: OrderBody,
  { position }: Pick<ZirivezInventory, 'position'>,
): boolean => type !== orderTypes.market && reducingOrder(signedSize(position), fromZirivezSide(side), size);
