/*
 * Follows orders from broker answers to the filtered journal list, with in-memory storage, fake
 * timers and a stubbed `fetch`. The IBKR tests let the save delay pass and then open another
 * instance on the same storage, which plays a reload or a second window. The others send rows
 * through `fetchOrders` and `selectOrders`, or through `rithmicRow` alone.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { RelayOrder } from '../ibkr/snapshot';
import { period, selectOrders } from './dialog';
import { fetchOrders, journalAccounts, rithmicRow } from './fetch-orders';
import { createIbkrOrders } from './journal';

const order = (id: number, more = {}) =>
  ({
    id,
    account: 'DU1',
    conId: 7,
    symbol: 'MNQH6',
    side: 'BUY',
    type: 'LMT',
    status: 'Submitted',
    ...more,
  }) as RelayOrder;
const snapshot = (orders: RelayOrder[]) => ({
  connected: true,
  mode: 'paper' as const,
  accounts: ['DU1'],
  orders,
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('an IBKR order keeps the time at which it was first seen, also over a reload', async () => {
  vi.useFakeTimers({ now: 1000 });
  const storage = createMemoryArea();
  // Order 2 is a preview and order 3 names an account that the snapshot does not list, so only
  // order 1 may be kept.
  createIbkrOrders(storage, () => {}).capture(
    snapshot([order(1), order(2, { preview: true }), order(3, { account: 'other' })]),
  );
  await vi.advanceTimersByTimeAsync(5000);
  const reloaded = createIbkrOrders(storage, () => {});
  // The clock now stands at 6000 and loading has not been awaited, yet the row must show 1000:
  // merging with the stored row takes the smaller time.
  reloaded.capture(snapshot([order(1, { status: 'Erreur IBKR 201' })]));
  await reloaded.loaded;
  expect(reloaded.rows()).toMatchObject([{ number: 1, time: 1000, status: 'Rejeté', account: 'ibkr:DU1' }]);
});

test('an IBKR order that only one window saw stays when another stores its own', async () => {
  vi.useFakeTimers({ now: 1000 });
  const storage = createMemoryArea();
  const [here, there] = [createIbkrOrders(storage, () => {}), createIbkrOrders(storage, () => {})];
  await Promise.all([here.loaded, there.loaded]);
  here.capture(snapshot([order(1)]));
  // Both saves wait the same 850 ms, so each has to merge into the stored list instead of
  // replacing it.
  there.capture(snapshot([order(2)]));
  await vi.advanceTimersByTimeAsync(5000);
  const reloaded = createIbkrOrders(storage, () => {});
  await reloaded.loaded;
  for (const kept of [here, there, reloaded])
    expect(kept.rows().map(row => row.number)).toEqual(expect.arrayContaining([1, 2]));
});

test('the earliest IBKR orders give way, once', async () => {
  const changed = vi.fn();
  const kept = createIbkrOrders(createMemoryArea(), changed);
  await kept.loaded;
  const orders = Array.from({ length: 2501 }, (_, index) => order(index + 1));
  // The first two snapshots bring news and the third none, hence two calls. Each is a new object,
  // so it is the comparison of rows that keeps the third silent, and order 1 is cut before it can
  // return.
  for (const listed of [orders.slice(0, 10), orders, orders]) kept.capture(snapshot(listed));
  expect([kept.rows().length, kept.rows()[0].number, changed.mock.calls.length]).toEqual([2500, 2, 2]);
});

test('the brokers merge within New York dates, and one that fails is named', async () => {
  const at = (clock: string) => Date.parse(`2026-03-${clock}-05:00`);
  const own = {
    accountId: 4,
    contractId: 'C',
    type: 2,
    side: 1,
    status: 2,
    creationTimestamp: '2026-03-05T15:00Z',
  };
  // Order 3 belongs to account 5 while account 4 is asked for, so it gets no row.
  const orders = [
    { ...own, id: 1 },
    { ...own, id: 2 },
    { ...own, id: 3, accountId: 5 },
  ];
  vi.stubGlobal('fetch', async () => Response.json({ success: true, errorCode: 0, orders }));
  const accounts = journalAccounts({
    token: 'token',
    zirivez: [{ id: 4 }],
    ibkr: [],
    pollIbkr() {},
    rithmic: ['a', 'b'].map(key => ({ key, label: key })),
    contractName: () => 'MNQH6',
    async rithmicOrders(key) {
      if (key === 'b') throw new Error('Panne.');
      // Without a status text, 2 filled and 0 remaining read as "Exécuté"; order 8 has a text,
      // which goes first.
      const row = { symbol: 'NQH6', side: 1, filled: 2, remaining: 0 };
      return [
        { ...row, id: '8', time: at('05T23:59'), status: 'Cancelled' },
        { ...row, id: '7', time: at('05T00:00') },
        { ...row, id: '9', time: at('06T00:00') },
      ];
    },
  });
  const filter = {
    from: '2026-03-05',
    to: '2026-03-05',
    account: '',
    type: '',
    status: '',
    side: '',
    contract: '',
  };
  const { rows, failures } = await fetchOrders(accounts, period(filter)!, new AbortController().signal);
  const shown = (change = {}) =>
    selectOrders(rows, { ...filter, ...change }, accounts).map(
      row => `${row.number} ${row.side} ${row.status}`,
    );
  expect(failures).toBe('b · Panne.');
  // 15:00Z is 10:00 in New York, which puts orders 1 and 2 between 23:59 and midnight; their equal
  // times leave the higher number first.
  expect(shown()).toEqual(['8 Achat Annulé', '2 Vente Exécuté', '1 Vente Exécuté', '7 Achat Exécuté']);
  // The filter text is trimmed and upper-cased, and "MNQ" is found in MNQH6 but not in NQH6.
  expect(shown({ contract: ' mnq' })).toHaveLength(2);
  // A first date after the last one gives no period, and so no rows.
  expect(shown({ from: '2026-03-06' })).toEqual([]);
});

test.each([
  ['Annulé', 'Annulé'],
  ['Cancelled', 'Annulé'],
  ['Refusé', 'Rejeté'],
  ['Rejeté', 'Rejeté'],
  ['Rejected', 'Rejeté'],
  ['Cancel Pending', 'Annulation en attente'],
  ['Annulation demandée', 'Annulation en attente'],
  ['Cancel Rejected', 'Ouvert'],
  ['Annulation refusée', 'Ouvert'],
])('a Rithmic order that is "%s" reads "%s"', (status, shown) => {
  // With 1 still remaining, the quantities alone would read "Ouvert", so any other result comes
  // from the text. The last two texts fall back to that: the order is still open after its
  // cancellation was turned down.
  const order = { id: '7', time: 5, symbol: 'MNQH6', side: 1, filled: 1, remaining: 1, status };
  expect(rithmicRow(order, 'R')?.status).toBe(shown);
});
