import type { StorageArea } from '../../shell/host';
import { isRecord } from '../../shell/values/records';
import { type AccountKey, isRithmic } from '../accounts/account-key';
import type { GroupedOrderLink } from './types';

const storageKey = 'linkedTradingOrders';
const mostKeys = 500;

/** Rithmic names its orders by texts, the others by whole numbers. */
export const validLinkedOrderId = (key: AccountKey, id: unknown): id is number | string =>
  isRithmic(key) ? typeof id === 'string' && id !== '' : Number.isSafeInteger(id);

const linkKey = (key: AccountKey, id: number | string) => `${key}:${id}`;
const text = (value: unknown) => (typeof value === 'string' ? value : undefined);

function parseLink(stored: unknown): GroupedOrderLink | undefined {
  if (!isRecord(stored) || typeof stored.contract !== 'string' || !Array.isArray(stored.orders))
    return undefined;
  const orders = new Map<AccountKey, number | string>(
    stored.orders.filter(
      pair => Array.isArray(pair) && typeof pair[0] === 'string' && validLinkedOrderId(pair[0], pair[1]),
    ),
  );
  if (orders.size < 2) return undefined;
  return { contract: stored.contract, symbol: text(stored.symbol), mode: text(stored.mode), orders };
}

/** Which orders left together, so that cancelling one cancels all. They outlive a reload of the window. */
export function createGroupedLinks(area: Pick<StorageArea, 'get' | 'set'>) {
  const index = new Map<string, GroupedOrderLink>();

  return {
    find: (key: AccountKey, id: number | string) => index.get(linkKey(key, id)),
    remember(link: GroupedOrderLink): void {
      if (link.orders.size < 2) return;
      for (const [key, id] of link.orders) index.set(linkKey(key, id), link);
      for (const oldest of index.keys()) if (index.size > mostKeys) index.delete(oldest);
      const stored = [...new Set(index.values())].map(kept => ({ ...kept, orders: [...kept.orders] }));
      area.set({ [storageKey]: stored }).catch(() => {});
    },
    async restore(): Promise<void> {
      const stored = (await area.get(storageKey).catch(() => undefined))?.[storageKey];
      for (const link of Array.isArray(stored) ? stored.map(parseLink) : [])
        for (const [key, id] of link?.orders ?? [])
          if (!index.has(linkKey(key, id))) index.set(linkKey(key, id), link!);
    },
  };
}

/** The links of a window. */
export type GroupedLinks = ReturnType<typeof createGroupedLinks>;
