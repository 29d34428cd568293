import { type IbkrRelaySnapshot, pendingIbkrOrder, type RelayOrder, type RelayPosition } from '../snapshot';
import type { IbkrCore, Instrument, Target } from '../types';

/** The open positions and the working orders of an account. */
export interface Holdings {
  positions: readonly RelayPosition[];
  orders: readonly RelayOrder[];
}

const none: Holdings = { positions: [], orders: [] };
// A snapshot holds every ended order of the day, and the chart asks on every frame.
const indexes = new WeakMap<IbkrRelaySnapshot, Map<string, Holdings>>();

/** What an account holds, found once a snapshot. */
export function holdingsOf(snapshot: IbkrRelaySnapshot | undefined, account: string): Holdings {
  if (!snapshot) return none;
  if (!indexes.has(snapshot)) indexes.set(snapshot, new Map());
  const index = indexes.get(snapshot)!;
  if (!index.has(account))
    index.set(account, {
      positions: snapshot.positions?.filter(row => row.account === account && row.quantity) ?? [],
      orders: snapshot.orders?.filter(row => row.account === account && pendingIbkrOrder(row)) ?? [],
    });
  return index.get(account)!;
}

/** What an account holds in one contract. */
export function holdingIn(snapshot: IbkrRelaySnapshot | undefined, account: string, conId: number) {
  const { positions, orders } = holdingsOf(snapshot, account);
  return {
    position: positions.find(row => row.conId === conId),
    orders: orders.filter(row => row.conId === conId),
  };
}

/** What an account holds in a contract, as it was last read. */
export const heldBy = ({ accounts }: IbkrCore, { account, instrument }: Target<Pick<Instrument, 'conId'>>) =>
  holdingIn(accounts.snapshot(), account, instrument.conId);

/** Whether a position or an order is no stock: only those are liquidated. */
export const isFuture = ({ secType }: Pick<RelayPosition, 'secType'>): boolean => secType !== 'STK';
