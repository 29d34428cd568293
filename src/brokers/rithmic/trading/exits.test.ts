/*
 * Checks that a position can be left, once and only by its own size, while the relay is slow,
 * silent or refusing and several windows act on it. Cases inject faults or trade directly in the
 * book, then read the quantity there, since a close that trades twice shows as a position on the
 * other side. Most clicks on `flat` are not awaited, so that later clicks and faults fall while
 * the close is under way. Orders are awaited where the next step needs their fill or outcome.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../../desk/clock';
import type { RelayScope } from '../../venue/types';
import { transmitRithmicOrder } from './entries';
import { rithmicLineOperations } from './management';
import { rithmicRiskMetrics } from './metrics';
import { id, key, openRithmic, settled, wait } from './rithmic.fixture';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const buy = (symbol: string) => ({ symbol, side: 'BUY', type: 'MARKET', quantity: 1 }) as const;

test.each([{ status: 500 }, { status: 429 }, { answer: 'silence' }] as const)(
  'a position is closed at once while its account can’t be read: %o',
  async fault => {
    const { order, click, faults, rithmic } = await openRithmic();
    await order({ stopTicks: 40 });
    faults.set({ answers: [{ path: '/rithmic-snapshot', ...fault }] });
    // Ten seconds of failing reads leave the page with nothing but an old read of the account when
    // the close is clicked.
    await wait(10_000);
    void click('flat');
    await wait(100);
    // The close has to take the entry's stop away too: one left behind could fill later and open a
    // position.
    expect([rithmic.quantity(id), rithmic.openOrders(id)]).toEqual([0, []]);
    // Nor can what opens another one behind that close, such as an order whose answer is late.
    rithmic.place(id);
    await wait(12_000);
    void click('flat');
    await wait(100);
    expect(rithmic.quantity(id)).toBe(0);
  },
);

test.each([300, 3000])(
  'a relay that closes after %i ms closes once, from however many windows',
  async slowFlat => {
    const { order, click, faults, rithmic, openWindow } = await openRithmic();
    const second = await openWindow();
    await order({ quantity: 2 });
    await wait(2000);
    faults.set({ relayOrders: { slowFlat } });
    // The clicks come at 0, 700, 1400 and 2100 ms. A close of 300 ms is over before the second
    // one, while one of 3000 ms is still under way at all four.
    for (const window of [{ click }, second, { click }, second]) {
      void window.click('flat');
      await wait(700);
    }
    await wait(5000);
    // Selling the long 2 twice would leave -2 here.
    expect(rithmic.quantity(id)).toBe(0);
    // The next position is another one, also at the same price.
    faults.clear();
    await order({ quantity: 2 });
    await wait(2000);
    // What the windows remember of the first close must not hold back this one, even from the
    // window that didn't open the position.
    await settled(second.click('flat'));
    expect(rithmic.quantity(id)).toBe(0);
  },
);

const full = { path: '/rithmic-flat', status: 429, times: 1 } as const;
const failing = () => Promise.reject(new Error('Quota'));
/**
 * A promise that never settles would hang any close that waits for the storage without a limit.
 */
const silent = () => new Promise<never>(() => {});

test.each([
  ['the relay refuses its repetition', full, {}],
  ['the storage takes nothing', undefined, { set: failing }],
  ['the storage never answers', undefined, { set: silent, get: silent }],
])('a slow close trades once, also when %s', async (_, fault, storage) => {
  const { order, click, faults, rithmic, session } = await openRithmic();
  await order();
  await wait(2000);
  faults.set({ relayOrders: { slowFlat: 3000 } });
  // The storage breaks only after the entry, so the close alone has to cope with it. An empty
  // object changes nothing.
  Object.assign(session, storage);
  void click('flat');
  await wait(900);
  // Set after the first click, so that the first close gets through and the 429 meets its
  // repetition.
  if (fault) faults.answers = [fault];
  void click('flat');
  await wait(900);
  void click('flat');
  await wait(8000);
  expect(rithmic.quantity(id)).toBe(0);
});

test('a close that the relay takes only when it is repeated trades once', async () => {
  const { order, click, faults, rithmic } = await openRithmic();
  await order();
  await wait(2000);
  const answers = [{ path: '/rithmic-flat', status: 500, times: 1 }];
  faults.set({ answers, relayOrders: { slowFlat: 3000 } });
  // The clicks come at 0, 9, 9.7, 10.4 and 11.1 seconds. The single 500 is spent on the first
  // request, so the last clicks fall within the 3 seconds that a later, accepted close takes.
  for (const pause of [9000, 700, 700, 700, 8000]) {
    void click('flat');
    await wait(pause);
  }
  expect(rithmic.quantity(id)).toBe(0);
});

test('what one window has closed and opened again can be left at once from every other', async () => {
  const { order, manage, click, rithmic, openWindow } = await openRithmic();
  const second = await openWindow();
  await order();
  await wait(2000);
  await manage('flat');
  await order();
  // No time passes between the new entry and this click, so the second window can't take the
  // position for the one already closed.
  void second.click('flat');
  await wait(1000);
  expect(rithmic.quantity(id)).toBe(0);
  await second.order();
  // A window opened after the entry has no memory of its own of the earlier closes.
  const reloaded = await openWindow();
  void reloaded.click('flat');
  await wait(1000);
  expect(rithmic.quantity(id)).toBe(0);
  // The account is flat already, and a close must then open nothing.
  void click('flat');
  await wait(1000);
  expect(rithmic.quantity(id)).toBe(0);
});

test('a close that the relay takes and doesn’t carry out rings within five seconds', async () => {
  const { order, click, faults, alarm } = await openRithmic();
  await order();
  await wait(2000);
  // A minute is longer than the test runs, so the position stays open throughout.
  faults.set({ relayOrders: { slowFlat: 60_000 } });
  void click('flat');
  await wait(2000);
  void click('flat');
  // This ends five seconds after the first click but three after the second: repeating a close
  // must neither restart the delay nor ring twice.
  await wait(3000);
  expect(alarm).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('la position est encore ouverte'));
});

test.each([
  ['the close', 0],
  ['the trader', 1],
])(
  'a position on the other side of a closed one rings unless it was asked for: it comes of %s',
  async (_, asked) => {
    const { order, click, faults, rithmic, alarm } = await openRithmic();
    await order();
    await wait(2000);
    if (!asked) faults.set({ relayOrders: { slowFlat: 3000 } });
    void click('flat');
    await wait(500);
    // The close is already done in this case, so the sale takes the account from 0 to -1 by the
    // trader's own order.
    if (asked) await order({ side: 'SELL' });
    // Something that this panel doesn't know of ends the position first.
    else rithmic.place(id, { side: 'sell' });
    // In the other case the direct sale ends the long at 500 ms, and the close still on its way
    // sells 1 more: 1 - 1 - 1 = -1.
    await wait(6000);
    expect(rithmic.quantity(id)).toBe(-1);
    // `asked` serves as a number: one alarm is expected for 0 and none for 1.
    expect(alarm.mock.calls.flat().filter(text => text.includes('l’autre sens'))).toHaveLength(1 - asked);
  },
);

test('a position that a close leaves without its stop rings in every window: the first may have ended', async () => {
  const { order, click, faults, openWindow } = await openRithmic();
  const second = await openWindow();
  await order({ stopTicks: 40 });
  await wait(2000);
  // The relay turns down the close once, after which the position is still there but its stop
  // isn't.
  faults.set({ answers: [{ path: '/rithmic-flat', answer: 'rejected', times: 1 }] });
  void click('flat');
  await wait(5000);
  const next = await openWindow();
  await wait(5000);
  for (const { alarm } of [second, next])
    expect(alarm).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('Position sans stop'));
});

test('a close passes the unanswered entry of another window after five seconds', async () => {
  const { order, core, faults, rithmic, openWindow } = await openRithmic();
  const second = await openWindow();
  await order();
  await wait(2000);
  faults.set({ answers: [{ path: '/rithmic-order', answer: 'silence', times: 1 }] });
  // Sent through the core and not awaited, because its answer never comes and waiting for it would
  // hang the test.
  void transmitRithmicOrder(core, key, buy(rithmic.mnq), () => true);
  await wait(100);
  void second.click('flat');
  await wait(5200);
  expect(rithmic.quantity(id)).toBe(0);
});

// The first pair stays within a Thursday, the second runs from Friday to Sunday evening: the next
// trading day isn't always the same number of hours away.
test.each([
  ['2026-03-05T16:58', '2026-03-05T18:00'],
  ['2026-03-06T16:58', '2026-03-08T18:00'],
])('what was lost at %s doesn’t count for the day that begins at %s', async (at, day) => {
  const { core, rithmic, faults, order } = await openRithmic({}, { at });
  await order();
  rithmic.lose(id, 300);
  await wait(3000);
  const result = () => rithmicRiskMetrics(core.state, key).dailyPnl;
  expect(result()).toBeLessThan(-250);
  // With the relay silent, the last read is still yesterday's when the clock jumps.
  faults.set({ answers: [{ path: '/rithmic-snapshot', answer: 'silence' }] });
  vi.setSystemTime(newYorkTime(day));
  // Undefined, not 0: yesterday's loss no longer counts, and nothing has been read yet of the new
  // day.
  expect(result()).toBeUndefined();
});

test('a day that the relay changes three seconds late doesn’t begin with yesterday’s loss', async () => {
  const daily = { value: 100, unit: 'usd' } as const;
  const { core, rithmic, order, profiles } = await openRithmic({ daily }, { at: '2026-03-05T17:59' });
  // The relay goes on giving -300, beyond the daily limit of 100, until three seconds after 18:00.
  const day = newYorkTime('2026-03-05T18:00') + 3000;
  vi.spyOn(rithmic.book, 'dayResult').mockImplementation(() => (Date.now() < day ? -300 : 0));
  // A flat account may enter in its first seconds, too.
  for (const ms of [60_200, 2000, 4000]) {
    // From 17:59 the waits lead to about 18:00:00, 18:00:02 and 18:00:06: twice before the relay
    // changes its day and once after.
    await wait(ms);
    expect(profiles.live(key, rithmicRiskMetrics(core.state, key)).reason).toBe('');
  }
  expect((await order()).outcome).toBe('accepted');
});

test.each([
  [2, 0],
  [1, 0],
  [3, -3],
])('a sale of %i on a long 2 whose stop has just filled leaves %i', async (quantity, left) => {
  const { order, rithmic, profiles } = await openRithmic();
  await order({ quantity: 2 });
  await wait(2000);
  // Sold directly in the book, this stands for the stop's fill: the long 2 is gone before the page
  // sends its own sale.
  rithmic.place(id, { side: 'sell', size: 2 });
  // A sale of 1 or 2 is an exit, which passes the pause and must find nothing left to sell. A sale
  // of 3 exceeds the long 2 and is an ordinary order, so its pause ends at once and it trades in
  // full: 0 - 3 = -3.
  await profiles.lock(key, 'pauseUntil', Date.now() + (left ? 0 : 60_000));
  await order({ side: 'SELL', quantity });
  await wait(2000);
  expect(rithmic.quantity(id)).toBe(left);
});

test('of three sales that have yet to fill a long 2 takes two', async () => {
  const { order, rithmic, faults } = await openRithmic();
  await order({ quantity: 2 });
  await wait(2000);
  faults.set({ broker: { fillDelay: 3000 } });
  const outcomes = [];
  // The book still shows 2 at each sale, so those already sent must be counted: 2 - 1 - 1 leaves
  // nothing for the third.
  for (let sale = 0; sale < 3; sale++) outcomes.push((await order({ side: 'SELL' })).outcome);
  await wait(5000);
  expect([rithmic.quantity(id), outcomes]).toEqual([0, ['accepted', 'accepted', 'unsent']]);
});

test('a sale that finds a short in place of the long it was to take off doesn’t buy', async () => {
  const { order, rithmic } = await openRithmic();
  await order();
  await wait(2000);
  // This turns the long 1 into a short 1. The exit was meant to sell, so it is left unsent and
  // doesn't become a purchase.
  rithmic.place(id, { side: 'sell', size: 2 });
  expect([(await order({ side: 'SELL' })).outcome, rithmic.quantity(id)]).toEqual(['unsent', -1]);
});

test('a sale of one takes off one, though the screen hasn’t seen the second yet', async () => {
  const { order, rithmic } = await openRithmic();
  await order();
  await wait(2000);
  rithmic.place(id);
  await order({ side: 'SELL' });
  // Two are held by now. An exit sent as a close of the whole position would leave 0.
  expect(rithmic.quantity(id)).toBe(1);
});

test('market exits pass a pause, caps and a protection, and a bracket that was asked for', async () => {
  const { order, rithmic, profiles, alarm, broker, core } = await openRithmic(
    { contracts: 3, biasHorizon: '5m' },
    { confirms: true },
  );
  await order({ side: 'SELL', quantity: 3 });
  await wait(2000);
  await profiles.lock(key, 'pauseUntil', Date.now() + 60_000);
  expect((await order({ quantity: 1, stopTicks: 40 })).outcome).toBe('accepted');
  // One of the short 3 was bought back during the pause. The bracket asked for with it is dropped,
  // as a stop for an exit would protect nothing.
  expect([rithmic.quantity(id), rithmic.openOrders(id)]).toEqual([-2, []]);
  const price = { type: 'STOP', trigger: rithmic.book.positions(id)[0].average + 20 } as const;
  rithmic.place(id, { side: 'buy', kind: 'stop', stop: price.trigger, size: 2 });
  await wait(2000);
  // A part leaves beside the stop, which then covers too much, and opens the other side.
  expect((await order({ quantity: 1 })).outcome).toBe('accepted');
  await wait(3000);
  // Only 1 is still short, while the stop would buy 2.
  expect(alarm).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('dépassent la position'));
  // The price rises past the stop 20 above the average, which buys 2 against the short 1 and
  // leaves a long 1.
  broker.moveBy(30);
  await wait(4000);
  expect([rithmic.quantity(id), core.dangers.warnings().length]).toEqual([1, 1]);
  expect((await order({ side: 'SELL' })).outcome).toBe('accepted');
  await wait(4000);
  expect([rithmic.quantity(id), core.dangers.warnings()]).toEqual([0, []]);
});

test('a stop that soon follows what a partial exit has left rings nobody', async () => {
  const { order, rithmic, alarm } = await openRithmic();
  await order({ quantity: 2 });
  const stop = rithmic.book.positions(id)[0].average - 20;
  const protect = (size: number) => rithmic.place(id, { side: 'sell', kind: 'stop', stop, size });
  protect(2);
  await wait(2000);
  await order({ side: 'SELL' });
  await wait(1000);
  // For the last second a stop of 2 has covered a position of 1. It is now replaced by one of the
  // right size before that counts as a danger.
  for (const { id: left } of rithmic.openOrders(id)) rithmic.book.cancel(id, left);
  protect(1);
  await wait(40_000);
  expect([rithmic.quantity(id), alarm.mock.calls]).toEqual([1, []]);
});

test('a position that a reversal has just opened can be left at once', async () => {
  const { order, manage, rithmic } = await openRithmic();
  await order({ quantity: 2 });
  await manage('reverse');
  // This purchase is an exit only if the page already knows of the short 2. Taken for an addition
  // to the old long, it would go through the checks of an entry.
  expect((await order()).outcome).toBe('accepted');
  await manage('flat');
  expect(rithmic.quantity(id)).toBe(0);
});

test('a close leaves that was asked for while a dragged protection came to close nothing', async () => {
  const { order, core, click, rithmic, price } = await openRithmic();
  await order({ stopTicks: 40 });
  const scope = { key, contract: { symbol: rithmic.mnq } } as RelayScope;
  const position = { scope, quantity: 1, average: price, entryPrice: price, reference: price };
  const [stop] = core.state.read(key)!.orders;
  const { closeFromDrag } = rithmicLineOperations(core);
  const [yes, no] = [true, false].map(answer => () => answer);
  // Both are started in the same turn, the drag first, so the click comes while the drag's close
  // is still pending.
  const closes = [closeFromDrag(scope, position, stop, yes, no), click('flat')];
  // `Promise.all` keeps the order of the array: the drag's close is dropped and the click's is
  // carried out.
  expect((await settled(Promise.all(closes))).map(({ outcome }) => outcome)).toEqual(['unsent', 'accepted']);
  expect(rithmic.quantity(id)).toBe(0);
});

test('a close that an unanswered sale holds back rings within five seconds', async () => {
  const { order, core, click, faults, rithmic, alarm } = await openRithmic();
  await order({ quantity: 2 });
  await wait(2000);
  faults.set({ answers: [{ path: '/rithmic-order', answer: 'silence', times: 1 }] });
  // Unlike an unanswered purchase, this sale would take off part of the same position.
  const sale = { ...buy(rithmic.mnq), side: 'SELL', type: 'LIMIT', price: 40_000 } as const;
  void transmitRithmicOrder(core, key, sale, () => true);
  await wait(100);
  void click('flat');
  await wait(5000);
  expect(alarm).toHaveBeenCalledWith(expect.stringContaining('Ferme la position dans Rithmic'));
  // The close isn't sent beside the sale: if both traded, 2 - 1 - 2 would leave a short 1.
  expect(rithmic.quantity(id)).toBe(2);
});
