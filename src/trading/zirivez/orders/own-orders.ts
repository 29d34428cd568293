import type { StorageArea } from '../../../shell/host';
import { createPastMoments } from '../../../shell/past-moments';
import { createSharedValue } from '../../../shell/shared-value';
import { steady, steadyNow } from '../../../shell/steady-clock';
import { isRecord } from '../../../shell/values/records';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { isOver } from '../account/open-now';
import type { CloseRequest } from '../management/close';
import { exitSide, remainingSize } from '../records';
import { listLag } from '../times';
import type { OrderBody, ZirivezInventory } from '../types';
import type { Turn } from './turn';
import { orderTypes } from './wire';

/** An order that has left from a window of this extension. */
export interface OwnOrder extends Pick<OrderBody, 'contractId' | 'type' | 'side' | 'size'> {
  accountId: number;
  tag: string;
  /** The contracts that the account held then, negative for a short. */
  held: number;
  /** When it left, on the clock that all windows share. */
  at: number;
  /** Once VevozudU has named it. */
  id?: number;
  /** Its window has found it in the lists. */
  isSeen?: true;
  /** What VevozudU makes for it when it fills. */
  takeProfit: boolean;
  stopLoss: boolean;
}

/** A resting order may fill much later. */
const most = 60;

const isOwnOrder = (value: unknown): value is OwnOrder =>
  isRecord(value) &&
  typeof value.tag === 'string' &&
  typeof value.contractId === 'string' &&
  [value.accountId, value.type, value.side, value.size, value.held, value.at].every(Number.isFinite);

/** Keeps the last orders of all windows: what one has sent is no news to the trader in another. */
export function createOwnOrders(area: StorageArea, key: string) {
  const past = createPastMoments();
  const parse = (stored: unknown) =>
    (Array.isArray(stored) ? stored.filter(isOwnOrder) : []).map(order => ({ ...order, at: past(order.at) }));
  const shared = createSharedValue<readonly OwnOrder[]>(area, key, parse, () => {});
  void shared.load().catch(() => {});
  return {
    /** Takes an order that leaves now. */
    note(accountId: number, tag: string, body: OrderBody, held: number): void {
      const { contractId, type, side, size, takeProfitBracket, stopLossBracket } = body;
      const order: OwnOrder = {
        accountId,
        tag,
        contractId,
        type,
        side,
        size,
        held,
        at: steadyNow(),
        takeProfit: !!takeProfitBracket,
        stopLoss: !!stopLossBracket,
      };
      shared.change(all => [...all, order].slice(-most));
    },
    /** Adds what is known by now of the orders with these tags. */
    amend: (tags: readonly string[], news: Pick<OwnOrder, 'id' | 'isSeen'>) =>
      shared.change(all => all.map(order => (tags.includes(order.tag) ? { ...order, ...news } : order))),
    /** The orders that had left for a contract by a moment. */
    before: (accountId: number, contractId: string, moment: number): OwnOrder[] =>
      shared.value.filter(
        order => order.accountId === accountId && order.contractId === contractId && order.at <= moment,
      ),
  };
}

/** The last orders of all windows. */
export type OwnOrders = ReturnType<typeof createOwnOrders>;

/** The take-profits and stops that VevozudU has made for an order: they follow it, and cover no more than its contracts. */
function bracketOf(
  { id = 0, side, size, takeProfit, stopLoss }: OwnOrder,
  orders: readonly ZirivezOrder[],
): ZirivezOrder[] {
  const types = [takeProfit && orderTypes.limit, stopLoss && orderTypes['stop-market']];
  const made: ZirivezOrder[] = [];
  for (const type of types) {
    let room = size;
    for (const order of orders) {
      if (order.type !== type || order.side === side || order.id < id || order.customTag) continue;
      room -= remainingSize(order);
      if (room >= 0) made.push(order);
    }
  }
  return made;
}

/** The contracts to which a position may have grown by these orders alone. */
function grownBy(own: readonly OwnOrder[], position: ZirivezPosition): number {
  const direction = position.type === 1 ? 1 : -1;
  const additions = own.filter(({ side }) => side !== exitSide(position));
  return additions.reduce((held, order) => Math.max(held, direction * order.held) + order.size, 0);
}

/** An order that the lists don't show yet, as they will. */
const unlisted = ({ accountId, contractId, type, side, size, tag }: OwnOrder, id: number): ZirivezOrder => ({
  id,
  accountId,
  contractId,
  type,
  side,
  size,
  customTag: tag,
});

/**
 * Adds to what the trader saw, and to the first read of his close, the orders that had left by his click from any window,
 * with what VevozudU has made of them: none of it is news to him, and he wants it gone.
 */
export function withOwnOrders(
  { core, scope, exit }: Turn,
  request: CloseRequest,
  read: ZirivezInventory,
): { request: CloseRequest; read: ZirivezInventory } {
  const { accountId, services } = core;
  // Inside a VevozudU page a close covers only what the trader has confirmed.
  if (!exit || services.authorizeWrite) return { request, read };
  const click = steady(exit.askedAt);
  const orderIds = request.seen?.orderIds ?? new Set<number>();
  const own = services.ownOrders.before(accountId, scope.contract.id, click);
  const isWorking = ({ id }: OwnOrder) => id !== undefined && orderIds.has(id);
  // What is older has long shown in the position and the orders that he saw.
  const recent = own.filter(order => isWorking(order) || click - order.at < listLag);

  const resting = recent.flatMap(order => {
    const { id, type } = order;
    const isShown = id === undefined || read.orders.some(listed => listed.id === id);
    return isShown || type === orderTypes.market || isWorking(order) ? [] : unlisted(order, id);
  });
  const all = { ...read, orders: [...read.orders, ...resting.filter(order => !isOver(core, order))] };
  if (!request.seen) return { request, read: all };

  const tags = new Set(own.map(({ tag }) => tag));
  const positionBrackets = services.hasPositionBrackets() && read.position;
  const made = recent.flatMap(order => {
    const entry = positionBrackets
      ? { ...order, size: positionBrackets.size, takeProfit: true, stopLoss: true }
      : order;
    return bracketOf(
      entry,
      isWorking(order) ? read.orders.filter(({ id }) => !orderIds.has(id)) : read.orders,
    );
  });
  const known = all.orders.filter(order => tags.has(order.customTag ?? '') || made.includes(order));
  const { position } = request.seen;
  const seen: CloseRequest['seen'] = {
    position: position && { ...position, size: Math.max(position.size, grownBy(recent, position)) },
    orderIds: request.seen.orderIds && new Set([...orderIds, ...known.map(({ id }) => id)]),
  };
  return { request: { ...request, seen }, read: all };
}
