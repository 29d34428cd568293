/*
 * Checks that the room for a placing leaves a quarter of the plot beyond the last price, and that
 * later calls of `follow` keep that room and the held scale.
 */
import { expect, it } from 'vitest';
import { priceScale } from '../../chart/geometry';
import { createPlacingScale, roomFor } from './placing-scale';

const fall = { lower: 21_700, span: 400 };

it.each([
  ['below', 21_705, true],
  ['above', 22_095, false],
])('leaves a quarter of the plot %s a price at its edge', (_, last, isBelow) => {
  // Below: 21,705 − 395 × 0.25 / 0.75 ≈ 21,573, so about 132 of 527 points lie under the price.
  const { lower, span } = priceScale([21_700, 22_100, roomFor(fall, last, isBelow)], 0, 0.25)!;
  const beyond = isBelow ? last - lower : lower + span - last;
  expect(beyond / span).toBeCloseTo(0.25, 2);
});

it('makes room once for a placing, and holds the scale still under a finger', () => {
  const scale = createPlacingScale();
  const placement = { for: 'entry' };
  const begin = { plot: fall as never, last: 21_705, placement, isBelow: true };
  scale.follow(begin);
  const { prices } = scale.plan();
  expect(prices).toEqual([roomFor(fall, 21_705, true)]);
  const held = {};
  const shown = { lower: 21_560, span: 540 } as never;
  // The placement is the same object, so the new `last` changes no room; the first plot that comes
  // with `held` stays the scale.
  scale.follow({ ...begin, plot: shown, last: 21_600, held });
  scale.follow({ ...begin, plot: { lower: 1, span: 2 } as never, held });
  expect(scale.plan()).toEqual({ prices, scale: shown });
  scale.follow({ plot: shown, last: 21_600 });
  expect(scale.plan()).toEqual({ prices: [], scale: undefined });
});
