import type { BookOrder, BookPosition, Side } from './types';

/** 1 for a purchase, -1 for a sale. */
export const direction = (side: Side) => (side === 'buy' ? 1 : -1);

/** The price of the grid that is nearest. */
export const onGrid = (price: number, tickSize: number) =>
  +(Math.round(price / tickSize) * tickSize).toFixed(8);

/** Whole cents. */
export const cents = (amount: number) => Math.round(amount * 100) / 100 || 0;

/** Whether a price is at or beyond the trigger of a stop. */
export const reachesStop = (side: Side, stop: number, price: number) => (price - stop) * direction(side) >= 0;

/** The trigger of a trailing stop after a trade: it follows the market and never goes back. */
export function trailedStop({ side, stop, trail }: BookOrder, price: number): number {
  return side === 'buy' ? Math.min(stop!, price + trail!) : Math.max(stop!, price - trail!);
}

/** The price at which an order fills against a price of the market. A limit that was resting gets its own. */
export function fillPrice(order: BookOrder, price: number, resting: boolean): number | undefined {
  if (order.stop !== undefined && !order.triggered) return undefined;
  if (order.limit === undefined) return price;
  if ((order.limit - price) * direction(order.side) < 0) return undefined;
  return resting ? order.limit : price;
}

/** What a fill of a signed quantity makes of a holding, and the points that it realizes on all closed contracts. */
export function afterFill(
  held: Pick<BookPosition, 'quantity' | 'average'> | undefined,
  bought: number,
  price: number,
) {
  const { quantity: before = 0, average = 0 } = held ?? {};
  const quantity = before + bought;
  if (before * bought >= 0)
    return { quantity, average: (average * before + price * bought) / quantity, points: null };
  const closed = Math.min(Math.abs(before), Math.abs(bought)) * Math.sign(before);
  return { quantity, average: quantity * before < 0 ? price : average, points: (price - average) * closed };
}
