/*
 * Runs one bullish gap through different later bars and compares which zones stay open and which
 * invert. Each table case runs again with negated prices, which puts the bearish branches to the
 * same expectations.
 */
import { expect, test } from 'vitest';
import { activeFairValueGaps, activeInverseFairValueGaps } from './fair-value-gaps';

type Candle = { h: number; l: number; c: number };
const candle = (l: number, h: number, c = h): Candle => ({ l, h, c });
/** The third bar leaves 10 to 12 open. */
const gap = [candle(8, 10), candle(9, 13), candle(12, 14)];
/**
 * The index is the middle bar's; an inverse zone takes that of the bar that closed through.
 */
const zone = { index: 1, low: 10, high: 12, bullish: true };
/**
 * Negation swaps the extremes: 8 to 10 becomes -10 to -8.
 */
const turn = ({ h, l, c }: Candle): Candle => ({ h: -l, l: -h, c: -c });

test.each([
  { name: 'just made', later: [], active: [zone] },
  { name: 'partly filled', later: [candle(10.5, 12)], active: [zone] },
  { name: 'filled to the far edge', later: [candle(10, 12)], active: [] },
  { name: 'closed through', later: [candle(9, 12, 9.5)], active: [], inverse: [3] },
  {
    name: 'closed through, then back inside',
    later: [candle(9, 12, 9.5), candle(9, 12, 11)],
    active: [],
    inverse: [3],
  },
  { name: 'closed back above', later: [candle(9, 12, 9.5), candle(9, 13, 13), candle(9, 12, 9)], active: [] },
])('a gap $name', ({ later, active, inverse = [] }) => {
  const bars = [...gap, ...later];
  expect(activeFairValueGaps(bars)).toEqual(active);
  const inverted = inverse.map(index => ({ ...zone, index, bullish: false }));
  expect(activeInverseFairValueGaps(bars)).toEqual(inverted);

  const mirrored = (zones: (typeof zone)[]) =>
    zones.map(({ index, low, high, bullish }) => ({ index, low: -high, high: -low, bullish: !bullish }));
  expect(activeFairValueGaps(bars.map(turn))).toEqual(mirrored(active));
  expect(activeInverseFairValueGaps(bars.map(turn))).toEqual(mirrored(inverted));
});

test('the forming bar fills a gap but makes none; the middle bar has to span it', () => {
  // Its low of 10 fills the gap, but its close of 9 inverts nothing, since only closed bars count
  // for that.
  const low = candle(10, 11, 9);
  expect(activeFairValueGaps([...gap, low], low)).toEqual([]);
  expect(activeInverseFairValueGaps([...gap, low], low)).toEqual([]);
  expect(activeFairValueGaps(gap, gap[2])).toEqual([]);
  // The middle low of 11 stays above the first high of 10.
  expect(activeFairValueGaps([gap[0], candle(11, 13), gap[2]])).toEqual([]);
});
