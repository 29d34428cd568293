/*
 * Drives one or two trading windows against a simulated broker that answers with errors, late or
 * not at all, or whose market is closed, and checks what becomes of the position, its orders and
 * the alarms. Every test starts with a fresh `desk` and one window `t`. The helpers read both
 * variables when they are called, so a test can put a desk at another time in their place. Faults
 * are laid first, then an exit is started, and `pass` lets time go by up to the moment at which
 * the result counts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../../desk/clock';
import type { AnswerFault } from '../../../../desk/faults';
import { first, made, openBroker, openWindow, pass, settled } from '../trading.fixture';

type Window = Awaited<ReturnType<typeof openWindow>>;
let desk: ReturnType<typeof openBroker>;
let t: Window;
beforeEach(async () => {
  desk = openBroker();
  t = await openWindow(desk);
});
// Closes whichever desk is current, so a test that opens its own has to close the first one
// itself.
afterEach(() => desk.close());

const usd = (value: number) => ({ value, unit: 'usd' as const });
const texts = (window = t) => window.warnings().map(({ text }) => text);
const held = () => desk.broker.quantity(first);
const working = () => desk.broker.openOrders(first).length;
const close = (window = t) => window.chart().send(made(window.chart().prepareManagement('close')));
/**
 * The promise is dropped, because time has to pass while the close still waits for its answers.
 */
const click = () => void close();
const spoil = (...answers: AnswerFault[]) => desk.faults.set({ answers });

/** An exit as it comes about: by a click, by itself, or by a limit. */
const exits: Record<string, [prepare: () => unknown, ask: () => unknown]> = {
  'a click': [() => {}, click],
  '"Tout liquider"': [() => {}, () => void t.chart().send(made(t.chart().prepareContractAction('flatten')))],
  'a group': [() => {}, () => void t.chart().manageGrouped(() => true, 'flatten')],
  'a strategy': [
    () => {},
    () => void t.chart().closeStrategyPosition(t.chart().prepareManagement('close'), () => true),
  ],
  'a local stop': [() => t.arm('SL1', 19_990), () => desk.broker.moveTo(19_990)],
  'the daily limit': [() => t.setRisk({ daily: usd(200) }), () => desk.broker.lose(first, 210)],
};
/**
 * The path is missing here, so that the same fault can be laid on the list of orders and on that
 * of positions.
 */
const unreadable: Record<string, Partial<AnswerFault>> = {
  'answer 500': { status: 500 },
  'answer 429': { status: 429 },
  'never answer': { answer: 'silence' },
};

// Six exits times three faults make 18 cases.
test.each(Object.keys(exits).flatMap(exit => Object.keys(unreadable).map(fault => [exit, fault])))(
  '%s gets out within 5 s while the lists %s, then takes the orders along',
  async (exit, fault) => {
    const [prepare, ask] = exits[exit];
    // The take-profit is there to be left over: it gives the exit an order to cancel.
    await t.enter({ tp: 4000 });
    await prepare();
    await pass(5000);
    spoil(
      { path: '/Order/searchOpen', ...unreadable[fault] },
      { path: '/Position/searchOpen', ...unreadable[fault] },
    );
    ask();
    await pass(5000);
    expect(held()).toBe(0);
    // The orders get a second more than the position, since a close without a readable list leaves
    // ahead of its cancellations.
    await pass(1000);
    expect(working()).toBe(0);
  },
);

test.each([
  ['a local stop', 'the window that sent it', 0],
  ['a local stop', 'another window', 1],
  ['a click', 'the window that sent it', 0],
  ['a click', 'another window', 1],
])('an unanswered entry holds %s in %s for 5 s at most, and a stop rings at once', async (exit, _, by) => {
  const other = await openWindow(desk);
  await t.enter();
  await t.arm('SL1', 19_990);
  await pass(5000);
  // Only one request stays silent, so the close that follows isn't held up by a fault of its own.
  spoil({ path: '/Order/place', answer: 'silence', times: 1 });
  // The exit is always asked of `t`; `by` picks who sends the entry, 0 for `t` itself and 1 for
  // the other window. The limit of 19,000 isn't reached by the move to 19,990, so `held` counts
  // the first entry alone.
  const sender = [t, other][by];
  void sender.chart().place(made(sender.draft({ type: 'limit', limit: 19_000 })));
  await pass(100);
  if (exit === 'a click') click();
  else desk.broker.moveTo(19_990);
  // The alarm of the stop is due after 1.5 s, even if the exit still waits for the entry. The
  // position has the whole 5 s, 1500 + 3500 ms.
  await pass(1500);
  if (exit === 'a local stop') expect(t.page.alarms).toEqual([expect.stringContaining('SL local touché')]);
  await pass(3500);
  expect(held()).toBe(0);
  // The warning about the entry belongs to the window that sent it. In `t` it may come after the
  // alarm of the stop, hence the last one.
  expect(sender.page.alarms.at(-1)).toContain('peut s’exécuter même après une fermeture');
});

test('an entry that an exit has overtaken sends nothing more', async () => {
  await t.setRisk({ contracts: 5 });
  const other = await openWindow(desk);
  await t.enter();
  await pass(5000);
  // The click comes 100 ms after the entry, while the position read still takes 4500 ms, so the
  // close can overtake it.
  spoil({ path: '/Position/searchOpen', delay: 4500 });
  const entering = other.chart().place(made(other.draft()));
  await pass(100);
  click();
  await pass(15_000);
  // No contracts held could also mean an entry that was filled and closed again; the outcome rules
  // that out.
  expect([held(), (await entering).outcome]).toEqual([0, 'refused']);
});

test('a close without an answer rings after 5 s, and the click that waits in another window leaves', async () => {
  const other = await openWindow(desk);
  await t.enter({ sl: 40 });
  await pass(5000);
  // Only the first close goes unanswered, so the one from the other window can go through once its
  // wait ends.
  spoil({ path: '/Position/closeContract', answer: 'silence', times: 1 });
  click();
  await pass(1000);
  const second = close(other);
  await pass(4000);
  expect(t.page.alarms).toEqual([expect.stringContaining('SANS STOP')]);
  await pass(1000);
  expect([held(), (await second).outcome]).toEqual([0, 'accepted']);
});

test('what closes by itself without a read leaves a position that another window has opened meanwhile', async () => {
  const other = await openWindow(desk);
  await t.enter();
  await t.arm('SL1', 19_990);
  await pass(5000);
  spoil({ path: '/Order/searchOpen', status: 500 }, { path: '/Position/searchOpen', status: 500 });
  await settled(close(other));
  // Placed at the broker itself after the first position has gone, while `t` can read neither list
  // and still has SL1 armed for the old one.
  desk.broker.place(first, {});
  await pass(500);
  desk.broker.moveTo(19_990);
  await pass(10_000);
  expect([held(), texts()]).toEqual([1, [expect.stringContaining('SL local touché')]]);
  // A close by the trader may first be turned down because the position may have changed. Once he
  // was told, the repeat leaves without a read.
  await settled(close());
  await settled(close());
  expect(held()).toBe(0);
});

// The last column tells what is left when the market opens: 0 for exits that close by themselves,
// 1 for the click, which isn't repeated, so all 10 contracts and the take-profit remain.
test.each([
  ['a click', click, 'TOUJOURS OUVERTE', 1],
  ['a local stop', () => desk.broker.moveTo(19_990), 'SL local touché, marché fermé', 0],
  ['the daily limit', () => t.setRisk({ daily: usd(50) }), 'marché fermé', 0],
])('while the market is closed %s costs no order, and rings', async (exit, ask, text, left) => {
  desk.close();
  desk = openBroker({ at: '2026-03-05T17:59' });
  desk.broker.place(first, { size: 10, takeProfit: { ticks: 4000 } });
  t = await openWindow(desk);
  // The daily limit needs its loss beforehand, since its `ask` only sets the limit to 50 and moves
  // no price.
  if (exit === 'a local stop') await t.arm('SL1', 19_990);
  else desk.broker.moveTo(19_995);
  await pass(1000);
  await ask();
  await pass(5000);
  expect([held(), working(), desk.broker.sent.length]).toEqual([10, 1, 0]);
  // Comparing the alarms with the warnings shows that the one warning rang, and rang once.
  expect([texts(), t.page.alarms]).toEqual([[expect.stringContaining(text)], texts()]);
  vi.setSystemTime(newYorkTime('2026-03-05T18:00'));
  await pass(5000);
  expect([held(), working()]).toEqual([10 * left, left]);
});

test('a clock that is set back leaves the account readable, and its exits too', async () => {
  await t.enter();
  await t.arm('SL1', 19_990);
  await pass(5000);
  spoil({ path: '/Position/searchOpen', status: 500, times: 1 });
  await settled(t.chart().refresh());
  // What the page dated before now lies 90 s ahead. A wait reckoned from it would outlast the 10 s
  // that follow.
  vi.setSystemTime(Date.now() - 90_000);
  desk.broker.place(first, {});
  await pass(10_000);
  expect(t.view().position?.size).toBe(2);
  // The exchange's clock has gone on as before.
  t.controllers.observe(19_990, Date.now() + 90_000, desk.broker.mnq);
  await pass(1000);
  expect(held()).toBe(0);
});

test('in the last seconds of the day no silent list keeps a close until the market has closed', async () => {
  desk.close();
  desk = openBroker({ at: '2026-03-05T16:59' });
  t = await openWindow(desk);
  await t.enter();
  await pass(newYorkTime('2026-03-05T17:00') - Date.now() - 2500);
  spoil(
    { path: '/Position/searchOpen', answer: 'silence' },
    { path: '/Order/searchOpen', answer: 'silence' },
  );
  click();
  // Ends 100 ms before the market closes, 2500 - 2400, so the fill must be in by then.
  await pass(2400);
  expect(held()).toBe(0);
});

test('a close that VevozudU takes but can no longer fill before the pause is told until nothing of it is left', async () => {
  desk.close();
  desk = openBroker({ at: '2026-03-05T16:59' });
  t = await openWindow(desk);
  await t.enter({ sl: 40 });
  await pass(newYorkTime('2026-03-05T17:00') - Date.now() - 1000);
  // The click comes 1 s before the pause and a fill takes 2 s, so the close is taken but can't be
  // filled in time.
  desk.faults.set({ broker: { fillDelay: 2000 } });
  click();
  await pass(5000);
  // Two orders work: the stop of the entry and that of the close.
  expect([held(), working()]).toEqual([1, 2]);
  expect([texts(), t.page.alarms]).toEqual([[expect.stringContaining('TOUJOURS OUVERTE')], texts()]);
  vi.setSystemTime(newYorkTime('2026-03-05T18:00'));
  await pass(10_000);
  // The position has gone, but one order still works, so the warning has to stay until that is
  // cancelled too.
  expect([held(), working(), texts().length]).toEqual([0, 1, 1]);
  for (const { id } of desk.broker.openOrders(first)) desk.broker.book.cancel(String(first), id);
  await pass(5000);
  expect(texts()).toEqual([]);
});

test.each([
  ['a failed read', { path: '/Order/searchOpen', status: 500, times: 1 }],
  ['lists that are late', undefined],
])('%s costs no strategy its exit, and two armed windows close once without an alarm', async (_, fault) => {
  const other = await openWindow(desk);
  await t.enter({ sl: 40 });
  await pass(20_000);
  if (fault) spoil(fault);
  else desk.faults.set({ broker: { listLag: 1500, eventDelay: 1500 } });
  const exit = ({ chart }: Window) =>
    chart().closeStrategyPosition(chart().prepareManagement('close'), () => true);
  const results = await settled(Promise.all([exit(t), exit(other)]));
  // A missing `disarm` counts as false: neither window may disarm its strategy over this exit.
  expect(results.map(({ outcome, disarm = false }) => [outcome, disarm])).toEqual([
    ['accepted', false],
    ['accepted', false],
  ]);
  // Both windows are told of an accepted close, yet only one request was written.
  expect([held(), working(), desk.writes('closeContract').length]).toEqual([0, 0, 1]);
  expect([t.page.alarms, other.page.alarms]).toEqual([[], []]);
});
