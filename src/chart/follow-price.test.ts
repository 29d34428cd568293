import { expect, test } from 'vitest';
import { createPriceFollower } from './follow-price';

const tall = (boxTop: number) => ({ width: 800, height: 2000, boxHeight: 600, boxTop });

test('a chart higher than its box keeps the last price in sight until the trader scrolls away', () => {
  const follow = createPriceFollower();
  expect(follow({ ...tall(0), height: 600 }, 595, 595)).toBeUndefined();
  expect(follow(tall(0), 1300, 1100)).toBe(900);
  expect(follow(tall(900), 1350, 1150)).toBeUndefined();
  // Too far apart for one view: the label counts.
  expect(follow(tall(900), 1900, 1000)).toBe(1400);
  expect(follow(tall(1400), 1900, 1000)).toBeUndefined();

  expect(follow(tall(100), 1300, 1300)).toBeUndefined();
  expect(follow(tall(100), 1310, 1310)).toBeUndefined();
  // Back at the price, he is led again.
  expect(follow(tall(900), 1310, 1310)).toBeUndefined();
  expect(follow(tall(900), 700, 700)).toBe(400);
});
