import type { MarketState } from '../../feeds/types';
import type { SizingAccount } from '../../journal/sizing/types';
import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import { maxAge } from '../../trading/freshness';
import { reducingOrder } from '../../trading/risk/orders/order-rules';
import type { Side } from '../../trading/sides';
import type { HeldPosition } from './types';

type ContractId = number | string;

/** A position at any venue; a short is below 0. */
export interface InventoryPosition {
  contractId: ContractId;
  quantity: number;
  average?: number;
}

/** A working order at any venue, with what is left to fill. */
export interface InventoryOrder {
  contractId: ContractId;
  quantity: number;
  side: Side;
  /** Of a stop only. */
  stopPrice?: number;
}

/** The positions and the working orders of an account, or of one of its contracts. */
export interface Holdings {
  positions: readonly InventoryPosition[];
  orders: readonly InventoryOrder[];
}

/** What an account has at stake already; what can't be verified is absent. */
export type Inventory = Pick<
  SizingAccount,
  'existingQuantity' | 'existingRisk' | 'existingStopRisk' | 'knownExistingTradingCost' | 'existingRiskBasis'
>;

/** The inventory of an account without a position or an order. */
export const nothingHeld: Inventory = {
  existingQuantity: 0,
  existingRisk: 0,
  existingStopRisk: 0,
  knownExistingTradingCost: 0,
};

const reserveTicks = 2;
const total = (rows: readonly { quantity: number }[]) => rows.reduce((sum, row) => sum + row.quantity, 0);

/** The farthest of the stops that together cover a position. */
function coveringStop(quantity: number, orders: readonly InventoryOrder[]): number | undefined {
  const exit = quantity > 0 ? 'sell' : 'buy';
  const stops = orders.filter(
    ({ side, stopPrice = 0, quantity }) =>
      side === exit && stopPrice > 0 && stopPrice < Infinity && quantity > 0,
  );
  if (!quantity || total(stops) < Math.abs(quantity)) return undefined;
  return (quantity > 0 ? Math.min : Math.max)(...stops.map(({ stopPrice }) => stopPrice!));
}

/** The position of one contract with its stop. */
export function heldPosition(held: Holdings | undefined): HeldPosition {
  if (!held) return {};
  const quantity = total(held.positions);
  return { quantity, average: held.positions[0]?.average, stop: coveringStop(quantity, held.orders) };
}

/** Whether nothing is held or waiting; an unknown account isn't flat. */
export const isFlat = (held: Holdings | undefined): boolean =>
  held !== undefined && !held.orders.length && held.positions.every(({ quantity }) => !quantity);

/** Counts an account's exposure, and its risk where stops on the chart's contract cover all of it. */
export function inventory(
  held: Holdings | undefined,
  chartId: ContractId | undefined,
  market: (Pick<MarketState, 'last' | 'contract'> & { feedReady?: boolean }) | undefined,
  now: number,
): Inventory {
  if (!held) return {};
  const rows = [...held.positions, ...held.orders];
  const isSound = rows.every(({ contractId, quantity }) => contractId && Number.isFinite(quantity));
  if (!isSound || held.orders.some(({ quantity }) => quantity < 0)) return {};

  const contracts = [...new Set(rows.map(({ contractId }) => contractId))]
    .map(id => ({
      id,
      position: total(held.positions.filter(({ contractId }) => contractId === id)),
      orders: held.orders.filter(({ contractId, quantity }) => contractId === id && quantity > 0),
    }))
    .filter(({ position, orders }) => position || orders.length);
  if (!contracts.length) return nothingHeld;
  const existingQuantity = contracts.reduce((sum, { position, orders }) => {
    const [buys, sells] = ['buy', 'sell'].map(side => total(orders.filter(order => order.side === side)));
    return sum + Math.max(Math.abs(position), Math.abs(position + buys), Math.abs(position - sells));
  }, 0);

  const [{ id, position, orders }, other] = contracts;
  const { last, contract, feedReady } = market ?? {};
  const perPoint = dollarsPerPoint(contract) ?? 0;
  const stop = coveringStop(position, orders);
  const isQuoted =
    feedReady && last && Number.isFinite(last.price) && Math.abs(now - last.time) <= maxAge.price;
  const hasEntry = orders.some(({ side, quantity }) => !reducingOrder(position, side, quantity));
  if (other || id !== chartId || hasEntry || stop === undefined || !isQuoted || !contract || !(perPoint > 0))
    return { existingQuantity };
  const distance = Math.max(0, (last.price - stop) * Math.sign(position));
  const dollars = Math.abs(position) * perPoint;
  return {
    existingQuantity,
    existingStopRisk: distance * dollars,
    existingRisk: (distance + reserveTicks * contract.tickSize) * dollars,
    existingRiskBasis: 'stop-plus-two-tick-reserve',
  };
}

/** Something is held whose risk no stop tells. */
export const isUnverified = ({ existingQuantity = 0, existingRisk }: Inventory): boolean =>
  existingQuantity > 0 && existingRisk === undefined;
