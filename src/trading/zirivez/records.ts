import { maxAge } from '../freshness';
import type { ZirivezAccount, ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../types';
import type { ZirivezScope } from './types';

/** The contracts of an order that aren't filled yet. */
export const remainingSize = (order: Pick<ZirivezOrder, 'size' | 'fillVolume'>): number =>
  order.size - (order.fillVolume ?? 0);

/** Contracts held, negative for a short, 0 when flat. */
export const signedSize = (position: ZirivezPosition | undefined): number =>
  position ? (position.type === 1 ? position.size : -position.size) : 0;

/** The `side` of the orders that reduce a position. */
export const exitSide = (position: ZirivezPosition): 0 | 1 => (position.type === 1 ? 1 : 0);

/** The order can only make the position smaller. */
export const reduces = (
  order: Pick<ZirivezOrder, 'side' | 'size' | 'fillVolume'>,
  position: ZirivezPosition | undefined,
): boolean => !!position && order.side === exitSide(position) && remainingSize(order) <= position.size;

/** "Long 2" or "Short 1". */
export const positionLabel = (position: ZirivezPosition): string =>
  `${position.type === 1 ? 'Long' : 'Short'} ${position.size}`;

/** The position hasn't changed at all between two readings. */
export function samePosition(a: ZirivezPosition | undefined, b: ZirivezPosition | undefined): boolean {
  return (
    !!a && !!b && a.id === b.id && a.type === b.type && a.size === b.size && a.averagePrice === b.averagePrice
  );
}

/** Two readings are of the same trade, though its size may have changed. */
export function sameLocalPosition(a: ZirivezPosition | undefined, b: ZirivezPosition | undefined): boolean {
  return !!a && !!b && a.id === b.id && a.type === b.type && a.creationTimestamp === b.creationTimestamp;
}

const revisionFields = [
  'updateTimestamp',
  'type',
  'side',
  'size',
  'fillVolume',
  'limitPrice',
  'stopPrice',
] as const;

/** The order is still as the trader saw it. */
export const sameOrderRevision = (before: ZirivezOrder, after: ZirivezOrder): boolean =>
  revisionFields.every(field => before[field] === after[field]);

/** The order of a list that is the given one, in whatever revision. */
export const findOrder = (orders: readonly ZirivezOrder[] | undefined, seen: ZirivezOrder | undefined) =>
  orders?.find(
    ({ id, accountId, contractId }) =>
      id === seen?.id && accountId === seen.accountId && contractId === seen.contractId,
  );

/** The open position on a contract. */
export const positionOn = (positions: readonly ZirivezPosition[], contractId: string) =>
  positions.find(
    held =>
      held.contractId === contractId &&
      (held.type === 1 || held.type === 2) &&
      Number.isInteger(held.size) &&
      held.size > 0,
  );

/** When the last trade happened, on this computer's clock. */
export function tradeSeenAt({ tradeTime, clockAhead }: ZirivezScope): number | undefined {
  // A price without a date of its own is on that clock already.
  return tradeTime && Math.min(tradeTime + clockAhead, Math.max(tradeTime, Date.now()));
}

/** The live price is recent enough to arm a level or judge a rule. */
export function hasFreshLocalQuote(scope: ZirivezScope | undefined): boolean {
  return (
    !!scope?.feedReady &&
    Number.isFinite(scope.tradePrice) &&
    Math.abs(Date.now() - (tradeSeenAt(scope) ?? Number.NaN)) <= maxAge.price
  );
}

/** The order can only take the position off: a Limit or a stop on its exit side, no larger than it. */
export const isExitOrder = (order: ZirivezOrder, position: ZirivezPosition): boolean =>
  reduces(order, position) && [1, 3, 4].includes(order.type) && remainingSize(order) >= 1;

/** The Market orders that take contracts off a position and have yet to fill. */
export const closingOrders = (position: ZirivezPosition, orders: readonly ZirivezOrder[]): ZirivezOrder[] =>
  orders.filter(
    ({ type, side, contractId }) =>
      type === 2 && side === exitSide(position) && contractId === position.contractId,
  );

/** The contracts of a position that are on their way out, less those that are on their way to it. */
export function leavingSize(position: ZirivezPosition, orders: readonly ZirivezOrder[]): number {
  const net = orders
    .filter(({ type, contractId }) => type === 2 && contractId === position.contractId)
    .reduce((sum, order) => sum + (order.side === exitSide(position) ? 1 : -1) * remainingSize(order), 0);
  return Math.max(0, net);
}

/** The whole position is on its way out: a second close would open the other side. */
export const isLeaving = (position: ZirivezPosition, orders: readonly ZirivezOrder[]): boolean =>
  leavingSize(position, orders) >= position.size;

/** Nothing but exits works beside the position. */
export const localOrdersCompatible = (orders: readonly ZirivezOrder[], position: ZirivezPosition): boolean =>
  orders.every(order => isExitOrder(order, position));

/** Names a position in the stored locks of a risk profile: its form must not change. */
export const riskPositionKey = (position: ZirivezPosition): string =>
  JSON.stringify([position.contractId, position.id, position.creationTimestamp, position.type]);

/** The contracts of an execution, negative for a sale. */
export const signedFill = ({ side, size }: ZirivezTrade): number => (side === 0 ? size : -size);

/** What may be done on an account: everything, only moving its protections and enforcing its limits, or nothing. */
export function accountRights(account: ZirivezAccount | undefined): 'all' | 'protect' | 'none' {
  if (account?.canTrade !== true) return 'none';
  return account.simulated === false ? 'protect' : 'all';
}

/** An account as the texts name it. */
export const accountName = (account: ZirivezAccount): string => account.name || `Compte #${account.id}`;

/** How every summary starts: the account and the contract. */
export const scopeLabel = ({ account, contract }: Pick<ZirivezScope, 'account' | 'contract'>): string =>
  `${accountName(account)} · ${contract.name}`;
