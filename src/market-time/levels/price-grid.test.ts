/*
 * Checks rounding to the tick grid, where an exact half goes up: -0.125 is -0.5 ticks, which
 * rounds to zero and not to -0.25.
 */
import { expect, test } from 'vitest';
import { dollarsPerPoint, roundToTick, tickPrice } from './price-grid';

test('prices on the tick grid', () => {
  expect(tickPrice(3, 0.1)).toBe(0.3);
  expect([101.13, 100.125, -0.125].map(price => roundToTick(price, 0.25))).toEqual([101.25, 100.25, 0]);
  expect(roundToTick(100.1, 0)).toBe(100.1);
  expect(dollarsPerPoint({ tickSize: 0.25, tickValue: 0.5 })).toBe(2);
  expect(dollarsPerPoint({ tickSize: 0.25, tickValue: 0 })).toBeUndefined();
});
