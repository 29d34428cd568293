/*
 * Runs one or two armed strategy windows against the same broker desk and checks what is held in
 * the end. Each window has its own accounts and runner but shares the desk's storage, and gets its
 * closed candles by hand. Orders by hand, signals, delays and faults are timed so that a window
 * has to act on a position it may not know yet.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { LiveMarketState } from '../../feeds/types';
import { every } from '../../shell/worker-clock';
import { zirivezKey } from '../../trading/accounts/account-key';
import type { Side } from '../../trading/sides';
import { first, made, openBroker, openWindow, pass, settled } from '../../trading/zirivez/trading.fixture';
import { createIdeaAccounts } from '../accounts/accounts';
import { createCloseNotes } from '../accounts/close-notes';
import { createFlatEntries } from '../accounts/flat-entry';
import { type ZirivezSourceNeeds, zirivezSource } from '../accounts/zirivez-source';
import { createDangers } from './dangers';
import { storedStrategy } from './definition';
import { createStrategyRunner } from './runner';

let desk: ReturnType<typeof openBroker>;
beforeEach(() => {
  desk = openBroker();
});
afterEach(() => desk.close());

/** A window whose strategy is armed: it buys above 110 and sells below 90. */
async function strategyWindow() {
  const { page, chart } = await openWindow(desk);
  const closed: object[] = [];
  const series = new Map([['5s', { closed, revision: 0 }]]);
  const state = {
    contract: page.contract,
    feedReady: true,
    series,
    // A getter, so a later read gets the page's present value and not the one from setup.
    get last() {
      return page.last;
    },
  } as unknown as LiveMarketState;
  // A need left out here is undefined at run time: the cast below hides it from the type check.
  const needs: Partial<ZirivezSourceNeeds> = {
    chart,
    chartAccount: () => desk.broker.accounts.find(({ id }) => id === first),
    prepare: order => chart().prepare(order),
    show() {},
    entries: createFlatEntries(desk.storage),
  };
  const accounts = createIdeaAccounts({
    sources: { zirivez: zirivezSource(needs as ZirivezSourceNeeds) },
    // Has to be the same object that `close` observes, as the runner drops a signal whose scope
    // has another state.
    market: () => state,
    chartAccount: () => zirivezKey(first),
    linked: () => [],
    closes: createCloseNotes(desk.storage),
    show() {},
    onChange() {},
  });
  // Only truthy values are kept, so an empty list means that nothing rang.
  const alarms: string[] = [];
  const runner = createStrategyRunner({
    getScope: accounts.strategyScope,
    send: accounts.sendStrategyOrder,
    readBias: () => undefined,
    dangers: createDangers(raised => raised && alarms.push(raised)),
    say() {},
    changed() {},
    redraw() {},
  });
  const level = (direction: 1 | -1, threshold: number) =>
    [{ join: 'and', type: 'price-level', frame: '5s', direction, threshold }] as const;
  runner.run(storedStrategy({ mode: 'both', buy: [...level(1, 110)], sell: [...level(-1, 90)] }));
  runner.arm();
  // `observe` syncs only once a signal is found; this lets the execution follow the scope in
  // between.
  every(1000, runner.sync);
  function close(c: number): void {
    // A flat candle that ends at this very moment, so it already counts as closed when observed.
    closed.push({ time: Date.now() - 5000, endTime: Date.now(), o: c, h: c, l: c, c });
    runner.observe(state, Date.now());
  }
  // Starts between the two levels, so that a later 120 crosses 110 and a later 80 crosses 90.
  close(100);
  return {
    runner,
    alarms,
    signal: (side: Side) => close(side === 'buy' ? 120 : 80),
    // Goes through the chart and past the runner, so the strategy itself hasn't sent this order.
    hand: (side: Side) =>
      settled(chart().place(made(chart().prepare({ type: 'market', side, quantity: 1 })))),
  };
}

/**
 * Quantities are signed: a short of one gives -1, and no position gives 0.
 */
const held = () => desk.broker.book.positions(String(first)).reduce((sum, { quantity }) => sum + quantity, 0);

test('armed in two windows it closes once, and neither rings or disarms', async () => {
  const windows = [await strategyWindow(), await strategyWindow()];
  await windows[0].hand('buy');
  await pass(6000);
  // Both signals come without a wait between them. One sell takes the long of 1 to 0; a second
  // would leave -1.
  for (const { signal } of windows) signal('sell');
  await pass(20_000);
  expect(held()).toBe(0);
  expect(windows.map(({ runner, alarms }) => [runner.armed, alarms])).toEqual([
    [true, []],
    [true, []],
  ]);
});

test.each(['/Order/searchOpen', '/Position/searchOpen'])(
  'a failed read of %s delays its exit',
  async path => {
    const { hand, signal, alarms } = await strategyWindow();
    await hand('buy');
    await pass(6000);
    // Set only once the position is open, and for a single answer, so a later read can succeed
    // within the 5000 that follow.
    desk.faults.set({ answers: [{ path, times: 1, status: 500 }] });
    signal('sell');
    await pass(5000);
    expect([held(), alarms]).toEqual([0, []]);
  },
);

test.each([
  ['adds nothing to', 'sell', -1],
  ['closes', 'buy', 0],
] as const)('a signal %s a short that was just opened in another window', async (_, side, left) => {
  const windows = [await strategyWindow(), await strategyWindow()];
  desk.faults.set({ broker: { listLag: 1400 } });
  // Not awaited until the last check, so the other window's signal comes at 650, within the list
  // lag of 1400. A sell must leave -1 and not -2.
  const entry = windows[0].hand('sell');
  await pass(650);
  windows[1].signal(side);
  await pass(10_000);
  expect([(await entry).outcome, held(), windows[1].alarms]).toEqual(['accepted', left, []]);
});

test('a window that has seen no position takes its exit signal for no entry while another closes', async () => {
  const windows = [await strategyWindow(), await strategyWindow()];
  desk.faults.set({ broker: { eventDelay: 1500 } });
  await windows[0].hand('buy');
  // Shorter than the event delay of 1500, so both windows get their signal before news of the buy
  // is due.
  await pass(700);
  for (const { signal } of windows) signal('sell');
  await pass(10_000);
  expect(held()).toBe(0);
});
