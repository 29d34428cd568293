/*
 * Checks swing detection and what is built on it, mostly with small hand-made bar lists. Labels of
 * single swings come first, then the market direction drawn from the last two swings of each side,
 * then double tops around their exact limits. The last test replays random bars to show that a
 * signal never depends on later ones.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../candles/random-bars.fixture';
import type { Bar } from '../types';
import { chartStructurePivots, confirmedPatterns, marketStructure } from './patterns';

/** Bars of which only one side counts; the other one and the close stay flat. */
const highs = (...prices: number[]): Bar[] => prices.map((h, time) => ({ time, o: 0, h, l: 0, c: 0 }));
const lows = (...prices: number[]): Bar[] => prices.map((l, time) => ({ time, o: 999, h: 999, l, c: 999 }));

test('a pivot is strict, and compares with the one before it even when that one is not listed', () => {
  expect(chartStructurePivots(highs(10, 11, 13, 11, 10), 2, 2)).toMatchObject([{ index: 2, price: 13 }]);
  // Index 2 is the only bar with two neighbours on each side, and the equal 13 before it prevents
  // the pivot.
  expect(chartStructurePivots(highs(10, 13, 13, 11, 10), 2, 2)).toEqual([]);

  const bars = highs(1, 5, 1, 4, 1, 6, 1, 6, 1);
  expect(chartStructurePivots(bars, 1, 1).map(({ label }) => label)).toEqual([undefined, 'LH', 'HH', 'EQH']);
  // The 4 was filtered out as an LH, yet it remains the `previous` of the 6.
  expect(chartStructurePivots(bars, 1, 1, ['HH'])).toMatchObject([{ price: 6, previous: 4, bar: bars[5] }]);
  expect(chartStructurePivots(lows(9, 5, 9, 6, 9, 4, 9, 4, 9), 1, 1).map(({ label }) => label)).toEqual([
    undefined,
    'HL',
    'LL',
    'EQL',
  ]);
});

test('the market has a direction only when both sides agree', () => {
  const swings = (high: number, low: number): Bar[] =>
    [100, 99, 90, 99, 110, 99, low, 99, high, 99, 98].flatMap((price, index, prices) => {
      // The midpoints give every turn two strictly smaller or larger neighbours on each side, as a
      // pivot of width 2 needs.
      const next = prices[index + 1] ?? price;
      return [price, (price + next) / 2].map((c, half) => ({ time: 2 * index + half, o: c, h: c, l: c, c }));
    });
  expect(marketStructure(swings(120, 95)).direction).toBe('Bull');
  expect(marketStructure(swings(105, 85)).direction).toBe('Bear');
  expect(marketStructure(swings(110, 95))).toMatchObject({ high: { label: 'EQH' }, direction: 'Mixte' });
  expect(marketStructure(highs(10, 11, 13, 11, 10))).toEqual({ high: null, low: null, direction: null });
});

test.each([
  { name: 'the first close below the neckline', right: 100.1, closes: [99.4], signals: true },
  { name: 'a close on the neckline', right: 100.1, closes: [99.5], signals: false },
  { name: 'a second close below it', right: 100.1, closes: [99.4, 99.3], signals: false },
  { name: 'tops too far apart in price', right: 100.2, closes: [99.4], signals: false },
  { name: 'tops too close in time', right: 100.1, gap: 3, closes: [99.4], signals: false },
])('double top: $name', ({ right, gap = 4, closes, signals }) => {
  const top = (h: number) => ({ o: 99.8, h, l: 99.6, c: 99.8 });
  // Its low of 99.5 becomes the neckline, the lowest low between the tops.
  const quiet = { o: 99.7, h: 99.8, l: 99.5, c: 99.7 };
  const bars = [
    quiet,
    quiet,
    top(100),
    ...Array<typeof quiet>(gap - 1).fill(quiet),
    top(right),
    quiet,
    quiet,
    ...closes.map(c => ({ o: 99.6, h: 99.7, l: 99.2, c })),
  ].map((bar, time) => ({ time, ...bar }));
  expect(confirmedPatterns(bars)).toEqual(signals ? [{ name: 'Double sommet (M)', neckline: 99.5 }] : []);
});

test('a pattern at a bar knows nothing of the bars after it', () => {
  // Swings large enough for a pattern.
  const wide = (price: number) => 8 * price - 7 * 21_000;
  const bars = randomBars(3000).map(({ time, o, h, l, c }) => ({
    time,
    o: wide(o),
    h: wide(h),
    l: wide(l),
    c: wide(c),
  }));
  const signals = bars.map((_, index) => confirmedPatterns(bars, index));
  // Without enough signals, the comparison below could pass on empty lists alone.
  expect(signals.flat().length).toBeGreaterThan(10);
  expect(signals).toEqual(bars.map((_, index) => confirmedPatterns(bars.slice(0, index + 1))));
});
