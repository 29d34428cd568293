/*
 * Drives simulated Rithmic windows through entries whose stop is refused, and checks how long the
 * page says that the position lacks it. A case enters with a stop, then changes the book behind
 * the page's back through `rithmic.book` or `rithmic.place`. What is shown now is compared beside
 * what has rung, which tells a lasting warning from a repeated alarm. The mocked clock and globals
 * are put back after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { startCheckTime } from '../../../trading/check-time';
import { prepareRithmicOrder } from './entries';
import { id, key, openRithmic, settled, wait } from './rithmic.fixture';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

type Window = Awaited<ReturnType<typeof openRithmic>>;

const told = expect.stringContaining('Position SANS STOP : le SL de son entrée n’est pas en place.');
const texts = ({ core }: Pick<Window, 'core'>) => core.dangers.warnings().map(({ text }) => text);
const stopsOf = ({ rithmic }: Window) => rithmic.openOrders(id).filter(({ stop }) => stop !== undefined);

/** The exchange turns the stops down. */
function reject(window: Window): void {
  const stops = stopsOf(window);
  // Without a stop in the book the loop would reject nothing, and the test would go on without its
  // premise.
  expect(stops).not.toEqual([]);
  for (const stop of stops) window.rithmic.book.reject(id, stop.id);
}

test.each<[what: string, enter: (window: Window) => Promise<unknown>]>([
  ['a Market order', ({ order }) => order({ stopTicks: 40 })],
  [
    'an order with several stops',
    ({ order }) =>
      order({
        quantity: 2,
        entryBrackets: [
          { quantity: 1, stopTicks: 40 },
          { quantity: 1, stopTicks: 60 },
        ],
      }),
  ],
  [
    'a Limit order that fills much later',
    async ({ order, rithmic, price }) => {
      await order({ type: 'LIMIT', price: price - 10, stopTicks: 40 });
      // The entry's stop must still be remembered when the fill comes 90 seconds after the order.
      await wait(90_000);
      const [entry] = rithmic.openOrders(id);
      rithmic.book.execute(id, entry.id);
    },
  ],
  [
    'an order of a group',
    async ({ core, rithmic }) => {
      const request = {
        symbol: rithmic.mnq,
        side: 'BUY',
        type: 'MARKET',
        quantity: 1,
        stopTicks: 40,
      } as const;
      const line = { key, label: '', quantity: 1, available: true };
      const leg = await settled(prepareRithmicOrder(core, line, request, () => true, startCheckTime()));
      // A refusal carries an `outcome` and a leg doesn't, so this narrows the type and fails with
      // the refusal's own text.
      if ('outcome' in leg) throw new Error(leg.text);
      await settled(leg.send());
    },
  ],
])('a position whose stop is refused is told until it is closed: %s', async (_, enter) => {
  const window = await openRithmic();
  await enter(window);
  reject(window);
  await wait(5300);
  expect([texts(window), window.alarm.mock.calls]).toEqual([[told], [[told]]]);
  await wait(60_000);
  // A minute later the warning still stands, but the alarm has not rung a second time.
  expect([texts(window), window.alarm.mock.calls]).toEqual([[told], [[told]]]);
  window.rithmic.book.close(id, window.rithmic.mnq);
  await wait(5000);
  expect([texts(window), window.alarm.mock.calls.length]).toEqual([[], 1]);
});

test('another window and the next one tell of it, until a stop is placed', async () => {
  const window = await openRithmic();
  const other = await window.openWindow();
  await window.order({ stopTicks: 40 });
  reject(window);
  // `other` was open before the entry and `next` opens after the rejection, so neither may depend
  // on having sent the order.
  const next = await window.openWindow();
  await wait(5300);
  expect([other, next].map(texts)).toEqual([[told], [told]]);
  window.rithmic.place(id, { side: 'sell', kind: 'stop', stop: window.price - 20 });
  await wait(5000);
  expect([window, other, next].map(texts)).toEqual([[], [], []]);
});

test('a stop that the trader cancels leaves no word', async () => {
  const window = await openRithmic();
  await window.order({ stopTicks: 40 });
  window.rithmic.book.cancel(id, stopsOf(window)[0].id);
  await wait(60_000);
  // The position of 1 is still open without a stop: it is the trader's cancellation that keeps the
  // page silent.
  expect([window.rithmic.quantity(id), texts(window), window.alarm.mock.calls]).toEqual([1, [], []]);
});
