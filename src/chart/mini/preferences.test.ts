/*
 * Checks that bad stored fields fall back one by one, and that a change of unit caps or restores
 * the count.
 */
import { expect, test } from 'vitest';
import { readPreferences, withUnit } from './preferences';

test.each([
  [
    { minutes: 5, count: 240 },
    { minutes: 5, count: 60 },
  ],
  [
    { minutes: 1440, count: 240 },
    { minutes: 1440, count: 240 },
  ],
  [
    { minutes: 7, symbols: ['TSLA', 'IBM', 'AAPL'] },
    { minutes: 5, symbols: ['AAPL', 'TSLA'] },
  ],
])('each stored field is checked by itself: %j', (nasdaq, taken) => {
  expect(readPreferences({ nasdaq }).nasdaq).toMatchObject(taken);
});

test('the days keep their own count', () => {
  const intraday = withUnit({ symbols: [], minutes: 1440, count: 420 }, 5);
  // The 420 is cut to 100 here but kept as `dailyCount`, which the way back uses.
  expect(intraday.count).toBe(100);
  expect(withUnit(intraday, 1440).count).toBe(420);
});
