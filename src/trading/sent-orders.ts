import type { StorageArea } from '../shell/host';
import { createPastMoments } from '../shell/past-moments';
import { createSharedValue } from '../shell/shared-value';
import { steadyNow } from '../shell/steady-clock';
import { isRecord, readFields } from '../shell/values/records';
import type { AccountKey } from './accounts/account-key';
import type { HeldOrder } from './dangers/contract-holding';

/** An order at a price, as its broker can be asked for it. */
export type PricedOrder = Pick<HeldOrder, 'id' | 'created'>;

/** An order that isn't an exit. */
interface Entry {
  account: AccountKey;
  contract: string;
  /** Below 0 for a sale. */
  quantity: number;
  /** When it left. */
  at: number;
  /** Not of a Market order: it fills at once. */
  priced?: PricedOrder;
}

/** For how many ms an entry may explain what a read shows. */
const memory = 60_000;

const isEntry = (stored: unknown): stored is Entry =>
  isRecord(stored) &&
  typeof stored.account === 'string' &&
  typeof stored.contract === 'string' &&
  Number.isFinite(stored.quantity) &&
  Number.isFinite(stored.at) &&
  (stored.priced === undefined || isRecord(stored.priced));

/**
 * Tells every window when an order last left for each account: what another window has opened may be there before a read
 * shows it, and that window may have ended.
 */
export function createSentOrders(area: StorageArea, key: string) {
  const past = createPastMoments();
  const shared = createSharedValue<Readonly<Record<AccountKey, number | undefined>>>(
    area,
    key,
    stored => readFields(stored, at => (typeof at === 'number' ? past(at) : undefined)),
    () => {},
  );
  const entries = createSharedValue(
    area,
    `${key}Entries`,
    (stored): readonly Entry[] =>
      (Array.isArray(stored) ? stored.filter(isEntry) : []).map(entry => ({ ...entry, at: past(entry.at) })),
    () => {},
  );
  for (const value of [shared, entries]) void value.load().catch(() => {});
  /** The accounts of this window's entries that have no answer yet. */
  const entering: AccountKey[] = [];
  const since = (account: AccountKey, contract: string, side: number, moment: number) =>
    entries.value.filter(
      entry =>
        entry.account === account &&
        entry.contract === contract &&
        entry.at >= moment &&
        entry.quantity * side > 0,
    );
  const isSince = (account: AccountKey, moment: number): boolean => (shared.value[account] ?? 0) > moment;
  const note = (account: AccountKey) => shared.change(all => ({ ...all, [account]: steadyNow() }));
  return {
    /** Takes an order that leaves now, and whether it is no exit. A read may overtake it, so its answer counts, too. */
    async follow<Answer>(account: AccountKey, order: Promise<Answer>, isEntry = false): Promise<Answer> {
      note(account);
      if (isEntry) entering.push(account);
      return order.finally(() => {
        if (isEntry) entering.splice(entering.indexOf(account), 1);
        note(account);
      });
    },
    /** Waits for what the other windows have just noted, which is told to this one only a little later. */
    read: () => shared.load().catch(() => {}),
    /** An order has left after this moment of the steady clock, from whichever window. */
    isSince,
    /** The same, and a contract may have been entered lately: what has left need not be for another. */
    mayHaveEntered: (account: AccountKey, contract: string, moment: number): boolean =>
      isSince(account, moment) &&
      entries.value.some(entry => entry.account === account && entry.contract === contract),
    /** An entry has left after this moment, from whichever window, or this one still waits for its answer. */
    hasEntered: (account: AccountKey, moment: number): boolean =>
      entering.includes(account) ||
      entries.value.some(entry => entry.account === account && entry.at > moment),
    /**
     * Takes a Market order that leaves now to open or to turn a position, or one at a price that the broker has taken.
     * Gives what to call if it is refused.
     */
    enter(account: AccountKey, contract: string, quantity: number, priced?: PricedOrder): () => void {
      const at = steadyNow();
      const isOther = (entry: Entry) => entry.at !== at || entry.account !== account;
      const isYoung = (entry: Entry) => Math.abs(at - entry.at) < memory;
      entries.change(all => [...all.filter(isYoung), { account, contract, quantity, at, priced }]);
      return () => entries.change(all => all.filter(isOther));
    },
    /** The contracts that Market entries of any window may have put on a side (1 or -1) since a moment. */
    entered: (account: AccountKey, contract: string, side: number, moment: number): number =>
      since(account, contract, side, moment).reduce(
        (sum, { quantity, priced }) => sum + (priced ? 0 : Math.abs(quantity)),
        0,
      ),
    /** The same, with the entries at a price of which the broker says that they have filled. */
    async filled(
      hasFilled: (order: PricedOrder) => Promise<boolean>,
      ...which: Parameters<typeof since>
    ): Promise<number> {
      const sizes = since(...which).map(async ({ quantity, priced }) =>
        !priced || (await hasFilled(priced)) ? Math.abs(quantity) : 0,
      );
      return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
    },
  };
}

/** The orders that have left for a broker's accounts, from all windows. */
export type SentOrders = ReturnType<typeof createSentOrders>;
