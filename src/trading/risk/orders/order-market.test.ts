/*
 * Checks that a last price stamped by this computer's clock keeps its true age when the market
 * clock runs a minute ahead.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../../feeds/types';
import { orderMarket } from './order-market';

test.each([
  [0, 100],
  [45_000, undefined],
])('on a computer whose clock is a minute slow, a price of %i ms ago reads %s', (age, price) => {
  const clockReadings = { second: 0, leads: Array(5).fill(60_000) };
  const state = { feedReady: true, clockReadings, last: { price: 100, time: Date.now() - age } };
  expect(orderMarket(state as MarketState, () => undefined).price).toBe(price);
});
