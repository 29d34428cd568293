import { exitSideOf, remainingOf, restingExits } from '../venue/order-rules';
import type { VenueOrder } from '../venue/types';

/** What an account holds in one contract. */
export interface ContractHolding {
  position?: { quantity: number };
  orders: readonly VenueOrder[];
}

const flat = { quantity: 0 };

/** The orders against a position are for more contracts than it has: they can turn it. */
export const canTurn = ({ position: { quantity } = flat, orders }: ContractHolding): boolean =>
  restingExits(orders, exitSideOf(quantity)) > Math.abs(quantity);

/** The contracts of a position for which a stop works, also while the broker has yet to cancel it. */
export function stoppedContracts({ position: { quantity } = flat, orders }: ContractHolding): number {
  const stops = orders.filter(
    ({ type, side }) => type !== 'LMT' && type !== 'MKT' && side === exitSideOf(quantity),
  );
  const covered = stops.reduce((sum, order) => sum + remainingOf(order), 0);
  return Math.min(Math.abs(quantity), covered);
}

/** The contracts of a position that no Market order is about to take off. */
export function freeContracts({ position: { quantity } = flat, orders }: ContractHolding): number {
  const leaving = orders.filter(({ type, side }) => type === 'MKT' && side === exitSideOf(quantity));
  return Math.abs(quantity) - leaving.reduce((sum, order) => sum + remainingOf(order), 0);
}
