import type { StorageArea } from '../../shell/host';
import type { AccountKey } from '../../trading/accounts/account-key';
import { exitSideOf, remainingOf, restingExits } from '../venue/order-rules';
import type { VenueOrder, VenuePosition } from '../venue/types';
import type { Dangers } from './dangers';
import { createLastSeen, type SeenContract } from './last-seen';

/** A read of an account, and when it began by the steady clock. */
export interface AccountRead {
  begun: number;
  positions: readonly VenuePosition[];
  orders: readonly VenueOrder[];
}

/** An account whose orders are followed. */
export interface FollowedAccount {
  account: AccountKey;
  /** The account in words. */
  about: string;
  /** Its last read. */
  read(): Pick<AccountRead, 'positions'> | undefined;
  /** The broker can't tell that this order, which is no longer listed as it was, ended without a fill. */
  mayHaveFilled(order: VenueOrder): Promise<boolean>;
}

/** For how many ms an order that is gone from the list may be yet to show in the position. */
const listLag = 15_000;

interface LeftOrder {
  order: VenueOrder;
  /** When a read last listed it as it was. */
  seenAt: number;
  isAsked?: boolean;
  /** The broker has yet to answer. */
  isAwaited?: boolean;
}

interface Contract extends SeenContract {
  /** What was open when its last positions ended. */
  left: Map<VenueOrder['id'], LeftOrder>;
}

const quantityOf = (positions: readonly VenuePosition[], contract: VenueOrder['conId']) =>
  positions.find(({ conId }) => conId === contract)?.quantity ?? 0;

/** What an ended position leaves behind: not what has ended it, nor a Market order that was to turn it. */
function leftBy(
  { quantity, orders }: Contract,
  now: number,
  open: readonly VenueOrder[],
): readonly VenueOrder[] {
  if (!now) return open.filter(({ type }) => type !== 'MKT');
  return orders.filter(order => order.type !== 'MKT' || remainingOf(order) <= Math.abs(quantity));
}

/** Takes a read of a contract. Gives the orders of ended positions that may have opened the one it shows. */
function follow(
  contract: Contract,
  quantity: number,
  orders: readonly VenueOrder[],
  begun: number,
): LeftOrder[] {
  const { left, quantity: before } = contract;
  const side = Math.sign(quantity);
  if (before && side !== Math.sign(before))
    for (const order of leftBy(contract, quantity, orders))
      if (!left.has(order.id)) left.set(order.id, { order, seenAt: begun });
  Object.assign(contract, { quantity, orders });
  const suspects: LeftOrder[] = [];
  for (const [id, row] of left) {
    const now = orders.find(order => order.id === id);
    if (now && remainingOf(now) === remainingOf(row.order)) row.seenAt = begun;
    else if (begun - row.seenAt > listLag) left.delete(id);
    else if (!row.isAsked && side === (row.order.side === 'BUY' ? 1 : -1)) suspects.push(row);
  }
  return suspects;
}

/** The orders may have taken the position as far as it has gone. Of a target and its stop only one fills. */
function mayExplain(orders: readonly VenueOrder[], change: number): boolean {
  const side = exitSideOf(-change);
  const protections = orders.filter(({ protection }) => protection);
  const others = orders.filter(order => !order.protection && order.side === side);
  const size = others.reduce((sum, order) => sum + remainingOf(order), restingExits(protections, side));
  return size >= Math.abs(change);
}

/** Goes on from what an earlier page has seen. The trader may have traded elsewhere since. */
function resumed({ conId, quantity, orders }: SeenContract, { begun, positions }: AccountRead): Contract {
  const left = quantity ? [] : orders.map(order => [order.id, { order, seenAt: begun }] as const);
  const isExplained = mayExplain(orders, quantityOf(positions, conId) - quantity);
  return { conId, quantity, orders: isExplained ? orders : [], left: new Map(left) };
}

/**
 * Follows the orders that positions leave behind, whatever has ended them. No order is cancelled by itself, so a line
 * and the alarm tell of a position that one of them has opened: nobody has asked for it.
 */
export function createReopenings(
  { watch, tells }: Pick<Dangers, 'watch' | 'tells'>,
  area: StorageArea,
  key: string,
) {
  const lastSeen = createLastSeen(area, key);
  const accounts = new Map<AccountKey, Map<VenueOrder['conId'], Contract>>();

  async function judge({ account, about, read, mayHaveFilled }: FollowedAccount, row: LeftOrder) {
    const { conId, symbol, side } = row.order;
    row.isAsked = row.isAwaited = true;
    const hasFilled = await mayHaveFilled(row.order);
    row.isAwaited = false;
    if (!hasFilled) return;
    const opened = side === 'BUY' ? 1 : -1;
    const text = `${about} · ${symbol} · Position ouverte par un ordre resté après une fermeture. Vérifie-la.`;
    const stands = () => quantityOf(read()?.positions ?? [], conId) * opened > 0;
    watch({ account, name: `reopened ${conId}`, text, stands, whileBusy: true, isNews: true }, 0);
  }

  /** Takes the next read of an account. */
  return async (followed: FollowedAccount, read: AccountRead): Promise<void> => {
    await lastSeen.loaded;
    const { account } = followed;
    const { begun, positions, orders } = read;
    const contracts =
      accounts.get(account) ?? new Map(lastSeen.of(account).map(seen => [seen.conId, resumed(seen, read)]));
    accounts.set(account, contracts);
    for (const { conId } of [...positions, ...orders])
      if (!contracts.has(conId)) contracts.set(conId, { conId, quantity: 0, orders: [], left: new Map() });
    for (const [conId, contract] of contracts) {
      const own = orders.filter(order => order.conId === conId);
      for (const row of follow(contract, quantityOf(positions, conId), own, begun)) void judge(followed, row);
    }
    // Should this page end before the trader has read of a position, the next is to find it again.
    const isOpen = ({ conId, left }: Contract) =>
      [...left.values()].some(({ isAwaited }) => isAwaited) || tells(account, `reopened ${conId}`);
    lastSeen.keep(account, contracts.values(), isOpen);
  };
}
