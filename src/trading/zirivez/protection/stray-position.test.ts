/*
 * Checks that no position arises unnoticed, or by a repeated action, when exits, brackets and
 * closes meet late or failing answers. Windows opened on one desk share its broker and faults, so
 * one can act on what another hasn't yet seen. Faults are mostly set after the entry has settled,
 * so that the page holds a view which then goes stale. The broker's own quantity is compared with
 * the lines that the page shows.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, made, openBroker, openWindow, pass, settled } from '../trading.fixture';

let desk: ReturnType<typeof openBroker>;
let t: Awaited<ReturnType<typeof openWindow>>;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
afterEach(() => desk.close());

const texts = () => t.warnings().map(({ text }) => text);
const exit = { side: 'sell', tp: 40, sl: 20 } as const;

test('an order that a touched stop couldn’t cancel doesn’t open a position in silence', async () => {
  await t.enter();
  await t.arm('SL1', 19_990);
  // The touched stop sells the position, 1 − 1 = 0, but this order survives because its cancel
  // fails. At 20,006 it fills and leaves 0 − 1 = −1.
  desk.broker.place(first, { side: 'sell', kind: 'limit', limit: 20_005 });
  desk.faults.set({ answers: [{ path: '/Order/cancel', times: 99, status: 500 }] });
  desk.broker.moveTo(19_990);
  await pass(10_000);
  desk.broker.moveTo(20_006);
  await pass(60_000);
  expect([desk.broker.quantity(first), texts()]).toEqual([
    -1,
    [expect.stringContaining('Short 1 SANS STOP')],
  ]);
  await t.close();
  expect(texts()).toEqual([]);
});

// Both windows sell `quantity` out of `held`. With 2 and 2 the first exit leaves 0 and the second
// must open nothing. With 3 and 2 it leaves 1, and the second makes 1 − 2 = −1, which has to ring.
test.each([
  ['the whole position opens none', exit, 2, 2, 0, []],
  ['the whole position without levels opens none', { side: 'sell' } as const, 2, 2, 0, []],
  ['a part of it rings for the position that it opens', exit, 3, 2, -1, ['Short 1 SANS STOP']],
])('with another window quicker, an exit of %s', async (_, order, held, quantity, left, dangers) => {
  const other = await openWindow(desk);
  await t.enter({ quantity: held });
  await pass(20_000);
  // Set once the entry is long settled: for 4 s neither lists nor hub tell this window of the
  // other's exit.
  desk.faults.set({ broker: { listLag: 4000, eventDelay: 4000 } });
  await other.enter({ ...order, quantity });
  await t.enter({ ...order, quantity });
  await pass(60_000);
  expect([desk.broker.quantity(first), desk.broker.openOrders(first)]).toEqual([left, []]);
  expect(texts()).toEqual(dangers.map(danger => expect.stringContaining(danger)));
  expect(t.page.alarms).toEqual(texts());
});

test('the bracket that an exit of the whole position leaves doesn’t open the opposite one in silence', async () => {
  await t.enter({ tp: 40, sl: 40 });
  await t.enter(exit);
  // The price reaches the first entry's take-profit. Its position is already gone, so the sell
  // opens a short of 1.
  desk.broker.moveTo(20_011);
  await pass(5000);
  expect([desk.broker.quantity(first), texts()]).toEqual([
    -1,
    [expect.stringContaining('Short 1 SANS STOP')],
  ]);
});

test.each([
  ['reverse', -2],
  ['flatten', 0],
] as const)(
  'a second %s on lists that are late sends nothing, from this window or another',
  async (action, left) => {
    const windows = [t, await openWindow(desk)];
    await t.enter({ quantity: 2 });
    await pass(20_000);
    desk.faults.set({ broker: { listLag: 2000, partialFills: 1, fillDelay: 1000 } });
    // `t` comes twice, so the action goes out three times: first, repeated in the same window,
    // then from another. Fills of 1 per second keep the first one under way meanwhile.
    for (const { chart } of [t, ...windows])
      await settled(chart().send(made(chart().prepareContractAction(action))));
    await pass(10_000);
    expect(desk.broker.quantity(first)).toBe(left);
  },
);

test('a close whose answer was lost on the way to a repeat of it isn’t followed by a reversal', async () => {
  await t.enter({ quantity: 2 });
  await pass(20_000);
  const repeated = { path: '/Position/closeContract', errorCode: 2, done: true, times: 1 };
  // The close takes effect though its answer is an error. With a mute hub and lists 4 s behind,
  // they may still show Long 2, which a reversal must not act on.
  desk.faults.set({ broker: { listLag: 4000, loseEvents: true }, answers: [repeated] });
  expect((await t.close()).text).toBe('Cette position est déjà fermée chez VevozudU.');
  await settled(t.chart().send(made(t.chart().prepareContractAction('reverse'))));
  expect(desk.broker.quantity(first)).toBe(0);
});

test('neither what an exit leaves nor the trader’s next entry is taken for its doing', async () => {
  await t.enter({ quantity: 2 });
  await t.enter(exit);
  await pass(5000);
  await t.enter(exit);
  // The trader's own sell right after the last exit: 2 − 1 − 1 − 1 = −1. This short is intended,
  // so no line may blame an exit for it.
  await t.enter({ side: 'sell' });
  await pass(5000);
  expect([desk.broker.quantity(first), texts(), t.page.alarms]).toEqual([-1, [], []]);
});
