/*
 * Drives a trading window against a simulated broker to check the levels that the page itself
 * watches: when they fire, what they close, and what is told when they can't. Tests share `t`,
 * opened anew for each, with the market at 20,000 and a tick of 0.25. Faults such as lost events,
 * late lists and failed answers are set before the step they are to disturb, and `pass` then gives
 * the page time to react.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { bracketTicks } from '../../targets/distances';
import {
  askingFilter,
  first,
  made,
  openTrading,
  pass,
  second,
  settled,
  type Trading,
} from '../trading.fixture';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

/**
 * In ticks: 40 × 0.25 puts the target at 20,010, and 20 × 0.25 the stop at 19,995.
 */
const bracket = { localBracket: true, tp: 40, sl: 20 };
const texts = () => t.warnings().map(({ text }) => text);

/**
 * The stop lives in the page only: arming it sends the broker no order.
 */
async function longWithStop(): Promise<void> {
  await t.enter({ quantity: 2 });
  await t.arm('SL1', 19_990);
}

// For 2 contracts at 20,000: 100 usd is 50 a contract, at 0.5 a tick 100 ticks; 0.1 percent is 20
// points, so 80 ticks. A price is no distance and gives NaN, which `toBe` matches.
test.each([
  [10, 'points', 40],
  [100, 'usd', 100],
  [0.1, 'percent', 80],
  [20_010, 'price', Number.NaN],
])('%s %s are %s ticks', (value, unit, ticks) => {
  expect(bracketTicks({ value, unit }, t.page.contract, 2, 20_000)).toBe(ticks);
});

test('a local stop closes at its price and not a tick above, with the orders of the contract', async () => {
  await longWithStop();
  // Rests too far away to fill, so that the close finds an order to cancel.
  t.broker.place(first, { side: 'sell', kind: 'limit', limit: 20_050, size: 2 });
  t.broker.moveTo(19_990.25);
  await pass(1000);
  expect(t.broker.quantity(first)).toBe(2);
  t.broker.moveTo(19_990);
  await pass(5000);
  // Without the entry, the first request. The cancellation must come before the close, or the
  // resting sale could later open a short.
  expect(t.broker.sent.slice(1).map(({ path }) => path)).toEqual([
    '/Order/cancel',
    '/Position/closeContract',
  ]);
  expect(t.page.messages.at(-1)).toContain('SL local déclenché · Position à plat');
  expect([t.chart().hasLocalTargets(), t.page.alarms]).toEqual([false, []]);
});

// Each row puts the page in a state that could hold up an exit; the stop must still close within
// 200 ms of the print.
test.each<[string, () => unknown]>([
  [
    'a question is open',
    async () => {
      await t.setRisk(askingFilter);
      void t.chart().place(made(t.draft()));
      await pass(500);
      expect(t.page.question).toBeDefined();
    },
  ],
  [
    'an entry waits for a slow read',
    async () => {
      await t.setRisk({ contracts: 5 });
      // The read answers only after 10 s, long after the stop is touched.
      t.faults.set({ answers: [{ path: '/Order/searchOpen', times: 1, delay: 10_000 }] });
      void t.chart().place(made(t.draft()));
      await pass(100);
    },
  ],
  [
    'a 429 has made the view stale',
    async () => {
      t.faults.set({ answers: [{ path: '/Order/searchOpen', times: 1, status: 429 }] });
      await settled(t.chart().refresh());
      // Stale data bars new orders but must not bar a close.
      expect(t.view()).toMatchObject({ stale: true, canSend: false, canClose: true });
    },
  ],
  [
    'the session was just renewed',
    () => {
      t.page.token = t.world.tokens.issue('demo');
    },
  ],
  [
    'the chart has moved to another account',
    async () => {
      expect(t.chart().unwatchedBy('account')).toHaveLength(1);
      t.page.account = second;
      await pass(2000);
      expect(texts()).toEqual([expect.stringContaining('hors du graphique')]);
    },
  ],
  [
    'this computer’s clock is ahead',
    async () => {
      // Prints now look 20 s old to this page. A level that counted from the page's own time would
      // take them for earlier than itself and never fire, so it is armed again under the shifted
      // clock.
      t.page.clockLead = 20_000;
      t.broker.moveTo(19_999);
      await pass(200);
      await t.arm('SL1', 19_991);
    },
  ],
])('the stop closes at once while %s', async (_, disturb) => {
  await longWithStop();
  await disturb();
  t.broker.moveTo(19_989);
  await pass(200);
  expect(t.broker.quantity(first)).toBe(0);
  // Outlasts the slow read: the entry that waited for it must not go out once the stop has closed
  // the position.
  await pass(12_000);
  expect(t.writes('/Order/place')).toHaveLength(1);
  expect(t.page.question).toBeUndefined();
});

test('a level that nobody watches says so, and a touch meanwhile is kept', async () => {
  await longWithStop();
  expect(t.chart().unwatchedBy('replay')).toEqual([expect.stringContaining('ne seront plus surveillés')]);
  t.page.token = undefined;
  await pass(1100);
  expect(texts()).toEqual([expect.stringContaining('NON surveillés')]);
  // The touch comes while the page has no session, and the price is back above the stop before it
  // has one. The first touch stays, so the exit still leaves.
  t.broker.moveTo(19_989);
  await pass(200);
  t.broker.moveTo(20_000);
  t.page.token = t.world.tokens.issue('demo');
  await pass(1500);
  expect([t.broker.quantity(first), texts()]).toEqual([0, []]);
});

test('a failed exit rings once and is tried every 3 s until the position is gone', async () => {
  await longWithStop();
  // Two closes fail and the third goes through, which gives the three writes expected below.
  t.faults.set({ answers: [{ path: '/Position/closeContract', times: 2, status: 429 }] });
  t.broker.moveTo(19_989);
  // Shorter than the 3 s between attempts, so only one has left.
  await pass(2500);
  expect(t.writes('closeContract')).toHaveLength(1);
  expect(texts()).toEqual([expect.stringContaining('SL local touché')]);
  // No entry may be added while an exit is still due.
  expect((await t.enter()).outcome).toBe('refused');
  await pass(10_000);
  expect([t.writes('closeContract').length, t.broker.quantity(first), t.page.alarms.length]).toEqual([
    3, 0, 1,
  ]);
  expect(texts()).toEqual([]);
});

test('a level never closes another position than its own', async () => {
  await longWithStop();
  // Without events the page still takes its plan for that of the long 2 when the print comes,
  // although a new long 1 has replaced it. Closing the contract blindly would end the wrong
  // position.
  t.faults.set({ broker: { loseEvents: true } });
  t.broker.place(first, { side: 'sell', size: 2 });
  t.broker.place(first);
  t.broker.moveTo(19_989);
  await pass(5000);
  expect([t.broker.quantity(first), t.chart().hasLocalTargets()]).toEqual([1, false]);
});

test('levels by hand keep to their side; a stop dragged across the market closes', async () => {
  await t.enter({ tp: 40 });
  const refusal = (tag: string, price: number) => t.chart().prepareLocalTarget(tag, price).error;
  expect(refusal('TP1', 20_020)).toContain('Un ordre natif existe déjà');
  expect(refusal('SL1', 20_000)).toBe('SL local doit être au-dessous du dernier prix.');
  await t.arm('SL1', 19_990);
  // 20,001 is above the market, where a stop is normally refused; `closeOnCross` turns the drag
  // into a close.
  const across = made(t.chart().prepareLocalTarget('SL1', 20_001, undefined, { closeOnCross: true }));
  // The second argument is the level the caller believes is armed. It is 19,990 by now, so 19,980
  // is turned down and nothing closes.
  expect((await t.chart().armLocalTarget(across, 19_980)).text).toContain('Le niveau local a changé');
  expect((await settled(t.chart().armLocalTarget(across, 19_990))).outcome).toBe('accepted');
  expect(t.broker.quantity(first)).toBe(0);
});

test('a local bracket follows partial fills, keeps a dragged level and takes the profit', async () => {
  t.faults.set({ broker: { partialFills: 1, fillDelay: 2000 } });
  await t.enter({ quantity: 3, localBracket: true, tp: 60, sl: 30, bracketUnit: 'usd' });
  while (!t.view().localTargets) await pass(100);
  const { size } = t.view().position!;
  expect(size).toBeLessThan(3);
  // The usd amounts are for the whole position at 2 a point and contract: 60 / 2 = 30 points
  // shared by `size`, and 30 / 2 = 15. With all 3 filled, the target is 10 points away.
  expect(t.view().localTargets).toEqual({ TP1: 20_000 + 30 / size, SL1: 20_000 - 15 / size });
  // Set by hand, this level must survive the later fills, while the target goes on moving with the
  // size.
  await t.arm('SL1', 19_999);
  await pass(10_000);
  expect(t.view().localTargets).toEqual({ TP1: 20_010, SL1: 19_999 });
  t.faults.set({ broker: { partialFills: 0, fillDelay: 0 } });
  t.broker.moveTo(20_010);
  await pass(500);
  expect(t.broker.quantity(first)).toBe(0);
});

test.each([
  ['another size', [2], 1],
  ['the same size', [2], 2],
  ['the size by which it had just grown', [1, 1], 1],
])('right after a close a local bracket of %s is armed on its own position', async (_, before, quantity) => {
  // For 3 s the lists may still show the position just closed. Its size must not be mistaken for
  // fills of the new entry.
  t.faults.set({ broker: { listLag: 3000 } });
  for (const [index, size] of before.entries()) {
    await t.enter({ quantity: size });
    // Lets the lists catch up with the first entry only, so that a second one is still recent at
    // the close.
    if (!index) await pass(6000);
  }
  await t.close();
  await t.enter({ ...bracket, quantity });
  await pass(9000);
  expect([t.broker.quantity(first), t.view().localTargets]).toEqual([quantity, { TP1: 20_010, SL1: 19_995 }]);
});

test('a local bracket whose answer was lost is armed once its order is found', async () => {
  // The order reaches the broker though its answer is cut off, so the page has to find it before
  // it can arm anything.
  t.faults.set({ answers: [{ path: '/Order/place', times: 1, answer: 'cut', done: true }] });
  expect((await t.enter(bracket)).outcome).toBe('unknown');
  await pass(3000);
  expect(t.view().localTargets).toEqual({ TP1: 20_010, SL1: 19_995 });
});

test.each<[string, () => unknown]>([
  [
    'a lost answer',
    () => {
      // Answer, events and search all fail, which leaves no way to tie the position to its entry.
      t.faults.set({
        broker: { loseEvents: true },
        answers: [
          { path: '/Order/place', times: 1, status: 500, done: true },
          { path: '/Order/search', status: 500 },
        ],
      });
      return t.enter(bracket);
    },
  ],
  [
    'another open order',
    async () => {
      await settled(t.chart().place(made(t.draft(bracket))));
      t.broker.place(first, { kind: 'limit', limit: 19_900 });
    },
  ],
  [
    'executions that never show',
    async () => {
      t.faults.set({
        broker: { loseEvents: true },
        answers: [{ path: '/Trade/search', times: 99, status: 500 }],
      });
      await t.enter(bracket);
      await pass(31_000);
    },
  ],
])('a bracket lost to %s leaves a warning whose button arms it', async (_, lose) => {
  // Late events leave time to place the other order before the page hears of the fill.
  t.faults.set({ broker: { eventDelay: 300 } });
  await lose();
  await pass(4000);
  expect(texts()).toEqual([expect.stringContaining('Long 1 SANS STOP')]);
  t.warnings()[0].actions[0].run();
  // Checked without any time passing: arming the stop ends the exposure, and the warning with it,
  // at once.
  expect([t.view().localTargets, texts()]).toEqual([{ TP1: 20_010, SL1: 19_995 }, []]);
});
