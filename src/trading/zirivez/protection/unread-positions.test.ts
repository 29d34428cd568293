/*
 * Checks when a position whose list fails is named as unread, and when that line goes: after a
 * good read, after the trader's click, or if he left the live session himself.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openTrading, pass, type Trading } from '../trading.fixture';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
});
afterEach(() => t.end());

const texts = () => t.warnings().map(({ text }) => text);
const unread = [expect.stringContaining('MNQH6 · Position non lue, Long 2 à la dernière lecture.')];
const fail = () => t.faults.set({ answers: [{ path: '/Position/searchOpen', status: 500 }] });

test('a position that can’t be read is named until a read shows it, or the trader has taken note', async () => {
  await t.enter({ quantity: 2 });
  fail();
  await pass(8000);
  expect(texts()).toEqual([]);
  // At 8 s the read still counts as merely slow, since 12 s are allowed. By 20 s that time and the
  // patience after it are over.
  await pass(12_000);
  expect([texts(), t.page.alarms]).toEqual([unread, []]);
  t.faults.clear();
  await pass(10_000);
  expect(texts()).toEqual([]);

  fail();
  await pass(20_000);
  t.warnings()[0].actions[0].run();
  await pass(20_000);
  expect(texts()).toEqual([]);
});

test('what the trader has turned away from himself isn’t told', async () => {
  await t.enter({ quantity: 2 });
  // As in a replay: the account is listed, but nothing is traded on it.
  t.page.token = undefined;
  await pass(30_000);
  expect(texts()).toEqual([]);
});
