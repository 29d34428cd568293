import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { isRecord } from '../../shell/values/records';
import { type AccountKey, isRithmic } from '../accounts/account-key';
import type { GroupedOrderLink } from './types';

const storageKey = 'linkedTradingOrders';
const mostKeys = 500;

/** A link as it is stored: JSON has no maps. */
interface StoredLink extends Omit<GroupedOrderLink, 'orders'> {
  orders: [AccountKey, number | string][];
  /** Names the entry while accounts have yet to answer it. */
  entry?: string;
  /** The link keys of what the trader has cancelled meanwhile; an order may join after its own cancellation. */
  cancelled?: string[];
}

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
  const { contract, symbol, mode, cancelled } = stored;
  const link = { contract, symbol: text(symbol), mode: text(mode), orders: [...orders] };
  const entry = text(stored.entry);
  if (entry) return [{ ...link, entry, cancelled: Array.isArray(cancelled) ? cancelled : [] }];
  return orders.size < 2 ? [] : [link];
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
    /** Begins the link of an entry that leaves. Each order joins it as soon as its account has answered. */
    begin(about: Omit<GroupedOrderLink, 'orders'>) {
      const entry = crypto.randomUUID();
      const change = (update: (link: StoredLink) => StoredLink[]) =>
        void shared.change(links =>
          newest(links.flatMap(link => (link.entry === entry ? update(link) : link))),
        );
      void shared.change(links => [...links, { ...about, orders: [], entry, cancelled: [] }]);
      return {
        /** Gives the orders that must go, since the trader has cancelled one of the entry's. */
        join(key: AccountKey, id: number | string): GroupedOrderLink['orders'] {
          change(link => [{ ...link, orders: [...link.orders, [key, id]] }]);
          const { orders = [], cancelled = [] } = shared.value.find(link => link.entry === entry) ?? {};
          const left = orders.filter(order => !cancelled.includes(linkKey(...order)));
          if (left.length === orders.length) return new Map();
          change(link => [{ ...link, cancelled: [...cancelled, ...left.map(order => linkKey(...order))] }]);
          return new Map(left);
        },
        /** All have answered. One order alone is managed like any other of its account. */
        end: () => change(({ entry: _, cancelled: __, ...link }) => (link.orders.length < 2 ? [] : [link])),
      };
    },
    /** The trader cancels an order. Gives its link, all of whose orders are to go with it. */
    cancel(key: AccountKey, id: number | string): GroupedOrderLink | undefined {
      const found = index.get(linkKey(key, id));
      const gone = [[key, id] as const, ...(found?.orders ?? [])].map(order => linkKey(...order));
      const note = (link: StoredLink) =>
        link.entry ? { ...link, cancelled: [...(link.cancelled ?? []), ...gone] } : link;
      void shared.change(links => (links.some(({ entry }) => entry) ? links.map(note) : links));
      return found;
    },
    restore: (): Promise<void> => shared.load().catch(() => {}),
  };
}

/** The links of all windows. */
export type GroupedLinks = ReturnType<typeof createGroupedLinks>;
