/*
 * Checks how long an exit is followed after it was sent: until its position is off, or until the
 * trader is told that it is still open. The tests enter a position, set faults for the broker or
 * its answers, send the exit and let time pass. They then compare two things: `texts`, the lines
 * that stand now and go away once the matter is settled, and `page.alarms`, which keeps what has
 * rung. Faults are mostly set after the entry, so that they touch the exit alone.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FaultChange } from '../../../../desk/faults';
import { first, made, openTrading, pass, settled, type Trading } from '../trading.fixture';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

const texts = () => t.warnings().map(({ text }) => text);
const containing = (text: string) => expect.stringContaining(text);
const unfilled = containing(
  'Position Long 2 TOUJOURS OUVERTE : la fermeture est partie, mais n’est pas exécutée',
);
const unturned = containing('Position Long 2 TOUJOURS OUVERTE : l’inversion n’est pas confirmée');
const leave = (quantity: number) => t.chart().place(made(t.draft({ side: 'sell', quantity })));
const close = () => t.chart().send(made(t.chart().prepareManagement('close')));
const onContract = (action: 'flatten' | 'reverse') =>
  t.chart().send(made(t.chart().prepareContractAction(action)));
/**
 * Turns down what waits at the broker itself, so the page has to find out that an accepted exit
 * will never be filled.
 */
const rejectOrders = () => {
  for (const { id } of t.broker.openOrders(first)) t.broker.book.reject(String(first), id);
};

test.each([
  ['a close by hand', close, unfilled],
  ['the opposite Market order', () => leave(2), unfilled],
  ['the exit of a part', () => leave(1), unfilled],
  ['"Tout liquider"', () => onContract('flatten'), unfilled],
  ['a group’s close', () => t.chart().manageGrouped(() => true, 'flatten'), unfilled],
  ['a reversal', () => onContract('reverse'), unturned],
  ['a group’s reversal', () => t.chart().manageGrouped(() => true, 'reverse'), unturned],
])(
  '%s that VevozudU takes and doesn’t fill rings within 5 s, and is told until it does',
  async (_, exit, line) => {
    await t.enter({ quantity: 2 });
    await pass(5000);
    t.faults.set({ broker: { fillDelay: 12_000 } });
    await settled(exit());
    // Silent at 3.5 s and told at 5 s: the exit gets its time to fill before anything rings. At 13
    // s the fill of 12 s is in, so the line is gone while the one alarm stays on record.
    await pass(3500);
    expect(t.page.alarms).toEqual([]);
    await pass(1500);
    expect([texts(), t.page.alarms]).toEqual([[line], [line]]);
    await pass(8000);
    expect([texts(), t.page.alarms.length]).toEqual([[], 1]);
  },
);

test('a close that the exchange turns down is told until one is filled, and further clicks ring no more', async () => {
  await t.enter({ quantity: 2 });
  await pass(5000);
  t.faults.set({ broker: { fillDelay: 60_000 } });
  for (let tries = 0; tries < 2; tries++) {
    await settled(close());
    // The second click sends a new close with the same reason, so the line that stands must not
    // vanish while that close gets its own time to fill.
    if (tries) expect(texts()).toEqual([unfilled]);
    await pass(1000);
    rejectOrders();
    await pass(6000);
    expect([texts(), t.page.alarms]).toEqual([[unfilled], [unfilled]]);
  }
  t.faults.set({ broker: { fillDelay: 0 } });
  // Only a close that is filled ends the line; the two that were turned down didn't.
  await t.close();
  expect([t.broker.quantity(first), texts()]).toEqual([0, []]);
});

test.each([0, 1])(
  'of two parts that leave one after the other, the one that isn’t filled is told (%#)',
  async lost => {
    await t.enter({ quantity: 3 });
    await pass(5000);
    t.faults.set({ broker: { fillDelay: 1500 } });
    await settled(leave(1));
    await settled(leave(1));
    // Both parts still wait, as a fill takes 1.5 s, so `lost` can pick either one. The other fills
    // and leaves 3 - 1 = 2. The two parts are followed together, and one fill must not hide the
    // missing one, whichever came first.
    t.broker.book.reject(String(first), t.broker.openOrders(first)[lost].id);
    await pass(5000);
    expect([t.broker.quantity(first), t.page.alarms]).toEqual([2, [unfilled]]);
  },
);

test.each<[string, FaultChange]>([
  ['gets no clear answer', { answers: [{ path: '/Order/place', status: 500, times: 1 }] }],
  ['is taken and then rejected', { answers: [{ path: '/Order/place', answer: 'rejected', times: 1 }] }],
  ['is refused by VevozudU', { answers: [{ path: '/Order/place', errorCode: 2, times: 1 }] }],
])('a reversal that %s rings once, and the close that follows it doesn’t', async (_, fault) => {
  await t.enter({ quantity: 2 });
  await pass(5000);
  // The fault holds for one order only, so the close further down gets through. Long 2 is then
  // off, and the reversal's alarm remains the only one.
  t.faults.set(fault);
  await settled(onContract('reverse'));
  await pass(5000);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([2, [unturned]]);
  await t.close();
  await pass(9000);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([0, [unturned]]);
});

test.each<[string, () => Promise<unknown>, string]>([
  ['reversal', () => onContract('reverse'), 'Short 2'],
  [
    'exit of what late lists show',
    async () => {
      // The lists lag by 4 s and still show the first Long 2. The broker goes from 2 to 4 with
      // this entry and back to 2 with the exit, so the next close finds an exit under way that
      // leaves 2 open.
      await t.enter({ quantity: 2 });
      await leave(2);
    },
    'Long 2',
  ],
])(
  'a close that leaves the position to the trader’s %s rings for what stays open',
  async (_, before, left) => {
    await t.enter({ quantity: 2 });
    await pass(15_000);
    // Fills take 0.3 s but the lists 4 s, so the close is clicked while they still show the old
    // position. It relies on the order before it, and what that leaves open has to be told.
    t.faults.set({ broker: { fillDelay: 300, listLag: 4000 } });
    await settled(before());
    await settled(close());
    await pass(5000);
    expect(t.page.alarms).toEqual([
      containing(`Position ${left} TOUJOURS OUVERTE : une fermeture était déjà`),
    ]);
  },
);

test('a second click on a close that waits since an earlier start is told as well', async () => {
  await t.enter({ quantity: 2 });
  t.faults.set({ broker: { fillDelay: 60_000 } });
  // Placed in the broker's book and not by the page, this close stands for one from an earlier
  // start. It takes 60 s to fill, so it still waits when the test ends, about 35 s later.
  t.broker.book.close(String(first), t.broker.mnq);
  await pass(16_000);
  await settled(close());
  await pass(19_000);
  expect([t.broker.quantity(first), texts()]).toEqual([2, [containing('une fermeture était déjà partie')]]);
});

test('a close that has failed in one contract says nothing of the next', async () => {
  await t.enter({ quantity: 2 });
  t.faults.set({ broker: { fillDelay: 60_000 } });
  await settled(close());
  rejectOrders();
  await pass(6000);
  // Skips the first match: the test moves on to the second contract whose name starts with MNQ.
  const [, next] = t.world.contracts.available.filter(({ name }) => name.startsWith('MNQ'));
  t.page.contract = { ...t.page.contract, id: next.id, name: next.name };
  t.controllers.sync();
  await pass(1000);
  t.faults.set({ broker: { fillDelay: 1000 } });
  await t.enter();
  await pass(5000);
  await settled(close());
  await pass(9000);
  // Exits are kept by contract. The first contract's line still stands, and the close that is
  // filled in the second one neither ends it nor adds to it.
  expect([texts(), t.page.alarms]).toEqual([[unfilled], [unfilled]]);
});

test('the exit of a strategy that isn’t filled is left to the strategy’s own line', async () => {
  await t.enter({ quantity: 2 });
  t.faults.set({ broker: { fillDelay: 60_000 } });
  const exit = made(t.chart().prepareManagement('close'));
  const { disarm } = await settled(t.chart().closeStrategyPosition(exit, () => true));
  await pass(9000);
  // The strategy gets `disarm` back, and no second alarm comes from the exit's own following.
  expect([disarm, t.page.alarms]).toEqual([true, []]);
});

test('a reversal whose answer was lost isn’t taken for undone', async () => {
  await t.enter({ quantity: 2 });
  await pass(5000);
  // With `done` the order is carried out although the answer is an error, so Long 2 turns into
  // Short 2 and the only alarm says that it went through.
  t.faults.set({ answers: [{ path: '/Order/place', status: 500, done: true, delay: 2000, times: 1 }] });
  await settled(onContract('reverse'));
  await pass(9000);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([-2, [containing('est bien passé')]]);
});

test('a reversal that a rule stops before it leaves rings nothing', async () => {
  await t.enter({ quantity: 2 });
  // The limit of 1 comes once Long 2 is open, so it is the reversal that meets it. Nothing has
  // left, so there is nothing to follow even after 20 s.
  await t.setRisk({ contracts: 1 });
  const { outcome } = await settled(onContract('reverse'));
  await pass(20_000);
  expect([outcome, t.broker.quantity(first), t.page.alarms]).toEqual(['refused', 2, []]);
});

// The last column is what should be left of Long 2: 0 after a close, 1 after a part, -2 after a
// reversal. Where the hub's events are lost, only the lists can tell of the fill, and the wait has
// to last as long as they may lag.
test.each<[string, FaultChange['broker'], () => unknown, number]>([
  ['a close that takes 3 s, on late lists', { fillDelay: 3000, listLag: 4000 }, close, 0],
  ['a close, on late lists and without a word of the hub', { listLag: 10_000, loseEvents: true }, close, 0],
  [
    'a part, on late lists and without a word of the hub',
    { listLag: 10_000, loseEvents: true },
    () => leave(1),
    1,
  ],
  ['a part that is filled contract by contract', { partialFills: 1, fillDelay: 500 }, () => leave(1), 1],
  [
    'a reversal that takes 3 s, on late lists',
    { fillDelay: 3000, listLag: 4000 },
    () => onContract('reverse'),
    -2,
  ],
])('%s rings nothing', async (_, broker, exit, left) => {
  await t.enter({ quantity: 2 });
  await pass(9000);
  t.faults.set({ broker });
  await settled(Promise.resolve(exit()));
  // Three times the longest lag of 10 s, so a false alarm would have rung by now.
  await pass(30_000);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([left, []]);
});

test('a close after which nothing can be read rings nothing once the lists are back', async () => {
  await t.enter({ quantity: 2 });
  await pass(9000);
  t.faults.set({ broker: { loseEvents: true, fillDelay: 200 } });
  await settled(close());
  // Both lists fail until the answers are reset. An exit counts as late only after a read that
  // began late enough, so 25 s without one mustn't ring, though the close was filled after 0.2 s.
  t.faults.set({
    answers: ['/Order', '/Position'].map(list => ({ path: `${list}/searchOpen`, status: 500 })),
  });
  await pass(25_000);
  t.faults.set({ answers: [] });
  await pass(9000);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([0, []]);
});

test('a position that is entered right after a close isn’t taken for the one that was to leave', async () => {
  t.faults.set({ broker: { fillDelay: 300, listLag: 1000 } });
  await t.enter({ quantity: 2 });
  await pass(5000);
  await settled(close());
  await pass(1000);
  // Same side and size as the position just closed, so neither can tell the two apart. Taken for
  // the old one, it would ring as still open.
  await t.enter({ quantity: 2 });
  await pass(20_000);
  expect([t.broker.quantity(first), t.page.alarms]).toEqual([2, []]);
});

test.each([
  [6, 'TOUJOURS OUVERTE : Request refused. Relance la fermeture, ou ferme la position sur VevozudU.'],
  [2, 'TOUJOURS OUVERTE : Cette position est déjà fermée chez VevozudU.'],
])(
  'a close refused with code %d is told at once, with what to do where something can be done',
  async (errorCode, end) => {
    await t.enter();
    await pass(5000);
    t.faults.set({ answers: [{ path: '/Position/closeContract', errorCode, times: 1 }] });
    await settled(close());
    // A refusal doesn't wait out the time that a fill gets: the first read after it decides.
    await pass(300);
    expect(t.page.alarms).toEqual([expect.stringMatching(new RegExp(`${end.replaceAll('.', '\\.')}$`))]);
  },
);
