import type { StorageArea } from '../shell/host';
import { createSharedValue } from '../shell/shared-value';
import { steadyNow } from '../shell/steady-clock';
import { fieldsOf } from '../shell/values/records';
import type { AccountKey } from './accounts/account-key';

/**
 * Tells every window when an order last left for each account: what another window has opened may be there before a read
 * shows it, and that window may have ended.
 */
export function createSentOrders(area: StorageArea, key: string) {
  const shared = createSharedValue(
    area,
    key,
    stored => fieldsOf(stored) as Readonly<Record<AccountKey, number | undefined>>,
    () => {},
  );
  void shared.load().catch(() => {});
  const note = (account: AccountKey) => shared.change(all => ({ ...all, [account]: steadyNow() }));
  return {
    /** Takes an order that leaves now. A read may overtake it, so its answer counts, too. */
    async follow<Answer>(account: AccountKey, order: Promise<Answer>): Promise<Answer> {
      note(account);
      return order.finally(() => note(account));
    },
    /** An order has left after this moment of the steady clock, from whichever window. */
    isSince: (account: AccountKey, moment: number): boolean => (shared.value[account] ?? 0) > moment,
  };
}

/** The orders that have left for a broker's accounts, from all windows. */
export type SentOrders = ReturnType<typeof createSentOrders>;
