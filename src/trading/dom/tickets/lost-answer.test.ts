/*
 * Exercises the ticket's texts and buttons when an entry reaches the account but its answer never
 * comes. Each test starts with that entry already sent, then lets time pass and compares the
 * ticket with what the simulated broker holds.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, made, openTrading, pass, type Trading } from '../../zirivez/trading.fixture';
import { ticketActions, ticketStatus } from './zirivez-texts';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
  t.faults.set({ answers: [{ path: '/Order/place', answer: 'silence', done: true, times: 1 }] });
  // Not awaited: the answer is silenced, and the tests look at the ticket while the call is
  // pending.
  void t.chart().place(made(t.draft()));
});
afterEach(() => t.end());

test('an entry whose answer is lost can be left at once, and nobody calls the account flat', async () => {
  await pass(300);
  const { close, flatten, reverse } = ticketActions(t.view(), undefined, false);
  expect({ close, flatten, reverse }).toEqual({ close: true, flatten: true, reverse: false });
  expect(ticketStatus(t.view())).not.toContain('Aucune position');
  void t.chart().send(made(t.chart().prepareManagement('close')));
  await pass(4500);
  // The broker is flat first; the ticket's text is checked only after a further wait.
  expect(t.broker.quantity(first)).toBe(0);
  await pass(1000);
  expect(ticketStatus(t.view())).toContain('Aucune position active');
});

test('what an unanswered entry has opened shows as soon as the account is free', async () => {
  await pass(4300);
  expect(t.view().position).toMatchObject({ size: 1 });
});

test('a position that the lists have shown and no longer show is gone, whatever the hub has missed', async () => {
  await pass(4500);
  // Cut only after the position had time to show, and before the close is sent.
  t.faults.set({ now: 'cut' });
  await pass(100);
  void t.chart().send(made(t.chart().prepareManagement('close')));
  await pass(1000);
  expect(ticketStatus(t.view())).toContain('Aucune position active');
});
