/*
 * Compares the fast indicators with plain definitions that carry no state from bar to bar.
 * `textbook` holds these definitions and answers NaN while too few bars are known; `expectSame`
 * reads that NaN as a missing value and otherwise allows a rounding error in proportion to a
 * scale. Two more tests cover what rounding could spoil: a huge price that has left the window,
 * and prices that do not move.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../candles/random-bars.fixture';
import type { Bar } from '../types';
import { emaSeries, smaSeries } from './averages';
import { medianSeries } from './median';
import { bollingerBands, rsi, rsiSeries, wilderAtr } from './oscillators';
import { linearRegression } from './regression';
import { stochasticSeries } from './stochastic';

// Each indicator against its definition, worked out afresh at every bar.

const mean = (values: number[]) => values.reduce((total, value) => total + value, 0) / values.length;

/** The last `length` values, or none when there are fewer. */
const last = (values: number[], length: number) => (values.length < length ? [] : values.slice(-length));

/** Wilder's smoothing: the mean of the first `length` values, then a step of 1 / length towards each next one. */
function wilder(values: number[], length: number): number {
  // With length 2, the values 1, 3, 6 start at the mean 2 and step to 2 + (6 - 2) / 2 = 4.
  return values
    .slice(length)
    .reduce((average, value) => average + (value - average) / length, mean(values.slice(0, length)));
}

const textbook = {
  // Too few closes leave an empty window, whose mean is 0 / 0, hence NaN. The deviation and the
  // slope get their NaN the same way.
  sma: (closes: number[], length: number) => mean(last(closes, length)),
  ema(closes: number[], length: number) {
    if (closes.length < length) return Number.NaN;
    const weight = 2 / (length + 1);
    // The same step as `emaStep` in another algebraic form, so the two may differ by rounding.
    return closes
      .slice(length)
      .reduce((average, close) => weight * close + (1 - weight) * average, mean(closes.slice(0, length)));
  },
  rsi(closes: number[], length: number) {
    // A number of `length` changes takes one close more than that.
    if (closes.length <= length) return Number.NaN;
    const changes = closes.slice(1).map((close, i) => close - closes[i]);
    const gain = wilder(
      changes.map(change => Math.max(change, 0)),
      length,
    );
    const loss = wilder(
      changes.map(change => Math.max(-change, 0)),
      length,
    );
    // Equal to 100 - 100 / (1 + gain / loss), but defined without losses too. No movement at all
    // counts as 50.
    return gain + loss === 0 ? 50 : (100 * gain) / (gain + loss);
  },
  atr(bars: Bar[], length: number) {
    if (bars.length <= length) return Number.NaN;
    // The slice shifts the index by one, so `bars[i]` is the bar before `bar`. Its close widens
    // the range when the price has jumped between the two.
    const ranges = bars.slice(1).map((bar, i) => Math.max(bar.h, bars[i].c) - Math.min(bar.l, bars[i].c));
    return wilder(ranges, length);
  },
  deviation(closes: number[], length: number) {
    const window = last(closes, length);
    return Math.sqrt(mean(window.map(close => (close - mean(window)) ** 2)));
  },
  rawK(bars: Bar[], length: number) {
    if (bars.length < length) return Number.NaN;
    const high = Math.max(...bars.slice(-length).map(bar => bar.h));
    const low = Math.min(...bars.slice(-length).map(bar => bar.l));
    return high === low ? 50 : (100 * (bars[bars.length - 1].c - low)) / (high - low);
  },
  median(closes: number[], length: number) {
    const sorted = last(closes, length).sort((a, b) => a - b);
    // Length 20 averages positions 9 and 10; length 35 takes position 17 twice.
    return (sorted[(length - 1) >> 1] + sorted[length >> 1]) / 2;
  },
  slope(closes: number[], length: number) {
    const window = last(closes, length);
    const covered = window.map((close, i) => (i - (length - 1) / 2) * close);
    // Least squares over positions centred on zero, whose squares have the mean (length² - 1) /
    // 12. The closes 1, 2, 3 give products -1, 0, 3 with the mean 2/3, and 12 × 2/3 / 8 = 1.
    return (12 * mean(covered)) / (length ** 2 - 1);
  },
};

/** Equal but for the rounding of the textbook's own sums; a missing value stands for NaN. */
function expectSame(name: string, actual: number | null | undefined, expected: number, scale: number) {
  const same = Number.isNaN(expected) ? actual == null : Math.abs(actual! - expected) <= 2e-14 * scale;
  if (!same) expect.fail(`${name}: ${actual} instead of ${expected}`);
}

const flat = (price: number) =>
  randomBars(260).map(({ time, v }) => ({ time, v, o: price, h: price, l: price, c: price }));

// The 15 short bars are just enough for one RSI and one ATR of length 14, but not for a window of
// 20. The flat stretch after moves shows whether old prices leave a trace in running sums.
test.each<[string, Bar[]]>([
  ['on the tick grid', randomBars(700)],
  ['in cents', randomBars(700, { seed: 2, tick: 0.01, price: 187 })],
  ['on no grid', randomBars(700, { seed: 3, tick: 0 })],
  ['flat', flat(187.13)],
  ['flat after moves', [...randomBars(60, { tick: 0.01, price: 187 }), ...flat(187.13)]],
  ['short', randomBars(15)],
  ['empty', []],
])('indicators keep to their definition: %s', (_, bars) => {
  const price = bars[0]?.c ?? 1;
  const averages = [10, 20, 35, 200].map(length => ({
    length,
    sma: smaSeries(bars, length),
    ema: emaSeries(bars, length),
  }));
  const strength = rsiSeries(bars);
  const median = [1, 20, 35].map(length => ({ length, values: medianSeries(bars, length) }));
  const stochastic = stochasticSeries(bars);
  const rawK = bars.map((_, i) => textbook.rawK(bars.slice(0, i + 1), 14));
  // NaN spreads through the mean, so with raw values from index 13 the first smoothed one stands
  // at index 15, and the first %D at 17.
  const smoothK = rawK.map((_, i) => mean(last(rawK.slice(0, i + 1), 3)));

  for (let i = 0; i < bars.length; i++) {
    const known = bars.slice(0, i + 1);
    const closes = known.map(bar => bar.c);
    for (const { length, sma, ema } of averages) {
      expectSame(`SMA ${length} at ${i}`, sma[i], textbook.sma(closes, length), price);
      expectSame(`EMA ${length} at ${i}`, ema[i], textbook.ema(closes, length), price);
    }
    for (const { length, values } of median) {
      expectSame(`median ${length} at ${i}`, values[i], textbook.median(closes, length), price);
    }
    expectSame(`RSI at ${i}`, strength[i], textbook.rsi(closes, 14), 100);
    expectSame(`last RSI at ${i}`, rsi(known), textbook.rsi(closes, 14), 100);
    expectSame(`ATR at ${i}`, wilderAtr(known), textbook.atr(known, 14), price);

    // Gets the whole list and an index, so a value that looked past bar `i` would not match the
    // definition.
    const bands = bollingerBands(bars, i);
    const deviation = textbook.deviation(closes, 20);
    expectSame(`lower band at ${i}`, bands?.lower, textbook.sma(closes, 20) - 2 * deviation, price);
    expectSame(`upper band at ${i}`, bands?.upper, textbook.sma(closes, 20) + 2 * deviation, price);

    expectSame(`raw %K at ${i}`, stochastic[i]?.rawK, rawK[i], 100);
    expectSame(`%K at ${i}`, stochastic[i]?.k, smoothK[i], 100);
    expectSame(`%D at ${i}`, stochastic[i]?.d, mean(last(smoothK.slice(0, i + 1), 3)), 100);
    expectSame(`slope at ${i}`, linearRegression(known)?.slope, textbook.slope(closes, 20), price);
  }
});

test('a long history costs a simple average no digit', () => {
  const bars = randomBars(20_000, { tick: 0 });
  // Leaves the window long before the end. Doubles near 1e12 lie about 0.0001 apart, while the
  // check allows 4.2e-10, so rounding left in the sum would show.
  bars[100].c = 1e12;
  const closes = bars.map(bar => bar.c);
  expectSame('SMA 200', smaSeries(bars, 200).at(-1), textbook.sma(closes, 200), 21_000);
});

test('a flat market has no side, no width and no fit', () => {
  const bars = flat(187.13);
  // Exact equality holds because `runningMean` answers the value itself once a full window is
  // equal; the exponential average starts at exactly that price and then moves by zero.
  expect(smaSeries(bars, 35).at(-1)).toBe(187.13);
  expect(emaSeries(bars, 35).at(-1)).toBe(187.13);
  expect(bollingerBands(bars)).toEqual({ lower: 187.13, upper: 187.13 });
  expect(linearRegression(bars)).toMatchObject({ slope: 0, startPrice: 187.13, rSquared: null });
});
