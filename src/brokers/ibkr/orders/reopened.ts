import { ibkrKey } from '../../../trading/accounts/account-key';
import type { PricedOrder } from '../../../trading/sent-orders';
import type { FollowedRead } from '../../lane/followed-accounts';
import { holdingsOf } from '../account/holdings';
import type { IbkrAccounts } from '../accounts';
import { isEndedOrder, isListed } from '../snapshot';

/** TWS has lost sight of these, or says that they traded. */
const mayBeFilled = ['Filled', 'Absent des ordres ouverts TWS'];

/** Makes what gives the accounts of each new snapshot, with what TWS tells of their old orders. */
export function createIbkrNews(accounts: Pick<IbkrAccounts, 'snapshot' | 'lastRead'>) {
  let last = Number.NEGATIVE_INFINITY;
  return (): readonly FollowedRead[] => {
    const snapshot = accounts.snapshot();
    const begun = accounts.lastRead();
    if (!snapshot?.positionsReady || !snapshot.ordersReady || begun <= last) return [];
    last = begun;
    return snapshot.accounts
      .filter(id => isListed(snapshot, id))
      .map(id => {
        const rowOf = (order: PricedOrder) =>
          accounts.snapshot()?.orders?.find(row => row.account === id && row.id === order.id);
        const followed = {
          account: ibkrKey(id),
          about: `IBKR · ${id}`,
          read: () => holdingsOf(accounts.snapshot(), id),
          // TWS tells of today's orders only.
          knows: (order: PricedOrder) => rowOf(order) !== undefined,
          async mayHaveFilled(order: PricedOrder) {
            const row = rowOf(order);
            return (
              !row || Boolean(row.filled) || !isEndedOrder(row.status) || mayBeFilled.includes(row.status)
            );
          },
        };
        return [followed, { begun, ...holdingsOf(snapshot, id) }];
      });
  };
}
