/*
 * Drives a long position of 2 past its loss limit and checks that the automatic close brings it to
 * 0, whatever the relay, the exchange or the trader does meanwhile. openLong sets up the position,
 * faults.set arranges the trouble, rithmic.lose reaches the limit, and wait lets the time pass in
 * which closes are repeated. The danger in repeating is a second sale: two closes of 2 would leave
 * the account short by 2. The tests therefore look at the quantity held as well as at alarms and
 * warnings.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { FaultChange } from '../../../../desk/faults';
import type { RiskConfig } from '../../../trading/risk/types';
import { transmitRithmicOrder } from './entries';
import { manageRithmicAccount } from './management';
import { id, key, openRithmic, settled, wait } from './rithmic.fixture';

/**
 * The tests lose 150 against this 100, so the limit is clearly passed.
 */
const daily: Partial<RiskConfig> = { daily: { value: 100, unit: 'usd' }, dailyAction: 'liquidate' };

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A long 2 whose daily limit is about to be reached. */
async function openLong(config = daily, stopTicks?: number) {
  const desk = await openRithmic(config);
  await desk.order({ quantity: 2, stopTicks });
  await wait(2000);
  return desk;
}

/**
 * Nobody waits for it any more when it comes. One that never comes would outlive its test: the limit of a request counts in
 * real time.
 */
const late = { delay: 20_000, status: 500 };

/**
 * Only the path of the close is disturbed, so reads and other orders go on as usual.
 */
const failing = (fault: object): FaultChange => ({ answers: [{ path: '/rithmic-flat', ...fault }] });

// The number in the last row places a stop along with the position, for a close that takes the
// stop away long before it sells.
test.each<[string, FaultChange, number?]>([
  ['fails', failing({ status: 500 })],
  ['is refused by the relay', failing({ status: 429 })],
  ['is refused by Rithmic', failing({ answer: 'rejected' })],
  ['has no answer in time', failing(late)],
  ['isn’t carried out', { relayOrders: { slowFlat: 60_000 } }],
  ['waits at the exchange', { broker: { fillDelay: 60_000 } }],
  ['has taken the stop along', { relayOrders: { slowFlat: 60_000 } }, 400],
])(
  'a limit whose close %s rings once, and a line names it until the position is closed',
  async (_, fault, stop) => {
    const { core, faults, rithmic, alarm, openWindow } = await openLong(daily, stop);
    const other = await openWindow();
    faults.set(fault);
    rithmic.lose(id, 150);
    await wait(9000);
    const named = expect.stringContaining('Limite de perte quotidienne atteinte');
    for (let second = 0; second < 30; second++) {
      // toMatchObject also compares the length of an array, so a second line about the same limit
      // fails here. The check runs each second from 9 to 38 s after the loss.
      expect(core.dangers.warnings()).toMatchObject([{ text: named, urgent: true, actions: [] }]);
      await wait(1000);
    }
    // Each window has its own alarm, and no repeat of the close may ring it again.
    for (const rings of [alarm, other.alarm]) expect(rings).toHaveBeenCalledExactlyOnceWith(named);
    faults.clear();
    await wait(50_000);
    expect([rithmic.quantity(id), core.dangers.warnings()]).toEqual([0, []]);
  },
);

type Desk = Awaited<ReturnType<typeof openLong>>;

/**
 * slowRelay holds the close up before its order is placed, halt holds up the fill of an order that
 * already works. Both last 40 s, so that repeats come while the first close is still pending.
 */
const slowRelay: FaultChange = { relayOrders: { slowFlat: 40_000 } };
const halt: FaultChange = { broker: { fillDelay: 40_000 } };

/** What becomes of the order that has been placed last. */
const end = (how: 'cancel' | 'reject') => (desk: Desk) => {
  // openLong placed no stop in the tests that use this, so the first open order is the close
  // itself.
  const [order] = desk.rithmic.openOrders(id);
  desk.rithmic.book[how](id, order.id);
};

// The fault is set before the loss, and the function in each row runs 5 s after it.
test.each<[string, FaultChange, (desk: Desk) => unknown]>([
  ['nothing else happens', slowRelay, () => {}],
  ['the exchange halts', halt, () => {}],
  ['the exchange refuses the order', halt, end('reject')],
  ['the order is cancelled', halt, end('cancel')],
  [
    'the relay answers 500 though it has taken the request',
    { ...slowRelay, ...failing({ status: 500, done: true }) },
    () => {},
  ],
  [
    'the relay starts again',
    slowRelay,
    async ({ faults, openWindow }) => {
      faults.set({ now: 'recode' });
      await openWindow();
    },
  ],
  [
    'Rithmic refuses its first order late',
    { relayOrders: { slowFlat: 22_000 }, ...failing({ answer: 'rejected', times: 1 }) },
    () => {},
  ],
  ['another window opens', slowRelay, ({ openWindow }) => openWindow()],
  [
    'the relay is gone for a while',
    slowRelay,
    async ({ faults }) => {
      faults.set({ relays: { down: true } });
      await wait(30_000);
      faults.set({ relays: { down: false } });
    },
  ],
  ['the trader closes, too', slowRelay, ({ click }) => void click('flat')],
  [
    'Rithmic refuses the sale of a part',
    slowRelay,
    async ({ faults, order }) => {
      // It is now 15 s after the loss, and the slow relay still holds the close back. The sale is
      // accepted by the relay first and refused by Rithmic afterwards.
      await wait(10_000);
      faults.set({ answers: [{ path: '/rithmic-order', answer: 'rejected', times: 1 }] });
      expect(await order({ side: 'SELL' })).toMatchObject({ outcome: 'accepted' });
    },
  ],
  [
    'the trader closes once its order works',
    { relayOrders: { slowFlat: 11_000 }, broker: { fillDelay: 5000 } },
    async ({ click }) => {
      // The click comes 15 s after the loss. A close sent about 1 s after the loss works from
      // about 12 s and fills at about 17 s, so the click meets a working order.
      await wait(10_000);
      void click('flat');
    },
  ],
  ['the position grows', slowRelay, ({ rithmic }) => rithmic.place(id)],
  [
    'the position grows, and an older read comes behind a newer one',
    slowRelay,
    async ({ core, faults, rithmic }) => {
      // The first read is done at once but answers after 400 ms. The second starts 100 ms later,
      // sees the larger position and answers first, so the old quantity arrives last and must not
      // replace the new one.
      faults.set({ answers: [{ path: '/rithmic-snapshot', delay: 400, done: true, times: 1 }] });
      void core.state.reread(key);
      await wait(100);
      rithmic.place(id);
      void core.state.reread(key);
    },
  ],
])('the repeats of a limit’s close don’t turn the position when %s', async (_, fault, meanwhile) => {
  const desk = await openLong();
  const { faults, rithmic, openWindow } = desk;
  await openWindow();
  faults.set(fault);
  rithmic.lose(id, 150);
  await wait(5000);
  await meanwhile(desk);
  // Every quantity seen is kept, because the last one alone would hide a turn: 2, 0, -2, 0 ends
  // well, but its lowest value is -2.
  const held = new Set<number>();
  for (let second = 0; second < 150; second++) {
    await wait(1000);
    held.add(rithmic.quantity(id));
  }
  expect([Math.min(...held), rithmic.quantity(id)]).toEqual([0, 0]);
});

/** The next close comes to nothing, and what the relay answers is no order that Rithmic knows. */
const lost: FaultChange = {
  relayOrders: { slowFlat: 300 },
  ...failing({ answer: 'rejected', times: 1 }),
};
/**
 * A row that adds this to lost has to repeat lost.answers, since its own answers key replaces the
 * one that was spread in.
 */
const noHistory = { path: '/rithmic-order-history', status: 500 };
const reachLimit = ({ rithmic }: Desk) => void rithmic.lose(id, 150);

// The number is the count of seconds, from the end of the last function, by which the position
// must be closed.
test.each<[string, number, FaultChange, (desk: Desk) => unknown]>([
  ['Rithmic refuses its order', 15, lost, reachLimit],
  [
    'Rithmic refuses its order and the history can’t tell',
    75,
    { ...lost, answers: [...lost.answers!, noHistory] },
    reachLimit,
  ],
  [
    'Rithmic refuses its order and this computer’s clock is fast',
    15,
    lost,
    desk => {
      // Setting this clock back by 4 s leaves the computer's own 4 s ahead of it.
      desk.clock.played.at -= 4000;
      reachLimit(desk);
    },
  ],
  [
    'its order is cancelled',
    12,
    { relayOrders: { slowFlat: 300 }, ...halt },
    async desk => {
      // The 4 s before the cancellation come on top of the 12 s of this row, so the position has
      // 16 s from the loss. Fills are immediate again afterwards, which lets the next close
      // through.
      reachLimit(desk);
      await wait(4000);
      end('cancel')(desk);
      desk.faults.set({ broker: { fillDelay: 0 } });
    },
  ],
  [
    'the trader’s own has just been refused',
    15,
    lost,
    async desk => {
      void desk.click('flat');
      await wait(3000);
      reachLimit(desk);
    },
  ],
  [
    'that of a strategy was refused',
    3,
    lost,
    async desk => {
      void manageRithmicAccount(desk.core, key, desk.rithmic.mnq, 'flat', () => true, { auto: true });
      // The strategy's close has used up the single refusal, and 15 s later it must not slow the
      // limit down: hence only 3 s in this row.
      await wait(15_000);
      reachLimit(desk);
    },
  ],
  [
    'the relay has started again since a refusal',
    15,
    lost,
    async desk => {
      reachLimit(desk);
      await wait(3000);
      desk.faults.set({ now: 'recode' });
      await desk.openWindow();
    },
  ],
])('a limit closes the position in time when %s', async (_, seconds, fault, cause) => {
  const desk = await openLong();
  desk.faults.set(fault);
  await cause(desk);
  const held: number[] = [];
  // The extra minute is there to catch a late second sale. With 15 s in the row, 75 quantities are
  // kept and held[14] is the one at 15 s.
  for (let second = 0; second < seconds + 60; second++) {
    await wait(1000);
    held.push(desk.rithmic.quantity(id));
  }
  expect([held[seconds - 1], Math.min(...held), held.at(-1)]).toEqual([0, 0, 0]);
});

test('while its order works, a close is repeated under its first ticket, however long', async () => {
  const { click, faults, rithmic } = await openLong();
  const sales = () => rithmic.book.orders.filter(({ side }) => side === 'sell').map(({ status }) => status);
  faults.set({ relayOrders: { slowFlat: 300 }, broker: { fillDelay: 300_000 } });
  rithmic.lose(id, 150);
  await wait(100_000);
  // After 100 s of repeats there is still one sale: a second working order would sell the position
  // twice.
  expect(sales()).toEqual(['working']);
  void click('flat');
  await wait(200_000);
  // The click replaces the limit's order by its own. Now, 300 s after the loss, the first order
  // would have been due to fill, but it is cancelled.
  expect(sales()).toEqual(['cancelled', 'working']);
  // The click's order was placed at about 100 s and takes 300 s to fill, so it is done by 410 s.
  await wait(110_000);
  expect(rithmic.quantity(id)).toBe(0);
});

test('the trader’s click leaves at once while a limit’s close has died and the history is silent', async () => {
  const { click, faults, rithmic } = await openLong();
  // The history answers after 30 s, long after the click at 14 s, so a click that waited for it
  // would fail the check 1 s later.
  faults.set({ ...lost, answers: [...lost.answers!, { path: noHistory.path, delay: 30_000 }] });
  rithmic.lose(id, 150);
  // The limit has just tried again.
  await wait(14_000);
  expect(await settled(click('flat'))).toMatchObject({ outcome: 'accepted' });
  await wait(1000);
  expect(rithmic.quantity(id)).toBe(0);
});

test('a limit’s close after the trader’s own that is still at work doesn’t turn the position', async () => {
  const { click, faults, rithmic } = await openLong();
  faults.set(slowRelay);
  void click('flat');
  await wait(15_000);
  rithmic.lose(id, 150);
  // The trader's close trades about 25 s after the loss. The rest of the minute leaves time for a
  // second sale to show as -2.
  await wait(60_000);
  expect(rithmic.quantity(id)).toBe(0);
});

test('a limit closes the next position, which is like the one that it has closed minutes ago', async () => {
  // A limit per trade starts afresh with the next position, whereas a daily loss of 150 would
  // still count against it.
  const trade = { trade: { value: 100, unit: 'usd' }, tradeAction: 'liquidate' } as const;
  const { broker, rithmic, price } = await openLong(trade);
  rithmic.lose(id, 150);
  await wait(8000);
  expect(rithmic.quantity(id)).toBe(0);
  broker.hold(price);
  rithmic.place(id, { size: 2 });
  await wait(120_000);
  // Two minutes without a loss must leave the new position alone, though it has the same size as
  // the closed one.
  expect(rithmic.quantity(id)).toBe(2);
  rithmic.lose(id, 150);
  await wait(8000);
  expect(rithmic.quantity(id)).toBe(0);
});

test('a limit that waits behind an unanswered sale rings within five seconds', async () => {
  const { core, faults, rithmic, alarm } = await openLong();
  faults.set({ answers: [{ path: '/rithmic-order', ...late, times: 1 }] });
  const sale = { symbol: rithmic.mnq, side: 'SELL', type: 'LIMIT', quantity: 2, price: 40_000 } as const;
  void transmitRithmicOrder(core, key, sale, () => true);
  // The sale has to be on its way before the limit is reached, or the close wouldn't have to wait
  // behind it.
  await wait(100);
  rithmic.lose(id, 150);
  await wait(7000);
  expect(alarm).toHaveBeenCalledWith(expect.stringMatching(/Limite de perte.*pas encore pu partir/));
  expect(core.dangers.warnings().length).toBe(2);
  // The sale's answer comes after 20 s, so by 37 s the close has had its turn.
  await wait(30_000);
  expect(rithmic.quantity(id)).toBe(0);
});
