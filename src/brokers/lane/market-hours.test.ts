/*
 * Drives both brokers through simulated relays on a fake New York clock set around the daily
 * futures pause, and checks which ways out of a position are refused, sent or put off. The two
 * desk builders open the same kind of protected long contract and hand back one shape, so that a
 * single test body can run against either broker. A test opens its desk before the pause, moves
 * the clock, lets timers run with `wait`, then compares the relay's own book with the answer the
 * trader reads. The order matters: the position must exist before the clock enters the pause, and
 * moving the clock runs no timers by itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import type { ActionResult } from '../../trading/action-result';
import type { RiskConfig } from '../../trading/risk/types';
import { isClosedNow } from '../ibkr/account/market-hours';
import { always, leader, openIbkr } from '../ibkr/ibkr.fixture';
import { closeFromProtectiveDrag } from '../ibkr/orders/drag-close';
import { manageIbkrAccount } from '../ibkr/orders/manage';
import { placeIbkrOrder } from '../ibkr/orders/market-exit';
import { followLostLimits } from '../rithmic/trading/guards';
import { manageRithmicAccount, rithmicLineOperations } from '../rithmic/trading/management';
import { id, key, openRithmic, settled, wait } from '../rithmic/trading/rithmic.fixture';
import type { RelayScope } from '../venue/types';

const opening = '2026-03-05T16:58';
/** To the second: `16:59:52`. */
function setClock(time: string): void {
  // Seconds are optional: `17:05` leaves `second` at 0, while `16:59:52` adds 52,000 ms to the
  // minute that `newYorkTime` gives.
  const [hour, minute, second = 0] = time.split(':');
  vi.setSystemTime(newYorkTime(`2026-03-05T${hour}:${minute}`) + Number(second) * 1000);
}
const sale = { side: 'SELL', quantity: 1 } as const;

/** One long contract with a target and a stop, and every road by which the trader may leave it. */
interface Desk {
  /** The position, and the orders that work for it. */
  book(): [held: number, working: number];
  lose(dollars: number): void;
  setRisk(config: Partial<RiskConfig>): Promise<unknown>;
  /**
   * The warnings that stand at this moment, not a log: one that has ended drops out, so an empty
   * list means nothing is being told.
   */
  texts(): string[];
  roads: Record<'flat' | 'reverse' | 'market' | 'drag' | 'cancel', () => Promise<ActionResult>>;
}

async function ibkr() {
  const { core, relay, target, held, buyProtected, setRisk, faults } = await openIbkr(opening);
  await buyProtected();
  const { position, orders } = held();
  // What the trader saw when the drag began, taken once here, so `drag` keeps handing over this
  // quantity and entry price even after the book has changed.
  const seen = { ...target, quantity: 1, entryPrice: position!.entryPrice! };
  const manage = (action: 'flat' | 'reverse' | 'cancel') => () =>
    manageIbkrAccount(core, action, target, always);
  return {
    faults,
    setRisk,
    lose: (dollars: number) => relay.lose(leader, dollars),
    book: () => [relay.quantity(leader), relay.openOrders(leader).length],
    texts: () => core.dangers.warnings().map(({ text }) => text),
    roads: {
      flat: manage('flat'),
      reverse: manage('reverse'),
      cancel: manage('cancel'),
      market: () => placeIbkrOrder(core, target, { ...sale, type: 'MKT' }, always),
      drag: () => closeFromProtectiveDrag(core, seen, orders[0], always, always),
    },
  };
}

async function rithmic(): Promise<Desk> {
  const { core, rithmic: relay, order, profiles } = await openRithmic({}, { at: opening });
  await order({ targetTicks: 80, stopTicks: 120 });
  // The stop is read from the core's state further down, so the fill and its two protective orders
  // need time to get there first.
  await wait(2000);
  const follow = followLostLimits(core, core.dangers);
  // Stands in for the regular call that follows the limits; without it a reached limit would never
  // be acted on in these tests. It runs on fake time, so it advances only while a test waits.
  setInterval(() => follow([key]), 1000);
  const manage = (action: 'flat' | 'reverse' | 'cancel') => () =>
    manageRithmicAccount(core, key, relay.mnq, action, always);
  const [stop] = core.state.read(key)!.orders;
  const scope = { key, contract: { symbol: relay.mnq } } as RelayScope;
  const seen = { quantity: 1, entryPrice: 0 };
  return {
    lose: dollars => relay.lose(id, dollars),
    setRisk: config => profiles.save(key, { ...profiles.profile(key).config, ...config }),
    book: () => [relay.quantity(id), relay.openOrders(id).length],
    texts: () => core.dangers.warnings().map(({ text }) => text),
    roads: {
      flat: manage('flat'),
      reverse: manage('reverse'),
      cancel: manage('cancel'),
      market: () => order({ side: 'SELL' }),
      drag: () => rithmicLineOperations(core).closeFromDrag(scope, seen, stop, always, always),
    },
  };
}

const brokers = { ibkr, rithmic };
const both = ['ibkr', 'rithmic'] as const;

beforeEach(() => void vi.useFakeTimers());
// Going back to real timers also drops the fake intervals the desks have started, so no desk goes
// on running into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// Two brokers times four roads give eight cases. A refusal must leave the book at [1, 2], one
// contract with its target and stop, because a stop cancelled for a close that cannot trade would
// leave the position bare through the pause. A plain cancel asks for no trade, so it must still
// work and end at [1, 0].
test.each(
  both.flatMap(name => (['flat', 'reverse', 'market', 'drag'] as const).map(road => [name, road] as const)),
)(
  'while the market is closed %s keeps the stop from "%s", and a plain cancel still leaves',
  async (name, road) => {
    const { roads, book } = await brokers[name]();
    expect(book()).toEqual([1, 2]);
    setClock('17:05');
    await wait(3000);
    const { outcome, text } = await settled(roads[road]());
    // The book is read well after the answer, so that a cancel or close still under way behind a
    // refusal would show.
    await wait(5000);
    expect([outcome, text, book()]).toEqual(['refused', expect.stringMatching(/^Marché fermé/), [1, 2]]);
    await settled(roads.cancel());
    await wait(2000);
    expect(book()).toEqual([1, 0]);
  },
);

test.each(both.flatMap(name => (['trade', 'daily'] as const).map(limit => [name, limit] as const)))(
  'at %s a %s limit that is reached while the market is closed is told, and acts at the opening',
  async (name, limit) => {
    const { setRisk, lose, book, texts } = await brokers[name]();
    // The loss of 40 comes before any limit is set. The limit of 30 is added only at 17:59, so it
    // is already exceeded when it first applies, and that happens inside the pause.
    lose(40);
    await wait(3000);
    setClock('17:59');
    await wait(3000);
    // The computed name pairs each limit with its own action: `trade` sets `tradeAction`, `daily`
    // sets `dailyAction`.
    await setRisk({ [limit]: { value: 30, unit: 'usd' }, [`${limit}Action`]: 'liquidate' });
    await wait(10_000);
    expect([book(), texts()]).toEqual([[1, 2], [expect.stringContaining('marché fermé')]]);
    // Nothing but the clock changes here: the close that was held back must now leave by itself,
    // take both orders along and end the warning.
    setClock('18:00');
    await wait(15_000);
    expect([book(), texts()]).toEqual([[0, 0], []]);
  },
);

// Each row gives the time, whether exits must stand alone, the road, the contracts left and the
// answer. Three seconds before the close a plain exit still goes out. Where the cancels have to go
// first, 20 seconds are enough and 8 are not, and then no stop may be touched. A reversal is
// refused at 8 seconds even without that demand.
test.each([
  ['the close leaves first', '16:59:57', false, 'flat', 0, 'accepted', /transmis/],
  [
    'a protection dragged across the price closes first',
    '16:59:57',
    false,
    'drag',
    0,
    'accepted',
    /transmise/,
  ],
  ['the cancels go first where TWS wants it', '16:59:40', true, 'flat', 0, 'accepted', /transmis/],
  [
    'no stop is touched where TWS wants that too late',
    '16:59:52',
    true,
    'flat',
    1,
    'refused',
    /^Marché fermé/,
  ],
  ['no stop is cancelled for a reversal', '16:59:52', false, 'reverse', 1, 'refused', /^Marché fermé/],
] as const)(
  'at IBKR, just before the market closes, %s',
  async (_, time, loneExits, road, held, outcome, text) => {
    const { roads, book, faults } = await ibkr();
    faults.set({ relayOrders: { loneExits } });
    setClock(time);
    expect(await settled(roads[road]())).toMatchObject({ outcome, text: expect.stringMatching(text) });
    // The orders follow from the position: one contract left must still have both its target and
    // stop, [1, 2], and none left must have no orders, [0, 0].
    expect(book()).toEqual([held, 2 * held]);
  },
);

test('what rests once a position was closed just before the pause is named until it is gone', async () => {
  const { core, relay, send, target, price, faults, page } = await openIbkr(opening);
  await settled(send());
  await settled(send({ type: 'LMT', price: price - 20 }));
  setClock('16:59:50');
  // Each cancel takes 20 seconds, so the buy limit is still open when the close is answered. The
  // alarm is checked after 3 seconds and its end after 20 more, by when the cancel is through.
  faults.set({ relayOrders: { cancelDelay: 20_000 } });
  const { text } = await settled(manageIbkrAccount(core, 'flat', target, always));
  const named = expect.stringMatching(/encore ouverts : #\d+ Achat 1 Limit à [\d\s]+,\d\d\. /);
  expect([relay.quantity(leader), text]).toEqual([0, named]);
  await wait(3000);
  expect(page.alarms).toEqual([named]);
  await wait(20_000);
  expect(core.dangers.warnings()).toEqual([]);
});

test('while the market is closed, the button that closes still cancels what a flat account has open', async () => {
  const { core, relay, send, target, price } = await openIbkr('2026-03-05T17:05');
  await settled(send({ type: 'LMT', price: price - 20 }));
  // The limit order must be in the account's snapshot before the button is pressed, since the
  // close works from what the window knows.
  await settled(core.accounts.syncSnapshot(leader));
  const { outcome } = await settled(manageIbkrAccount(core, 'flat', target, always));
  expect([outcome, relay.openOrders(leader)]).toEqual(['accepted', []]);
});

test('at IBKR the answer says which stops are left when the market closes behind the first cancels', async () => {
  const { core, send, target, price, quote, faults, wait } = await openIbkr(opening);
  // The same tier is used twice, so two contracts get two separate stops of one contract each.
  // That is what lets one be cancelled while the other still covers half of the position.
  const tier = { quantity: 1, target: price + 20, stop: price - 30 };
  await settled(send({ quantity: 2, entryBrackets: [tier, tier], readReference: quote }));
  await wait(900);
  setClock('16:59:48');
  // The first cancel is answered 4.9 seconds late: begun at 16:59:48, it returns near 16:59:53,
  // when the table above already has a reversal refused.
  faults.set({ answers: [{ path: '/ibkr-order:cancel', delay: 4900 }] });
  const { text } = await settled(manageIbkrAccount(core, 'reverse', target, always));
  expect(text).toContain('un stop couvre encore 1 contrat sur 2');
});

test.each(both)('at %s a clock that is wrong keeps nobody in a position while prices move', async name => {
  const { roads, lose, book } = await brokers[name]();
  setClock('17:05');
  // Four different losses 2.5 seconds apart make a figure move repeatedly within the 15 seconds
  // that `createMarketHours` takes as a sign of trading. That outweighs the clock, which says
  // 17:05.
  for (const dollars of [5, 10, 15, 20]) {
    lose(dollars);
    await wait(2500);
  }
  expect((await settled(roads.flat())).outcome).toBe('accepted');
  await wait(2000);
  expect(book()).toEqual([0, 0]);
});

test('a reached limit of a flat account takes its entries away before the opening', async () => {
  const risk = { daily: { value: 100, unit: 'usd' }, dailyAction: 'liquidate-block' } as const;
  const { rithmic: relay, price } = await openRithmic(risk, { at: '2026-03-05T17:30' });
  // These orders are placed at the relay itself, not through the window. The sale takes the
  // position off after the loss of 150 has passed the limit of 100, and the buy limit lies 200
  // below the price so that it rests.
  relay.place(id);
  relay.lose(id, 150);
  relay.place(id, { side: 'sell' });
  relay.place(id, { kind: 'limit', limit: price - 200 });
  await wait(8000);
  expect([relay.quantity(id), relay.openOrders(id)]).toEqual([0, []]);
});

test.each([
  [{ secType: 'FUT', exchange: 'CME' }, true],
  [{ secType: 'FUT', exchange: 'EUREX' }, false],
  [{ secType: 'STK', exchange: 'SMART' }, false],
] as const)('the pause of the futures concerns %o: %s', (traded, isHeld) => {
  // The hours always answer closed here, so the result depends on the contract alone.
  expect(isClosedNow({ hours: { isClosed: () => true } }, traded)).toBe(isHeld);
});
