import { pause } from '../../shell/abortable';
import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { isRecord, readFields } from '../../shell/values/records';
import { sameJson } from '../../shell/values/same-json';
import type { AccountKey } from '../accounts/account-key';
import type { HeldOrder } from './contract-holding';

/** What an account held in a contract, and its orders; while it is flat, those that a position has left. */
export interface SeenContract {
  conId: HeldOrder['conId'];
  quantity: number;
  /** The average price of the position: another one hardly has the same. */
  price?: number;
  orders: readonly HeldOrder[];
  /** Those of them that rested before the position was turned, and the size that it had then. */
  older?: readonly HeldOrder['id'][];
  turned?: number;
  /** An old order has opened the position, and the trader has yet to take note of it. */
  isNews?: boolean;
}

/** A contract as a page follows it, with the orders that its ended positions have left. */
type FollowedContract = SeenContract & { left: ReadonlyMap<HeldOrder['id'], unknown> };

/** By account and contract. */
type Seen = Readonly<Record<AccountKey, Readonly<Record<string, SeenContract>> | undefined>>;

/** The ms between two tries to read the storage. */
const retryDelay = 2000;

const isOrder = (stored: unknown): stored is HeldOrder =>
  isRecord(stored) && stored.id !== undefined && (stored.side === 'BUY' || stored.side === 'SELL');

const isSeen = (stored: unknown): stored is SeenContract =>
  isRecord(stored) &&
  typeof stored.quantity === 'number' &&
  Array.isArray(stored.orders) &&
  stored.orders.every(isOrder);

/** Makes sense of what is stored of an account. */
export type ParseAccount = (stored: unknown) => unknown;

const parse = (stored: unknown, upgrade: ParseAccount): Seen =>
  readFields(stored, contracts =>
    readFields(upgrade(contracts), (seen, id) =>
      isSeen(seen) && String(seen.conId) === id ? seen : undefined,
    ),
  );

/** What tells of a fill; the prices of an order may change all the time. */
function essence(order: HeldOrder): HeldOrder {
  const { id, conId, symbol, side, type, quantity, remaining, created } = order;
  return { id, conId, symbol, side, type, quantity, remaining, created };
}

/**
 * Keeps what the windows have last read of each account: its orders go on filling while no window runs. `upgrade` makes an
 * account of what an earlier version has kept.
 */
export function createLastSeen(area: StorageArea, key: string, upgrade: ParseAccount = stored => stored) {
  const shared = createSharedValue(
    area,
    key,
    stored => parse(stored, upgrade),
    () => {},
  );

  async function load(): Promise<void> {
    for (;;)
      try {
        return await shared.load();
      } catch {
        await pause(retryDelay);
      }
  }

  return {
    /** Until then nothing may be kept: it would take the place of what this page has yet to find. */
    loaded: load(),
    accounts: (): AccountKey[] => Object.keys(shared.value),
    of: (account: AccountKey): readonly SeenContract[] => Object.values(shared.value[account] ?? {}),
    /** Keeps contracts of an account as they are now. Where `isNews` says nothing, it stays as it was. */
    keep(account: AccountKey, contracts: readonly FollowedContract[]): void {
      // They go on changing, and the storage may take its time.
      const rows = contracts.map(contract => ({ ...contract }));
      function update(all: Seen): Seen {
        const after = { ...all[account] };
        for (const { conId, quantity, price, left, isNews, turned, orders: open } of rows) {
          const known = after[conId];
          // Another window may have seen the position that has left an order.
          const isLeft = ({ id }: HeldOrder) => left.has(id) || known?.orders.some(order => order.id === id);
          const orders = open.filter(order => quantity || isLeft(order)).map(essence);
          const older = quantity && turned ? orders.flatMap(({ id }) => (left.has(id) ? id : [])) : [];
          const wasNews = known?.isNews && known.quantity * quantity > 0;
          after[conId] = {
            conId,
            quantity,
            price,
            orders,
            ...(older.length && { older, turned }),
            isNews: (isNews ?? wasNews) || undefined,
          };
          if (!quantity && !orders.length) delete after[conId];
        }
        return sameJson(all[account] ?? {}, after) ? all : { ...all, [account]: after };
      }
      if (update(shared.value) !== shared.value) shared.change(update);
    },
  };
}
