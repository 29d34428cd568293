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
  side: number;
  resting: readonly VenueOrder[];
  /** What was open when its last positions ended. */
  left: Map<VenueOrder['id'], LeftOrder>;
}

const sideOf = (positions: readonly VenuePosition[], contract: VenueOrder['conId']) =>
  Math.sign(positions.find(({ conId }) => conId === contract)?.quantity ?? 0);

/** Takes a read of a contract. Gives the orders of ended positions that may have opened the one it shows. */
function follow(
  contract: Contract,
  side: number,
  resting: readonly VenueOrder[],
  begun: number,
): LeftOrder[] {
  const { left, side: before } = contract;
  if (before && side !== before)
    // Between two reads an order may have come beside the position. With a new one it may be that one's own.
    for (const order of [...contract.resting, ...(side ? [] : resting)])
      if (!left.has(order.id)) left.set(order.id, { order, seenAt: begun });
  Object.assign(contract, { side, resting });
  const suspects: LeftOrder[] = [];
  for (const [id, row] of left) {
    const now = resting.find(order => order.id === id);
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
    const stands = () => sideOf(read()?.positions ?? [], conId) === opened;
    watch({ account, name: `reopened ${conId}`, text, stands, whileBusy: true, isNews: true }, 0);
  }

  /** Takes the next read of an account. */
  return (followed: FollowedAccount, { begun, positions, orders }: AccountRead): void => {
    const contracts = accounts.get(followed.account) ?? new Map<VenueOrder['conId'], Contract>();
    accounts.set(followed.account, contracts);
    for (const { conId } of [...positions, ...orders])
      if (!contracts.has(conId)) contracts.set(conId, { side: 0, resting: [], left: new Map() });
    for (const [conId, contract] of contracts) {
      const resting = orders.filter(order => order.conId === conId && order.type !== 'MKT');
      for (const row of follow(contract, sideOf(positions, conId), resting, begun)) void judge(followed, row);
    }
  };
}
