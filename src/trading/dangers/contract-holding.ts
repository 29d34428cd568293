/** A working order, as far as its dangers go; each broker numbers or names orders and contracts in its own way. */
export interface HeldOrder {
  id: number | string;
  conId: number | string;
  symbol: string;
  side: 'BUY' | 'SELL';
  type: 'MKT' | 'LMT' | 'STP' | 'STP LMT' | 'TRAIL';
  quantity: number;
  remaining?: number;
  created?: number | string;
  /** It came with an entry, or guards a position. */
  protection?: boolean;
}

/** An open position, as far as its dangers go. */
export interface HeldPosition {
  conId: number | string;
  symbol: string;
  /** Long above 0. */
  quantity: number;
  entryPrice?: number;
  average?: number;
}

/** The average price of a position: another one hardly has the same. */
export const priceOf = (position: HeldPosition | undefined): number | undefined =>
  position?.entryPrice ?? position?.average;

/** The size of a position with its side. */
export const sizeText = (quantity: number): string =>
  `${quantity > 0 ? 'Long' : 'Short'} ${Math.abs(quantity)}`;

/** What an account holds in one contract. */
export interface ContractHolding {
  position?: Pick<HeldPosition, 'quantity'>;
  orders: readonly HeldOrder[];
}

/** The contracts of an order that are still to be filled. */
export const remainingOf = (order: Pick<HeldOrder, 'quantity' | 'remaining'>): number =>
  order.remaining ?? order.quantity;

/** The side that closes a position. */
export const exitSideOf = (quantity: number): HeldOrder['side'] => (quantity > 0 ? 'SELL' : 'BUY');

/** The contracts that the working orders of a side may still take off: of a target and its stop only one fills. */
export function restingExits(orders: readonly HeldOrder[], side: HeldOrder['side']): number {
  const sum = (isTarget: boolean) =>
    orders
      .filter(order => order.side === side && (order.type === 'LMT') === isTarget)
      .reduce((total, order) => total + remainingOf(order), 0);
  return Math.max(sum(true), sum(false));
}

const flat = { quantity: 0 };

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
