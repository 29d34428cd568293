/*
 * Runs a trading window against a simulated broker and checks what its view shows and which reads
 * it makes. Each test opens its window into the shared `t`, directly or through `withHub`, and
 * `afterEach` ends it. From there a test feeds hub events or sets faults, lets time go by with
 * `pass`, and looks at the view or the broker.
 */
import { afterEach, expect, test } from 'vitest';
import type { AccountHandlers } from '../../../feeds/zirivez/zirivez-hubs';
import { first, openTrading, pass, second, settled, type Trading } from '../trading.fixture';

let t: Trading;
afterEach(() => t.end());

/**
 * Opening a window reads too, so tests compare two counts instead of expecting a total.
 */
const reads = (path: string) => t.broker.reads.filter(read => read.path === path).length;

/** A window whose user hub is in the test's hand. */
async function withHub(at?: string) {
  const hubs: AccountHandlers[] = [];
  t = await openTrading(
    { at },
    {
      connectAccount(_token, _id, handlers) {
        hubs.push(handlers);
        // Closing does nothing here, so a test can still speak through the handlers of a
        // connection that the window has left.
        return { close() {} };
      },
    },
  );
  hubs[0].ready();
  await pass(100);
  return hubs;
}

test('events are read in bursts, never twice, and within a budget', async () => {
  const [hub] = await withHub();
  const order = (id: number) =>
    hub.order!({ id, accountId: first, contractId: t.broker.mnq, type: 1, side: 0, size: 1 });
  const before = reads('/Order/searchOpen');
  // Three orders in one burst, then the first one again, make a single read together.
  for (const id of [1, 2, 3]) order(id);
  await pass(500);
  order(1);
  await pass(500);
  expect(reads('/Order/searchOpen') - before).toBe(1);
  // A hundred new orders 300 ms apart take 30 s; a read for each would make 100.
  for (let id = 10; id < 110; id++) {
    order(id);
    await pass(300);
  }
  // The budget of 24, and the ten reads of the clock.
  expect(reads('/Order/searchOpen') - before).toBeGreaterThan(30);
  expect(reads('/Order/searchOpen') - before).toBeLessThanOrEqual(34);
});

test.each([
  [429, 30_000],
  [500, 6000],
])('a read that fails with %s leaves the view stale for %s ms', async (status, pause) => {
  t = await openTrading();
  t.faults.set({ answers: [{ path: '/Position/searchOpen', times: 1, status }] });
  await settled(t.chart().refresh());
  // For 429 the view is still stale after 29,900 ms and must have recovered by 33,100 ms; for 500
  // the two moments are 5,900 and 9,100 ms.
  await pass(pause - 100);
  expect(t.view()).toMatchObject({ stale: true, canSend: false });
  await pass(3200);
  expect(t.view()).toMatchObject({ stale: false, canSend: true });
});

test('the hub’s executions count at once, hold against a late read, and can be voided', async () => {
  const [hub] = await withHub();
  const trade = {
    id: 7,
    accountId: first,
    contractId: t.broker.mnq,
    orderId: 1,
    side: 0,
    size: 1,
    price: 20_000,
  };
  hub.trade({
    ...trade,
    profitAndLoss: null,
    fees: 1.5,
    commissions: 0.74,
    creationTimestamp: new Date().toISOString(),
  });
  // No profit yet, so only the costs count: 1.5 + 0.74 = 2.24.
  expect(t.view().stats?.daily).toBeCloseTo(-2.24);
  await pass(20_000);
  expect(t.view().stats?.daily).toBeCloseTo(-2.24);
  // The same id, now voided, takes the execution out again.
  hub.trade({ ...trade, voided: true });
  expect(t.view().stats).toMatchObject({ daily: 0, trades: [] });
});

test('at 18:00 in New York the day starts at 0', async () => {
  t = await openTrading({ at: '2026-03-05T16:59' });
  await t.enter();
  expect(t.view().stats?.daily).toBeLessThan(0);
  // With the trade reads failing, the 0 can't come from a new list: the change of day alone must
  // bring it. 16:59 plus 61 minutes and 3 seconds is 18:00:03.
  t.faults.set({ answers: [{ path: '/Trade/search', times: 9999, status: 500 }] });
  await pass(61 * 60_000 + 3000);
  expect(t.view().stats).toMatchObject({ daily: 0, trades: [] });
});

test('a lost hub is opened again, later each time, and the old one is no longer heard', async () => {
  const hubs = await withHub();
  hubs[0].closed('');
  await pass(1000);
  hubs[1].closed('');
  // The first loss was followed by a new connection within 1 s. After the second there is none at
  // 1.9 s, but there is one at 2 s.
  await pass(1900);
  expect(hubs).toHaveLength(2);
  await pass(100);
  // The first connection is long replaced, so its balance of 1 must not show.
  hubs[0].account({ id: first, balance: 1 });
  expect(t.view().stats?.balance).toBe(51_240.5);
  // A blocked account loses protective actions as well as entries. The event names no balance, so
  // the known one stays.
  hubs[2].account({ id: first, canTrade: false });
  expect(t.view()).toMatchObject({ canSend: false, canProtect: false, stats: { balance: 51_240.5 } });
});

test('positions on two contracts make the limits unreadable, which refuses entries', async () => {
  t = await openTrading();
  await t.setRisk({ daily: { value: 500, unit: 'usd' } });
  t.broker.place(first);
  t.broker.place(first, { symbol: t.broker.nq });
  await pass(3500);
  expect(t.draft().error).toContain('Données de risque indisponibles.');
});

test.each([{ status: 429 }, { answer: 'silence' } as const])(
  'a window that can’t read (%j) doesn’t call the account flat, and its close leaves',
  async fault => {
    t = await openTrading();
    await pass(4000);
    // Set before the position is placed: with the events lost and the position read failing, the
    // window has no word of it from either source.
    t.faults.set({ broker: { loseEvents: true }, answers: [{ path: '/Position/searchOpen', ...fault }] });
    t.broker.place(first);
    await pass(8000);
    await t.close();
    // Asked of the broker, because the view can't know: the close order must have left all the
    // same.
    expect(t.broker.quantity(first)).toBe(0);
  },
);

test('linked accounts share the read of the account list', async () => {
  t = await openTrading();
  t.page.linked = [second, 4103];
  await pass(20_000);
  // Counting starts after 20 s, when the linked accounts have had time to load. Trades are read
  // per account, so a shared account list must show fewer reads over the same minute.
  const [accounts, trades] = [reads('/Account/search'), reads('/Trade/search')];
  await pass(60_000);
  expect(reads('/Account/search') - accounts).toBeLessThan(reads('/Trade/search') - trades);
});
