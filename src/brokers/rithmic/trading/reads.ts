import { pause } from '../../../shell/abortable';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { PricedOrder } from '../../../trading/sent-orders';
import type { RelayReads } from '../../lane/followed-accounts';
import { rithmicLate, rithmicPromise } from '../times';
import { hasLists, holding, type RithmicState, type TradingConnection } from './state';

/** What the reads of all accounts tell, with what the history says of their old orders. */
export function createRithmicReads(
  connection: Pick<TradingConnection, 'accounts' | 'orders'>,
  { read, since }: Pick<RithmicState, 'read' | 'since'>,
): RelayReads {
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

  return {
    held: (key, expiry) => holding(read(key), expiry),
    isReadSince: (key, moment) => since(key, moment).length > 0,
    isUnread(key) {
      const snapshot = read(key);
      return snapshot !== undefined && !hasLists(snapshot);
    },
    news: () =>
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
      }),
    /** The open results of all positions: they move with the price that the relay sees. */
    figures: () =>
      connection
        .accounts()
        .flatMap(({ key }) => read(key)?.positions ?? [])
        .map(({ account, conId, pnl }) => [`${account} ${conId}`, pnl]),
  };
}
