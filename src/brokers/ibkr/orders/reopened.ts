import type { StorageArea } from '../../../shell/host';
import { ibkrKey } from '../../../trading/accounts/account-key';
import type { Dangers } from '../../../trading/dangers/dangers';
import type { FollowReduced } from '../../../trading/dangers/left-orders';
import { createReopenings } from '../../../trading/dangers/reopened';
import type { SentOrders } from '../../../trading/sent-orders';
import type { VenueOrder } from '../../venue/types';
import { holdingsOf } from '../account/holdings';
import type { IbkrAccounts } from '../accounts';
import { isEndedOrder, isListed } from '../snapshot';

/** TWS has lost sight of these, or says that they traded. */
const mayBeFilled = ['Filled', 'Absent des ordres ouverts TWS'];

/** Makes what takes each new snapshot and has positions told that old orders have opened. */
export function followIbkrReopenings(
  accounts: Pick<IbkrAccounts, 'snapshot' | 'lastRead'>,
  dangers: Pick<Dangers, 'watch'>,
  followReduced: FollowReduced,
  storage: StorageArea,
  sent: Pick<SentOrders, 'entered'>,
): () => void {
  const { take } = createReopenings(dangers, followReduced, storage, 'ibkrLastSeen');
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const snapshot = accounts.snapshot();
    const begun = accounts.lastRead();
    if (!snapshot?.positionsReady || !snapshot.ordersReady || begun <= last) return;
    last = begun;
    for (const id of snapshot.accounts.filter(id => isListed(snapshot, id))) {
      const rowOf = (order: VenueOrder) =>
        accounts.snapshot()?.orders?.find(row => row.account === id && row.id === order.id);
      const followed = {
        account: ibkrKey(id),
        about: `IBKR · ${id}`,
        read: () => holdingsOf(accounts.snapshot(), id),
        // TWS tells of today's orders only.
        knows: (order: VenueOrder) => rowOf(order) !== undefined,
        entered: (contract: string, side: number, moment: number) =>
          sent.entered(ibkrKey(id), contract, side, moment),
        async mayHaveFilled(order: VenueOrder) {
          const row = rowOf(order);
          return !row || Boolean(row.filled) || !isEndedOrder(row.status) || mayBeFilled.includes(row.status);
        },
      };
      take(followed, { begun, ...holdingsOf(snapshot, id) });
    }
  };
}
