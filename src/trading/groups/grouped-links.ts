import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { isRecord } from '../../shell/values/records';
import { type AccountKey, isRithmic } from '../accounts/account-key';
import type { GroupedOrderLink } from './types';

const storageKey = 'linkedTradingOrders';
const mostKeys = 500;

/** A link as it is stored: JSON has no maps. */
type StoredLink = Omit<GroupedOrderLink, 'orders'> & { orders: [AccountKey, number | string][] };

/** Rithmic names its orders by texts, the others by whole numbers. */
export const validLinkedOrderId = (key: AccountKey, id: unknown): id is number | string =>
  isRithmic(key) ? typeof id === 'string' && id !== '' : Number.isSafeInteger(id);

const linkKey = (key: AccountKey, id: number | string) => `${key}:${id}`;
const text = (value: unknown) => (typeof value === 'string' ? value : undefined);

function parseLink(stored: unknown): StoredLink[] {
  if (!isRecord(stored) || typeof stored.contract !== 'string' || !Array.isArray(stored.orders)) return [];
  const orders = new Map<AccountKey, number | string>(
    stored.orders.filter(
      pair => Array.isArray(pair) && typeof pair[0] === 'string' && validLinkedOrderId(pair[0], pair[1]),
    ),
  );
  if (orders.size < 2) return [];
  const { contract, symbol, mode } = stored;
  return [{ contract, symbol: text(symbol), mode: text(mode), orders: [...orders] }];
}

const parseLinks = (stored: unknown): readonly StoredLink[] =>
  Array.isArray(stored) ? stored.flatMap(parseLink) : [];

/** The newest links, each whole: an entry that is cut in two would be cancelled by halves. */
function newest(links: readonly StoredLink[]): readonly StoredLink[] {
  const kept: StoredLink[] = [];
  let keys = 0;
  for (const link of links.toReversed()) {
    keys += link.orders.length;
    if (keys > mostKeys) break;
    kept.unshift(link);
  }
  return kept;
}

/**
 * Which orders left together, so that cancelling one cancels all, from whichever window. They outlive a reload of the
 * window.
 */
export function createGroupedLinks(area: StorageArea) {
  const index = new Map<string, GroupedOrderLink>();
  const shared = createSharedValue(area, storageKey, parseLinks, () => {
    index.clear();
    for (const stored of shared.value) {
      const link = { ...stored, orders: new Map(stored.orders) };
      for (const [key, id] of link.orders) index.set(linkKey(key, id), link);
    }
  });

  return {
    find: (key: AccountKey, id: number | string) => index.get(linkKey(key, id)),
    remember(link: GroupedOrderLink): void {
      if (link.orders.size < 2) return;
      void shared.change(links => newest([...links, { ...link, orders: [...link.orders] }]));
    },
    restore: (): Promise<void> => shared.load().catch(() => {}),
  };
}

/** The links of all windows. */
export type GroupedLinks = ReturnType<typeof createGroupedLinks>;
