/*
 * Closes a position on a simulated broker and samples the live totals throughout, to show that
 * late or shuffled readings yield no passing wrong value.
 */
import { expect, test } from 'vitest';
import { first, openTrading, pass } from '../zirivez/trading.fixture';
import { zirivezLiveTotals, zirivezOpenPnl } from './live-totals';

test.each([
  ['a sound service', {}],
  ['late lists', { listLag: 1500 }],
  ['slow events in any order', { eventSpread: 500, shuffleEvents: true }],
])('a close changes the totals once, from the value before to the one after, with %s', async (_, broker) => {
  const t = await openTrading();
  t.broker.place(first, { size: 3 });
  await pass(4000);
  t.broker.moveBy(-50, true);
  await pass(1000);
  t.faults.set({ broker });
  t.broker.place(first, { size: 3, side: 'sell' });
  const seen = new Set<string>();
  // The set keeps distinct totals in the order first seen, so any intermediate value would appear
  // as an extra entry.
  for (let looks = 0; looks < 1500; looks++) {
    const totals = zirivezLiveTotals(t.view(), zirivezOpenPnl(t.view()));
    seen.add(`${totals.equity?.toFixed(2)} ${totals.freshEquity?.toFixed(2)} ${totals.daily?.toFixed(2)}`);
    await pass(10);
  }
  // Three contracts lose 50 points at 2 USD, and each execution of one costs 0.62 USD.
  const start = t.broker.book.account(String(first)).balance + 303.72;
  // Before the close: 300 lost plus 3 × 0.62 for the entry is 301.86; the exit adds another 1.86.
  const expected = [-301.86, -303.72].map(made => {
    const equity = (start + made).toFixed(2);
    return `${equity} ${equity} ${made}`;
  });
  expect([...seen]).toEqual(expected);
  t.end();
});
