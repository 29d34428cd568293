import { pause } from '../../../shell/abortable';
import type { StorageArea } from '../../../shell/host';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { Dangers } from '../../../trading/dangers/dangers';
import type { FollowReduced } from '../../../trading/dangers/left-orders';
import { createReopenings } from '../../../trading/dangers/reopened';
import type { SentOrders } from '../../../trading/sent-orders';
import type { VenueOrder } from '../../venue/types';
import { hasLists, type RithmicState, type TradingConnection } from './state';

/** The history dates an order about as the list of open orders does. */
const dateSpread = 60_000;
/** For how long the trader may wait for what the history says of an order. */
const historyPatience = 2000;

/** Makes what takes the new reads of all accounts and has positions told that old orders have opened. */
export function followRithmicReopenings(
  connection: Pick<TradingConnection, 'accounts' | 'orders'>,
  { read, since }: Pick<RithmicState, 'read' | 'since'>,
  dangers: Pick<Dangers, 'watch'>,
  followReduced: FollowReduced,
  storage: StorageArea,
  sent: Pick<SentOrders, 'entered'>,
): () => void {
  const { take } = createReopenings(dangers, followReduced, storage, 'rithmicLastSeen');
  const last = new Map<AccountKey, number>();

  /** A list of open orders doesn't tell how those have ended that are gone from it. */
  async function mayHaveFilled(key: AccountKey, { id, created }: VenueOrder): Promise<boolean> {
    const time = Number(created);
    if (!time) return true;
    const history = connection.orders(key, time - dateSpread, time + dateSpread).catch(() => undefined);
    const known = await Promise.race([history, pause(historyPatience).then(() => undefined)]);
    const row = known?.orders?.find(order => order.id === id);
    return !row || Boolean(row.filled);
  }

  return () => {
    for (const { key, label } of connection.accounts())
      for (const snapshot of since(key, last.get(key) ?? 0)) {
        last.set(key, snapshot.begun);
        if (!hasLists(snapshot)) continue;
        const followed = {
          account: key,
          about: label,
          read: () => read(key),
          // The history tells how each order has ended.
          knows: () => true,
          entered: (contract: string, side: number, moment: number) =>
            sent.entered(key, contract, side, moment),
          mayHaveFilled: (order: VenueOrder) => mayHaveFilled(key, order),
        };
        take(followed, snapshot);
      }
  };
}
