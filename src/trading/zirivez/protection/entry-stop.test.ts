/*
 * Checks that a position is reported, with a single alarm, when the stop sent along with its entry
 * is not in place, and that nothing rings when the stop's absence is no surprise. Tests enter
 * through a window, change the stop or the entry directly in the broker's book, let time pass, and
 * compare texts and alarms. The word has to end once the position is closed or a local stop guards
 * it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startCheckTime } from '../../check-time';
import { first, openBroker, openWindow, pass, second, settled } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
let t: Awaited<ReturnType<typeof openWindow>>;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
afterEach(() => desk.close());

const texts = () => t.warnings().map(({ text }) => text);
const told = [expect.stringContaining('Position SANS STOP : le SL de son entrée n’est pas en place.')];
const stopsOf = (account: number) => desk.broker.openOrders(account).filter(({ stop }) => stop !== undefined);

/** The exchange turns the stops down. */
function reject(account = first): void {
  const stops = stopsOf(account);
  // Without a stop in the book the loop would reject nothing, and a test that expects silence
  // would pass for the wrong reason.
  expect(stops).not.toEqual([]);
  for (const { id } of stops) desk.broker.book.reject(String(account), id);
}

async function enterLinked(): Promise<void> {
  t.page.linked = [first, second];
  const order = { side: 'buy', type: 'market', quantity: 1, sl: 40 } as const;
  const linked = t.controllers.controller(second);
  await pass(1000);
  // A failed preparation comes back as a value with `error`, not as an exception, so it is thrown
  // below to fail the test at its cause.
  const entry = await settled(linked.prepareGrouped(order, () => true, startCheckTime()));
  if ('error' in entry) throw new Error(entry.error);
  await settled(entry.send());
}

// The rows differ in how the entry becomes known: at once, without word from the hub, 90 seconds
// after it was sent, or on the second account of a group.
test.each<[what: string, enter: () => Promise<unknown>, account?: number]>([
  ['a Market order', () => t.enter({ sl: 40 })],
  [
    'an order of which the hub says nothing',
    () => {
      desk.faults.set({ broker: { loseEvents: true } });
      return t.enter({ sl: 40 });
    },
  ],
  [
    'a Limit order that fills much later',
    async () => {
      await t.enter({ type: 'limit', limit: 19_990, sl: 40 });
      await pass(90_000);
      desk.broker.moveTo(19_989);
    },
  ],
  ['an order of a group', enterLinked, second],
])('a position whose stop is refused is told until it is closed: %s', async (_, enter, account = first) => {
  await enter();
  reject(account);
  await pass(5300);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
  await pass(60_000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
  desk.broker.place(account, { side: 'sell' });
  await pass(5000);
  // The text goes with the position, while `alarms` keeps what has rung: its length of 1 shows
  // that closing rang nothing more.
  expect([texts(), t.page.alarms.length]).toEqual([[], 1]);
});

test('the next start tells of it, and a local stop ends the word in all windows', async () => {
  await t.enter({ sl: 40 });
  reject();
  t.page.token = undefined;
  await pass(1000);
  t = await openWindow(desk);
  const other = await openWindow(desk);
  await pass(5000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
  // The broker holds no stop here. `guardedIn` adds a watched SL1 to the orders as a stop for the
  // whole position, which is what ends the word.
  await t.finish(t.arm('SL1', 19_980));
  await pass(2000);
  expect([texts(), other.warnings()]).toEqual([[], []]);
});

// A cancelled stop has another fate than a refused one, and only the latter calls for a warning.
// In the last row the refused stop belonged to a position that is gone, and the new one was never
// meant to have any.
test.each<[what: string, end: () => unknown]>([
  ['the trader cancels it', () => desk.broker.book.cancel(String(first), stopsOf(first)[0].id)],
  [
    'the lists are late, and it is cancelled meanwhile',
    () => {
      desk.faults.set({ broker: { listLag: 4000 } });
      desk.broker.book.cancel(String(first), stopsOf(first)[0].id);
    },
  ],
  [
    'its position is closed and another opened without one',
    async () => {
      reject();
      await t.close();
      await t.enter();
    },
  ],
])('nothing rings for a position without its stop when %s', async (_, end) => {
  // With the hub's events lost, the windows must learn the stop's fate from what they read.
  desk.faults.set({ broker: { loseEvents: true } });
  await t.enter({ sl: 40 });
  await end();
  await pass(60_000);
  // The quantity of 1 proves that the position still stands, so the silence isn't owed to its
  // having been closed.
  expect([desk.broker.quantity(first), texts(), t.page.alarms]).toEqual([1, [], []]);
});

test('VevozudU isn’t asked for the stop of an entry that was cancelled', async () => {
  await t.enter({ type: 'limit', limit: 19_900, sl: 40 });
  await pass(9000);
  const { fetch } = globalThis;
  const asked: string[] = [];
  vi.stubGlobal('fetch', (address: string, init: RequestInit) => {
    asked.push(new URL(address).pathname);
    return fetch(address, init);
  });
  desk.broker.book.cancel(String(first), desk.broker.openOrders(first)[0].id);
  // This opens a position without a stop on the same contract, which could be mistaken for the
  // cancelled entry's. `entryFates` returns before its request when the entry is known to have
  // ended, so no search may appear.
  await t.enter();
  await pass(9000);
  expect(asked.filter(path => path.endsWith('/Order/search'))).toEqual([]);
});
