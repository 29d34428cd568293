import { pause } from '../../../shell/abortable';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { PricedOrder } from '../../../trading/sent-orders';
import type { FollowedRead } from '../../lane/followed-accounts';
import { rithmicLate, rithmicPromise } from '../times';
import { hasLists, type RithmicState, type TradingConnection } from './state';

/** Makes what gives the new reads of all accounts, with what the history tells of their old orders. */
export function createRithmicNews(
  connection: Pick<TradingConnection, 'accounts' | 'orders'>,
  { read, since }: Pick<RithmicState, 'read' | 'since'>,
) {
  const last = new Map<AccountKey, number>();

  /** A list of open orders doesn't tell how those have ended that are gone from it. */
  async function mayHaveFilled(key: AccountKey, { id, created }: PricedOrder): Promise<boolean> {
    const time = Number(created);
    if (!time) return true;
    const history = connection
      .orders(key, time - rithmicLate.listDate, time + rithmicLate.listDate)
      .catch(() => undefined);
    const known = await Promise.race([history, pause(rithmicPromise.history).then(() => undefined)]);
    const row = known?.orders?.find(order => order.id === id);
    return !row || Boolean(row.filled);
  }

  return (): readonly FollowedRead[] =>
    connection.accounts().flatMap(({ key, label }) => {
      const followed = {
        account: key,
        about: label,
        read: () => read(key),
        // The history tells how each order has ended.
        knows: () => true,
        mayHaveFilled: (order: PricedOrder) => mayHaveFilled(key, order),
      };
      const news = since(key, last.get(key) ?? 0);
      last.set(key, news.at(-1)?.begun ?? last.get(key) ?? 0);
      return news.filter(hasLists).map(snapshot => [followed, snapshot] as const);
    });
}
