import type { ContractHolding, HeldOrder } from '../../../trading/dangers/contract-holding';
import type { RithmicOrderRequest } from '../rows';

/**
 * Whether an order that hasn't been answered shows in what the account holds: it rests, or it has filled. A position
 * that changed while an earlier order left the list proves nothing.
 */
export function hasArrived(
  { side, quantity = 0 }: Partial<Pick<RithmicOrderRequest, 'side' | 'quantity'>>,
  before: ContractHolding,
  now: ContractHolding,
): boolean {
  const isListed = (id: HeldOrder['id'], { orders }: ContractHolding) =>
    orders.some(order => order.id === id);
  if (
    now.orders.some(
      order => !isListed(order.id, before) && order.side === side && order.quantity === quantity,
    )
  )
    return true;
  const change = (now.position?.quantity ?? 0) - (before.position?.quantity ?? 0);
  const isFilled = change !== 0 && change === (side === 'BUY' ? quantity : -quantity);
  return isFilled && before.orders.every(({ id }) => isListed(id, now));
}
