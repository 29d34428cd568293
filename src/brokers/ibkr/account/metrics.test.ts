import { expect, test } from 'vitest';
import { recentPrice } from './metrics';

test.each([
  ['right, with a price of now', 0, 0, 100],
  ['right, with an old price', 0, 45_000, undefined],
  ['a minute fast, with a price of now', -60_000, 60_000, 100],
  ['a minute fast, with an old price', -60_000, 105_000, undefined],
  ['a minute slow, with a price of now', 60_000, 0, 100],
])('the computer’s clock is %s', (_, lead, age, price) => {
  const now = 1_000_000;
  const clockReadings = { second: 0, leads: Array(5).fill(lead) };
  const chart = { feedReady: true, last: { price: 100, time: now - age }, clockReadings };
  expect(recentPrice(undefined, 0, chart, now)).toBe(price);
});
