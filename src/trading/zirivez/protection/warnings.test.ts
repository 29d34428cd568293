/*
 * Checks what happens when the trader disarms the local levels of an account that his chart has
 * left. Each test starts with a long of 1, a local stop at 19,950 and a limit that liquidates, so
 * that disarming would end two kinds of protection. The question dialog is replaced by a stub that
 * records what was asked and leaves the answer to the test, which can therefore act while the
 * question is open.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { zirivezKey } from '../../accounts/account-key';
import type { Question } from '../../desk/question';
import { first, openTrading, pass, second, type Trading } from '../trading.fixture';

/**
 * Hoisted because `vi.mock` runs before the imports, and its factory uses this object. `answer`
 * settles the latest question; before the first one it does nothing.
 */
const page = vi.hoisted(() => ({ asked: [] as Question[], answer: (_: boolean) => {} }));
vi.mock('../../desk/question', () => ({
  askQuestion: (question: Question) => {
    page.asked.push(question);
    return new Promise<boolean>(resolve => {
      page.answer = resolve;
    });
  },
}));

let t: Trading;
beforeEach(async () => {
  page.asked = [];
  t = await openTrading();
  await t.setRisk({ daily: { value: 300, unit: 'usd' }, dailyAction: 'liquidate' });
  await t.enter();
  await t.arm('SL1', 19_950);
});
afterEach(() => t.end());

/** Clicks "Désarmer" on the line of the account. */
async function disarm(): Promise<void> {
  const actions = t.warnings().flatMap(line => line.actions);
  actions.find(({ label }) => label === 'Désarmer')!.run();
  await pass(100);
}
const isArmed = () => t.controllers.controller(first).hasLocalTargets();

/** The chart goes to another account. */
async function leave(): Promise<void> {
  t.page.account = second;
  await pass(2000);
}

test('disarming an account that isn’t shown names what ends with its levels, and ends nothing before a yes', async () => {
  await leave();
  await disarm();
  const ends = ['les TP/SL locaux ne seront plus', 'les limites de risque ne liquideront plus la position'];
  expect(page.asked).toEqual([
    {
      title: 'Désarmer les TP/SL locaux ?',
      lines: ends.map(text => expect.stringContaining(text)),
      yes: 'Désarmer',
    },
  ]);
  page.answer(false);
  await pass(100);
  expect(isArmed()).toBe(true);
  await disarm();
  page.answer(true);
  await pass(100);
  // A yes ends the local levels but leaves the position of 1 open.
  expect([isArmed(), t.broker.quantity(first)]).toEqual([false, 1]);
});

test('a stop that is touched during the question closes its position, whatever the answer', async () => {
  await leave();
  await disarm();
  // The first close is turned down, so closing is still unfinished when the yes arrives. The yes
  // must not call it off.
  t.faults.set({ answers: [{ path: '/Position/closeContract', times: 1, status: 429 }] });
  t.broker.moveTo(19_949);
  await pass(2000);
  page.answer(true);
  await pass(8000);
  expect([page.asked.length, t.broker.quantity(first)]).toEqual([1, 0]);
});

test('of the accounts of a group only one that leaves it is asked about', () => {
  Object.assign(t.page, { account: second, linked: [first] });
  t.controllers.sync();
  const { unwatchedBy } = t.controllers.controller(first);
  // With an empty new group the first account drops out and is asked about; with its key in the
  // list it stays, and nothing is lost.
  expect([unwatchedBy('group', []).length, unwatchedBy('group', [zirivezKey(first)])]).toEqual([1, []]);
});

// Neither case may ask: a linked account is still followed from this page, and an urgent line
// isn't held up by a question.
test.each<[string, () => unknown]>([
  ['a linked account', () => Object.assign(t.page, { account: second, linked: [first] })],
  ['an urgent line', () => Object.assign(t.page, { account: second, token: undefined })],
])('%s is disarmed at once', async (_, change) => {
  change();
  await pass(5000);
  await disarm();
  expect([page.asked, isArmed()]).toEqual([[], false]);
});
