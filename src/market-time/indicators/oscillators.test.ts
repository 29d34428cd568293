/*
 * Checks the Bollinger re-entry, the true range, the stochastic and the median on short series.
 * Most expected values can be worked out by hand, while the random bars serve to compare two runs
 * and to find where values begin.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../candles/random-bars.fixture';
import { medianSeries, normalizeMedianPeriod } from './median';
import { bollingerBands, bollingerReentry, trueRange } from './oscillators';
import { normalizeStochasticSettings, stochasticSeries } from './stochastic';

test('a close back inside the bands, or exactly on one, is a re-entry', () => {
  const bars = [...Array.from({ length: 20 }, (_, i) => ({ c: 100 + (i % 2) })), { c: 90 }, { c: 100 }];
  expect(bollingerReentry(bars, 20)).toBeNull();
  const { lower, upper } = bollingerBands(bars, 21)!;
  // Bar 20 closes at 90, under its lower band of about 95.3, and bar 21 returns to 100. The level
  // is the band of bar 21, not the one that was broken.
  expect(bollingerReentry(bars, 21)).toEqual({ name: 'Bollinger · Réintégration Bull', level: lower });
  const mirrored = bars.map(({ c }) => ({ c: 200 - c }));
  expect(bollingerReentry(mirrored, 21)).toEqual({
    name: 'Bollinger · Réintégration Bear',
    level: 200 - lower,
  });
  // A jump from under the lower band to over the upper one ends outside again.
  expect(bollingerReentry([...bars.slice(0, 21), { c: upper + 50 }], 21)).toBeNull();
  expect(bollingerReentry(bars, 22)).toBeNull();

  // The band depends on the close itself: this close meets it.
  let close = 95;
  // Feeding the band back as the close settles where both are equal, which shows that a close on
  // the band counts as inside.
  for (let i = 0; i < 200; i++) close = bollingerBands([...bars.slice(0, 21), { c: close }], 21)!.lower;
  const onBand = [...bars.slice(0, 21), { c: close }];
  expect(bollingerBands(onBand, 21)!.lower).toBe(close);
  expect(bollingerReentry(onBand, 21)?.level).toBe(close);
  expect(trueRange({ h: 105, l: 104 }, 100)).toBe(5);
});

test('a broken bar starts the windows again', () => {
  const bars = randomBars(60);
  const broken = bars.with(30, { ...bars[30], c: bars[30].h + 1 });
  const fresh = stochasticSeries(bars.slice(31));
  expect(stochasticSeries(broken).slice(31)).toEqual(fresh);
  // 14 bars fill the window, then three raw values fill `k` and three `k` values fill `d`: 13, 15,
  // 17.
  expect([
    fresh.findIndex(Boolean),
    fresh.findIndex(value => value?.k),
    fresh.findIndex(value => value?.d),
  ]).toEqual([13, 15, 17]);
  const closes = [5, 1, 3, Number.NaN, 4, 6, 8].map(c => ({ c }));
  expect(medianSeries(closes, 3)).toEqual([undefined, undefined, 3, undefined, undefined, undefined, 6]);
});

test('settings out of their bounds give way one by one', () => {
  const fallback = { period: 20, smoothK: 500, smoothD: 5 };
  // The text '14' is not a whole number, so the fallback's 20 is used; for `smoothK` the
  // fallback's 500 is too large as well, which leaves the default 3.
  expect(normalizeStochasticSettings({ period: '14', smoothK: 0, smoothD: 7 }, fallback)).toEqual({
    period: 20,
    smoothK: 3,
    smoothD: 7,
  });
  expect([['30'], [0, 12], [501, 'x']].map(([value, other]) => normalizeMedianPeriod(value, other))).toEqual([
    30, 12, 20,
  ]);
});
