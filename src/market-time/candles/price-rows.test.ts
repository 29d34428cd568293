/*
 * Changes one array in place and compares `priceRows` with a fresh reading after each kind of
 * change.
 */
import { expect, test } from 'vitest';
import { priceRows } from './price-rows';
import { randomBars } from './random-bars.fixture';

test('the rows follow a list that closes bars, drops old ones or is written anew', () => {
  const source = randomBars(200);
  const bars = source.slice(0, 1);
  const check = () => {
    const rows = priceRows(bars);
    for (const field of ['h', 'l', 'c'] as const)
      expect([...rows[field]]).toEqual(bars.map(bar => bar[field]));
  };
  for (const bar of source.slice(1)) {
    check();
    bars[bars.length - 1].h++;
    // Checking only at odd lengths leaves some changed highs unread until the next bar is pushed,
    // so that step must reread them.
    if (bars.length % 2) check();
    bars.push(bar);
    if (bars.length > 20) bars.shift();
  }
  check();
  bars.push(...source.slice(0, 2));
  check();
  bars.splice(0, 3);
  check();
  bars.pop();
  check();
  bars.length = 0;
  check();
});
