import { ZirivezError } from '../../../feeds/zirivez/zirivez-rest';
import { roundToTick } from '../../../market-time/levels/price-grid';
import type { ZirivezOrder } from '../../types';
import { isSessionEnd } from '../account/under-session';
import type { OrderTypeKey, PriceFields, WritePath } from '../types';

/** VevozudU's code of each type that can be sent. */
export const orderTypes: Readonly<Record<OrderTypeKey, number>> = {
  limit: 1,
  market: 2,
  'stop-market': 4,
  trailing: 5,
  'join-bid': 6,
  'join-ask': 7,
};

/** The name of each of VevozudU's codes. */
export const typeLabels: Readonly<Record<number, string>> = {
  1: 'Limit',
  2: 'Market',
  3: 'Stop Limit',
  4: 'Stop Market',
  5: 'Trailing Stop',
  6: 'Join Bid',
  7: 'Join Ask',
};

/** The field that carries the price of a placement, by code. */
export const priceFields: Readonly<Record<number, 'limitPrice' | 'stopPrice' | 'trailPrice' | undefined>> = {
  1: 'limitPrice',
  4: 'stopPrice',
  5: 'trailPrice',
};

/** "Achat 2 · Limit". */
export const zirivezOrderLabel = (order: Pick<ZirivezOrder, 'side' | 'size' | 'type'>): string =>
  `${order.side === 0 ? 'Achat' : 'Vente'} ${order.size} · ${typeLabels[order.type] ?? 'Ordre'}`;

/** The price at which an order works; a Market, trailing or joining order has none. */
export function zirivezOrderPrice(
  order: Pick<ZirivezOrder, 'type' | 'limitPrice' | 'stopPrice'>,
): number | undefined {
  if (order.type === 1) return order.limitPrice ?? undefined;
  return order.type === 3 || order.type === 4 ? (order.stopPrice ?? undefined) : undefined;
}

/** The order can be given another price. */
export const canMove = (order: ZirivezOrder): boolean => Number.isFinite(zirivezOrderPrice(order));

/** The fields that move an order to a price; a Stop Limit keeps the distance of its limit. */
export function protectivePriceFields(
  order: ZirivezOrder,
  price: number,
  tickSize: number,
): PriceFields | undefined {
  if (order.type === 1) return { limitPrice: price };
  if (order.type === 4) return { stopPrice: price };
  if (order.type !== 3) return undefined;
  const distance = (order.limitPrice ?? Number.NaN) - (order.stopPrice ?? Number.NaN);
  return { stopPrice: price, limitPrice: roundToTick(price + distance, tickSize) };
}

/** The price on the contract's grid, when it lies there but for rounding dust. No future is sold for nothing. */
export function alignedPrice(price: number | undefined, tickSize: number): number | undefined {
  if (price === undefined || price <= 0) return undefined;
  const rounded = roundToTick(price, tickSize);
  return Math.abs(rounded - price) <= tickSize / 10_000 ? rounded : undefined;
}

const tagStart = 'extension-';

/** The tag by which an order of this system is recognised at VevozudU. */
export const newCustomTag = (): string => `${tagStart}${crypto.randomUUID()}`;

/** Whether an order is one of this system's. */
export const isOwnTag = (tag: string | null | undefined): tag is string => !!tag?.startsWith(tagStart);

const undecidedCodes: Record<WritePath, number[]> = {
  '/Order/place': [6, 7],
  '/Order/modify': [],
  '/Order/cancel': [4, 5],
  '/Position/closeContract': [7, 8],
};

/** What a failed write means once it has left. Only a refusal that could be read is one, or that of an ended session. */
export function writeOutcome(path: WritePath, error: unknown): 'refused' | 'unknown' {
  if (isSessionEnd(error)) return 'refused';
  if (!(error instanceof ZirivezError) || !error.declined) return 'unknown';
  const undecided =
    error.status >= 500 || error.status === 408 || undecidedCodes[path].includes(error.errorCode ?? 0);
  return undecided ? 'unknown' : 'refused';
}
