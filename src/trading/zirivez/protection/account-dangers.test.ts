/*
 * Checks when a window warns that exit orders rest for more contracts than the position still has,
 * and when it stays quiet. A test opens a position with a target and a stop, lets a part of it
 * leave, moves time on with `pass`, then compares the texts shown with the alarms rung. Clearing a
 * page's token stands for a window that no longer follows the account; a window opened afterwards
 * has to reach the same verdict from storage and its own reads.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../../shell/abortable';
import { first, openBroker, openWindow, pass, second } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
let t: Awaited<ReturnType<typeof openWindow>>;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
afterEach(() => desk.close());

/**
 * Reads `t` at each call, so once a test has put a new window there, the texts are those of the
 * new one.
 */
const texts = () => t.warnings().map(({ text }) => text);
/**
 * Compared with `toEqual`, this one-element list also rules out a second line or a repeated alarm.
 */
const told = [expect.stringContaining('dépassent la position')];

test.each([
  ['its orders are cancelled', () => desk.broker.openOrders(first).map(({ id }) => id), []],
  ['the stop fills', () => [], [expect.stringContaining('Short 2')]],
])('exits for more than a partial exit has left are told until %s', async (_, cancelled, after) => {
  await t.enter({ quantity: 3, tp: 80, sl: 40 });
  await t.enter({ side: 'sell', quantity: 2 });
  await pass(5000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
  await pass(60_000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);

  // The ids are looked up only now, through a function, because the table is built before
  // `beforeEach` has opened a desk.
  for (const id of cancelled()) desk.broker.book.cancel(String(first), id);
  // Where the exits still rest, the stop for 3 fills against the 1 contract left: 1 − 3 = −2,
  // hence "Short 2". Where they were cancelled, nothing is left to fill and the word simply ends.
  desk.broker.moveTo(19_985);
  await pass(5000);
  expect(texts()).toEqual(after);
});

// Each entry has its own pair of exits. The move reaches only the nearer target, whose stop must
// go with it, so 1 contract remains beside exits for 1 and nothing is in excess.
test('a target that takes its stop along leaves no word', async () => {
  await t.enter({ quantity: 1, tp: 20, sl: 40 });
  await t.enter({ quantity: 1, tp: 80, sl: 40 });
  desk.broker.moveTo(20_006);
  await pass(10_000);
  expect([desk.broker.quantity(first), texts(), t.page.alarms]).toEqual([1, [], []]);
});

type Sale = Partial<Parameters<typeof desk.broker.place>[1]>;

// In the first three rows 3 − 2 leaves 1 contract beside exits for 3. In the last, a Limit order
// for 3 rests against a position of 1: it is larger than the position, but no part has left, so no
// line is due.
test.each<[what: string, account: number, quantity: number, sale: Sale, isSeen: boolean, lines: unknown[]]>([
  ['a partial exit that no window saw', first, 3, { size: 2 }, false, told],
  ['a partial exit on another account', second, 3, { size: 2 }, true, told],
  ['a partial exit on another account that no window saw', second, 3, { size: 2 }, false, told],
  ['an order that is to turn the position', first, 1, { size: 3, kind: 'limit', limit: 20_050 }, true, []],
])('the next start knows what came of %s', async (_, account, quantity, sale, isSeen, lines) => {
  t.page.account = account;
  await pass(2000);
  await t.enter({ quantity, tp: 80, sl: 40 });
  // Cleared before the sale, the token keeps this window from noting the exit; otherwise it is
  // cleared a second after the sale, once the window has had time to see it.
  if (!isSeen) t.page.token = undefined;
  await pass(2000);
  desk.broker.place(account, { side: 'sell', ...sale });
  await pass(1000);
  t.page.token = undefined;
  await pass(60_000);

  t = await openWindow(desk);
  await pass(4800);
  expect([texts(), t.page.alarms]).toEqual([lines, lines]);
  for (const { id } of desk.broker.openOrders(account)) desk.broker.book.cancel(String(account), id);
  await pass(5000);
  expect(texts()).toEqual([]);
});

test('a part that leaves a new position is told though the executions come after the first read', async () => {
  await t.enter();
  await pass(1000);
  t.page.token = undefined;
  await pass(5000);
  desk.broker.place(first, { side: 'sell' });
  await pass(60_000);
  // The stub must call the `fetch` that was in place before it; calling the global one would lead
  // back to itself.
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    if (address.endsWith('/Trade/search')) await pause(300);
    return fetch(address, init);
  });
  t = await openWindow(desk);
  desk.broker.place(first, { side: 'buy', size: 3, stopLoss: { ticks: -40 } });
  await pass(5);
  // Of 3 contracts 1 remains beside a stop for 3. While the executions are held back, `exited` has
  // no number to give for a position that stands, so the verdict has to wait for them instead of
  // being taken as "nothing left".
  desk.broker.place(first, { side: 'sell', size: 2 });
  await pass(8000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
});

test('exits that the trader knows of stay quiet in all windows until a further part leaves', async () => {
  await t.enter({ quantity: 3, tp: 80, sl: 40 });
  desk.broker.place(first, { side: 'sell', size: 1 });
  const other = await openWindow(desk);
  await pass(8000);
  // Taking note covers the present excess only: 2 contracts beside exits for 3. The later sale
  // leaves 1, which is a new excess and must ring again.
  t.warnings()[0].actions[0].run();
  t.page.token = undefined;
  await pass(5000);
  expect(other.warnings()).toEqual([]);
  other.page.token = undefined;

  t = await openWindow(desk);
  await pass(8000);
  expect([texts(), t.page.alarms]).toEqual([[], []]);
  desk.broker.place(first, { side: 'sell', size: 1 });
  await pass(8000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
});

test('what another window has read before tells nothing of the exits', async () => {
  const late = await openWindow(desk);
  await t.enter({ quantity: 3, tp: 80, sl: 40 });
  await pass(5000);
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    // The answer is fetched first and held back afterwards, so the late window receives lists that
    // are up to 2.9 s old. Pausing before the call would give it fresh ones and test nothing.
    const answer = await fetch(address, init);
    const isLate = new Headers(init.headers).get('authorization')?.includes(late.page.token!);
    if (isLate && address.endsWith('/searchOpen')) await pause(2900);
    return answer;
  });
  await pass(3500);
  desk.broker.place(first, { side: 'sell', size: 2 });
  await pass(4500);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
  await pass(10_000);
  expect(t.page.alarms).toEqual(told);
});

test('a position is followed only while its account is listed, and records that make no sense are left out', async () => {
  const { mnq } = desk.broker;
  const held = { [mnq]: { conId: mnq, quantity: 1, orders: [] } };
  await desk.storage.set({
    zirivezFittedPositions: {
      [second]: held,
      4199: held,
      4103: [null],
    },
  });
  t.page.token = undefined;
  // The old window's token is gone by now, so the requests counted are those of the window opened
  // next.
  const ask = vi.spyOn(globalThis, 'fetch');
  const asked = (account: number) =>
    ask.mock.calls.filter(([, init]) => String(init?.body).includes(String(account))).length;
  t = await openWindow(desk);
  await pass(10_000);
  expect([first, second, 4199, 4103].map(account => asked(account) > 0)).toEqual([true, true, false, false]);
  const before = asked(second);
  await pass(20_000);
  // The stored position isn't found on the second account, so one round of reads settles it and
  // the account must not be polled any longer.
  expect(asked(second)).toBe(before);
});

test.each([
  ['a part leaves while no window runs', { size: 3 }],
  ['they were told as too large before', { size: 1, isExceeded: true }],
])('the first start after an update knows of too large exits: %s', async (_, kept) => {
  await t.enter({ quantity: 3, tp: 80, sl: 40 });
  t.page.token = undefined;
  await pass(60_000);
  desk.broker.place(first, { side: 'sell', size: 2 });
  // `fromFitted` takes size 3 as 3 contracts, and size 1 with `isExceeded` as 1 + 1 = 2. Either is
  // more than the 1 contract that stands, so a part counts as having left.
  const positions = [{ contractId: desk.broker.mnq, type: 1, ...kept }];
  // As earlier versions have kept it.
  await desk.storage.set({ zirivezFittedPositions: { [first]: { begun: 1, positions } } });
  t = await openWindow(desk);
  await pass(8000);
  expect([texts(), t.page.alarms]).toEqual([told, told]);
});
