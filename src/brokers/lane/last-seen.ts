import { pause } from '../../shell/abortable';
import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import { sameJson } from '../../shell/values/same-json';
import type { AccountKey } from '../../trading/accounts/account-key';
import type { VenueOrder } from '../venue/types';

/** What an account held in a contract, and its orders; while it is flat, those that a position has left. */
export interface SeenContract {
  conId: VenueOrder['conId'];
  quantity: number;
  orders: readonly VenueOrder[];
}

type Seen = Readonly<Record<AccountKey, readonly SeenContract[] | undefined>>;

/** For how many ms the watch of this page may wait for what the one before has left. */
const patience = 1500;

/** What tells of a fill; the prices of an order may change all the time. */
function essence(order: VenueOrder): VenueOrder {
  const { id, account, conId, symbol, side, type, status, quantity, remaining, protection, created } = order;
  return { id, account, conId, symbol, side, type, status, quantity, remaining, protection, created };
}

/** Keeps what the windows have last read of each account: its orders go on filling while no window runs. */
export function createLastSeen(area: StorageArea, key: string) {
  const parse = (stored: unknown) => fieldsOf(stored) as Seen;
  const shared = createSharedValue(area, key, parse, () => {});
  const of = (account: AccountKey) => shared.value[account] ?? [];
  return {
    loaded: Promise.race([shared.load().catch(() => {}), pause(patience)]),
    of,
    /** Keeps the contracts of an account. Of one that is `open` the next start is to find what was kept before. */
    keep<Contract extends SeenContract>(
      account: AccountKey,
      contracts: Iterable<Contract>,
      isOpen: (contract: Contract) => boolean,
    ): void {
      const before = of(account);
      const after = [...contracts].flatMap(contract => {
        const { conId, quantity } = contract;
        const known = before.filter(seen => seen.conId === conId);
        if (isOpen(contract)) return known;
        const isLeft = ({ id }: VenueOrder) => known.some(seen => seen.orders.some(order => order.id === id));
        const orders = contract.orders.filter(order => quantity || isLeft(order)).map(essence);
        return quantity || orders.length ? [{ conId, quantity, orders }] : [];
      });
      if (!sameJson(before, after)) shared.change(all => ({ ...all, [account]: after }));
    },
  };
}
