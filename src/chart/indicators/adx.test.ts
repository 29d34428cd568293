/*
 * Checks the running ADX calculation against a slow one that starts over for each bar tested, then
 * its warm-up, its limits and the matching of candles between units. The slow version smooths
 * means where the running one smooths sums; the factor between them cancels when movement is
 * divided by range. Both must therefore agree up to rounding.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import type { Bar, Frame } from '../../market-time/types';
import { adxSeries, alignToBars, normalizeADXPeriod } from './adx';

/**
 * Without any range the indicators would be 0 / 0; the open keeps its random value, as the
 * calculation doesn't read it.
 */
const flat = (count: number) => randomBars(count).map(bar => ({ ...bar, h: 100, l: 100, c: 100 }));

/** Wilder's smoothing of the last value: the mean of the first `length` values, then steps of 1 / length. */
function wilder(values: number[], length: number): number {
  const seed = values.slice(0, length).reduce((sum, value) => sum + value, 0) / length;
  return values.slice(length).reduce((average, value) => average + (value - average) / length, seed);
}

/** The definition, worked out afresh for the last bar. */
function textbook(bars: Bar[], length: number): [plus: number, minus: number, adx: number] {
  // The slice drops the first bar, so `bars[i]` is the one before `bar`.
  const moves = bars.slice(1).map((bar, i) => {
    const up = bar.h - bars[i].h;
    const down = bars[i].l - bar.l;
    const range = Math.max(bar.h, bars[i].c) - Math.min(bar.l, bars[i].c);
    return { range, plus: up > Math.max(down, 0) ? up : 0, minus: down > Math.max(up, 0) ? down : 0 };
  });
  // The first indicator needs `length` moves, and each later one smooths all moves up to its own.
  const indicators = moves.slice(length - 1).map((_, i) => {
    const known = moves.slice(0, length + i);
    const smooth = (field: 'range' | 'plus' | 'minus') =>
      wilder(
        known.map(move => move[field]),
        length,
      );
    return [(100 * smooth('plus')) / smooth('range'), (100 * smooth('minus')) / smooth('range')];
  });
  const distances = indicators.map(([plus, minus]) => (100 * Math.abs(plus - minus)) / (plus + minus));
  const [plus, minus] = indicators[indicators.length - 1];
  return [plus, minus, wilder(distances, length)];
}

test.each([
  { name: 'on the tick grid', bars: randomBars(300) },
  { name: 'on no grid', bars: randomBars(300, { seed: 5, tick: 0, price: 1.1 }) },
])('the indicators keep to their definition: $name', ({ bars }) => {
  for (const period of [2, 14]) {
    const series = adxSeries(bars, period);
    // Two periods are the fewest bars that give an ADX: with 14, 28 bars make 27 moves and 14
    // distances, just enough for the seed. The series is worked out once over all bars, so
    // agreement with each shorter list also shows that later bars change nothing.
    for (let end = 2 * period; end <= bars.length; end += 17) {
      const { plusDI, minusDI, adx } = series[end - 1]!;
      const [plus, minus, average] = textbook(bars.slice(0, end), period);
      expect(plusDI).toBeCloseTo(plus, 10);
      expect(minusDI).toBeCloseTo(minus, 10);
      expect(adx).toBeCloseTo(average, 10);
    }
  }
});

test('the warm-up takes two periods and starts again after a broken bar', () => {
  const bars: Bar[] = randomBars(60);
  const firstOf = (series: ReturnType<typeof adxSeries>, from = 0) => [
    series.findIndex((value, i) => i >= from && value),
    series.findIndex((value, i) => i >= from && value?.adx !== undefined),
  ];
  expect(firstOf(adxSeries(bars))).toEqual([14, 27]);
  bars[19] = { ...bars[19], c: Number.NaN };
  // Bar 19 is broken and bar 20 has no sound bar before it, so bar 21 makes the first move. The
  // 14th move comes at 34 and the 27th at 47.
  expect(firstOf(adxSeries(bars), 19)).toEqual([34, 47]);

  expect(adxSeries(flat(40)).at(-1)).toEqual({ plusDI: 0, minusDI: 0, adx: 0 });
  expect(adxSeries(bars, 1).every(value => value === undefined)).toBe(true);
  // 1 is below the smallest period, 2, so its fallback counts; 600 is above the largest, 500, and
  // its fallback 1 is no period either, which leaves 14.
  expect([normalizeADXPeriod('30'), normalizeADXPeriod(1, 20), normalizeADXPeriod(600, 1)]).toEqual([
    30, 20, 14,
  ]);
});

test('a candle shows the last bar of another unit that had ended with it', () => {
  const minute = 60_000;
  const unit = (minutes: number): Frame => ({ key: `${minutes}m`, label: '', minutes });
  const bars = (count: number, minutes: number) =>
    Array.from({ length: count }, (_, i): Bar => ({ time: i * minutes * minute, o: 1, h: 1, l: 1, c: 1 }));
  const [fast, slow] = [bars(12, 5), bars(4, 15)];
  expect(alignToBars(unit(15), slow, fast, unit(5), Infinity)).toEqual([
    -1, -1, 0, 0, 0, 1, 1, 1, 2, 2, 2, 3,
  ]);
  expect(alignToBars(unit(5), fast, slow, unit(15), Infinity)).toEqual([2, 5, 8, 11]);
  // The forming candle knows no more than the clock.
  expect(alignToBars(unit(5), fast, slow, unit(15), 51 * minute)).toEqual([2, 5, 8, 9]);
  expect(alignToBars({ key: 'week', label: '' }, slow, fast, unit(5), Infinity)).toEqual(fast.map(() => -1));
});
