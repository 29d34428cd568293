/*
 * Moves a simulated broker and page forward in time and checks the lines that tell a trader his
 * loss limits go unwatched. Some tests break the reads, the session or the chart under an open
 * position and expect the line; others expect silence where nothing is at risk or the trouble is
 * short. The moment of a fault matters: what the page read or heard before it decides what it
 * still believes open.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { first, openTrading, openWindow, pass, type Trading } from '../trading.fixture';

let t: Trading;
beforeEach(async () => {
  t = await openTrading();
  // A limit has to be set: with none, `lostLimits` finds nothing to guard on a connected account,
  // as the case 'no limits' below shows with a value of 0.
  await t.setRisk({ daily: { value: 100, unit: 'usd' } });
});
afterEach(() => t.end());

const texts = () => t.warnings().map(({ text }) => text);
const lists = ['/Order/searchOpen', '/Position/searchOpen'];
const failing = (fault: object) => t.faults.set({ answers: lists.map(path => ({ path, ...fault })) });

// In the last case the reads go on working, but the position's contract no longer has a price on
// this page.
test.each<[string, () => unknown]>([
  ['its lists fail', () => failing({ status: 500 })],
  ['its lists ask for patience', () => failing({ status: 429 })],
  ['its lists never answer', () => failing({ answer: 'silence' })],
  ['its session is gone', () => Object.assign(t.page, { token: undefined })],
  [
    'the chart goes on to the next contract',
    () => Object.assign(t.page, { contract: { ...t.page.contract, id: 'next' } }),
  ],
])('within 10 s the trader hears that no limit guards his position: %s', async (_, fail) => {
  await t.enter();
  await pass(7000);
  fail();
  await pass(10_000);
  expect(texts()).toEqual([expect.stringContaining('Limites de risque NON surveillées')]);
  expect(t.page.alarms).toEqual(texts());
  t.faults.clear();
  Object.assign(t.page, {
    token: t.world.tokens.issue('demo'),
    contract: { ...t.page.contract, id: t.broker.mnq },
  });
  await pass(6000);
  expect(texts()).toEqual([]);
});

test('a position that only the hub has told of is guarded by no limit either', async () => {
  await pass(4000);
  failing({ status: 500 });
  // Placed at the broker itself while both lists fail, so the hub is the page's one source for
  // this position.
  t.broker.place(first, {});
  await pass(10_000);
  expect(texts()).toEqual([expect.stringContaining('Limites de risque NON surveillées')]);
});

test('a position that the last read came too early for is guarded by no limit either', async () => {
  t.faults.set({ broker: { listLag: 1500 } });
  await t.enter();
  await pass(500);
  // Half a second after the entry the lists, 1.5 s behind, can't show it yet, and from here on
  // they fail.
  failing({ status: 500 });
  await pass(10_000);
  expect(texts()).toEqual([expect.stringContaining('Limites de risque NON surveillées')]);
});

test('a page that starts while the account can’t be read doesn’t trust that it is flat', async () => {
  const desk = { ...t, close: t.end };
  failing({ status: 429 });
  const late = await openWindow(desk);
  await pass(10_000);
  expect(late.page.alarms).toEqual([expect.stringContaining('une position que cette page ne voit pas')]);
});

test('the line goes once VevozudU has said that nothing is open, though its lists still fail', async () => {
  await t.enter();
  t.faults.set({ broker: { loseEvents: true } });
  failing({ status: 500 });
  await pass(12_000);
  expect(texts()).toHaveLength(1);
  // Brings the broker to 1 − 1 = 0 while the hub is mute and the lists fail. The page learns of it
  // from the answer to the close below.
  t.broker.place(first, { side: 'sell' });
  await t.close();
  expect(texts()).toEqual([]);
});

test.each<[string, () => unknown]>([
  ['one failed read', () => failing({ status: 500, times: 1 })],
  ['slow answers', () => failing({ delay: 2500 })],
  [
    'an entry without an answer',
    () => {
      t.faults.set({ answers: [{ path: '/Order/place', answer: 'silence', times: 1 }] });
      void t.enter({ type: 'limit', limit: 19_900 });
    },
  ],
  ['a market without trades', () => t.faults.set({ hubs: { loseTrades: true } })],
  [
    'no limits',
    async () => {
      await t.setRisk({ daily: { value: 0, unit: 'usd' } });
      failing({ status: 500 });
    },
  ],
  [
    'no position',
    async () => {
      await t.close();
      failing({ status: 500 });
    },
  ],
  [
    'a position that ended without a word of the hub',
    async () => {
      t.faults.set({ broker: { loseEvents: true } });
      await t.close();
      // Leaves time for a good read to show the account flat. If the lists failed at once, the
      // last read could still hold the position.
      await pass(3000);
      failing({ status: 500 });
    },
  ],
])('%s worries nobody about the limits', async (_, fail) => {
  await t.enter();
  await pass(3000);
  await fail();
  await pass(45_000);
  expect(texts().filter(text => text.includes('Limites'))).toEqual([]);
  expect(t.broker.quantity(first)).toBeLessThanOrEqual(1);
});

test('a trader who has signed out himself hears of no missing limits, but again in the next session', async () => {
  await t.enter();
  await pass(3000);
  t.page.token = undefined;
  // A missing token alone raises the line, as 'its session is gone' shows. This call makes it a
  // sign-out of his own, which restarts the count.
  t.controllers.signedOut();
  await pass(20_000);
  expect([texts(), t.page.alarms]).toEqual([[], []]);
  // The next session begins on a chart that VevozudU doesn't trade.
  Object.assign(t.page, { token: t.world.tokens.issue('demo'), contract: undefined });
  await pass(12_000);
  expect(texts()).toContainEqual(expect.stringContaining('Limites de risque NON surveillées'));
});

test('the way back to the contract of the open position needs no question', async () => {
  await t.enter();
  await pass(3000);
  // Leaving the position's contract would cost one thing, so there is something to ask about. Seen
  // from the next contract, the same change leads back and costs nothing.
  expect(t.chart().unwatchedBy('contract')).toHaveLength(1);
  t.page.contract = { ...t.page.contract, id: 'next' };
  await pass(3000);
  expect(t.chart().unwatchedBy('contract')).toEqual([]);
});
