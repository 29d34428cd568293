import type { AccountKey } from '../../trading/accounts/account-key';
import { remainingOf } from '../venue/order-rules';
import type { VenueOrder, VenuePosition } from '../venue/types';
import type { Dangers } from './dangers';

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
}

interface Contract {
  quantity: number;
  orders: readonly VenueOrder[];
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

/**
 * Follows the orders that positions leave behind, whatever has ended them. No order is cancelled by itself, so a line
 * and the alarm tell of a position that one of them has opened: nobody has asked for it.
 */
export function createReopenings({ watch }: Pick<Dangers, 'watch'>) {
  const accounts = new Map<AccountKey, Map<VenueOrder['conId'], Contract>>();

  async function judge({ account, about, read, mayHaveFilled }: FollowedAccount, row: LeftOrder) {
    const { conId, symbol, side } = row.order;
    row.isAsked = true;
    if (!(await mayHaveFilled(row.order))) return;
    const opened = side === 'BUY' ? 1 : -1;
    const text = `${about} · ${symbol} · Position ouverte par un ordre resté après une fermeture. Vérifie-la.`;
    const stands = () => quantityOf(read()?.positions ?? [], conId) * opened > 0;
    watch({ account, name: `reopened ${conId}`, text, stands, whileBusy: true, isNews: true }, 0);
  }

  /** Takes the next read of an account. */
  return (followed: FollowedAccount, { begun, positions, orders }: AccountRead): void => {
    const contracts = accounts.get(followed.account) ?? new Map<VenueOrder['conId'], Contract>();
    accounts.set(followed.account, contracts);
    for (const { conId } of [...positions, ...orders])
      if (!contracts.has(conId)) contracts.set(conId, { quantity: 0, orders: [], left: new Map() });
    for (const [conId, contract] of contracts) {
      const own = orders.filter(order => order.conId === conId);
      for (const row of follow(contract, quantityOf(positions, conId), own, begun)) void judge(followed, row);
    }
  };
}
