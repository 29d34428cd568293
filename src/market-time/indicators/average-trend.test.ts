/*
 * Checks how averages and a price become a trend, when two averages count as crossed, and the
 * metrics of a single average. The trend tests use hand-made stacks in which every average has the
 * same slope, so each vote can be counted by hand. The metrics test instead compares `smaMetrics`
 * with the plain calculation of the fixture on every prefix of a random walk.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../candles/random-bars.fixture';
import { averageMetrics } from './average-metrics.fixture';
import { movingAverageTrend, perfectSmaTrend, smaTrend } from './average-trend';
import { averagePairCrossing, compareAveragePair, smaMetrics, smaPairs, smaSeries } from './averages';

/** The averages 10, 20, 35, 50, 100, 200 High, 200 Close and 200 Low, all with one change in five bars. */
const averages = (values: number[], change: number | null) => values.map(value => ({ value, change }));
/**
 * The 200 High ties with the 100 at 101. That breaks no order, since only averages of the close
 * are stacked.
 */
const rising = [105, 104, 103, 102, 101, 101, 100, 99];

// The five votes are price against 20, 10 against 20, 20 against 50, and the slopes of 20 and 50.
// A slope of 0.01 is still within the tolerance, which leaves 3 of 5, or 0.6: Normal. At 104 the
// score is 0.8, but Strong also needs a vote from the price. At 103 the price votes against the
// other four, so the trend is Range.
test.each([
  { name: 'all five', values: rising, price: 106, votes: 'Bull Strong 5/0/0' },
  { name: 'a flat slope', values: rising, price: 106, change: 0.01, votes: 'Bull Normal 3/0/2' },
  { name: 'a price on the average', values: rising, price: 104, votes: 'Bull Normal 4/0/1' },
  { name: 'a price on the other side', values: rising, price: 103, votes: 'Range Weak 4/1/0' },
  { name: 'all flat', values: rising.map(() => 100), price: 100, change: 0, votes: 'Range Strong 0/0/5' },
  { name: 'all falling', values: rising.toReversed(), price: 95, change: -1, votes: 'Bear Strong 0/5/0' },
])('votes: $name', ({ values, price, change = 1, votes }) => {
  const { direction, strength, bull, bear, neutral } = movingAverageTrend(averages(values, change), price)!;
  expect(`${direction} ${strength} ${bull}/${bear}/${neutral}`).toBe(votes);
});

test('the stack of simple averages: perfect order first, then eight votes', () => {
  const up = averages(rising, 1);
  expect(smaTrend(up, 106)).toMatchObject({
    direction: 'Bull',
    strength: 'Strong',
    label: 'Perfect Strong Up Trend',
  });
  // A price equal to the SMA 10 breaks the perfect order. The votes are then one for the price,
  // five for neighbours in the stack and two for slopes; without the 35 there are only four
  // neighbours.
  expect(smaTrend(up, 105)).toMatchObject({ bull: 8, bear: 0, neutral: 0 });
  expect(smaTrend(up.with(2, undefined!), 105)).toMatchObject({ bull: 7, bear: 0, neutral: 0 });
  expect(
    perfectSmaTrend(
      averages(
        rising.map(value => -value),
        1,
      ),
      -106,
    )?.label,
  ).toBe('Perfect Strong Down Trend');
  // Six entries end before the 200 Close at position 6.
  expect(perfectSmaTrend(up.slice(0, 6), 106)).toBeNull();

  // No slopes, no SMA 50, and an SMA 20 of 0, which can't be compared in per cent.
  for (const missing of [averages(rising, null), up.with(3, undefined!), averages([105, 0, 103, 102], 1)]) {
    expect(movingAverageTrend(missing, 105)).toBeNull();
    expect(smaTrend(missing, 105)).toBeNull();
  }
});

test('averages that meet have not crossed', () => {
  const compare = (difference: number) =>
    compareAveragePair([{ value: 100 + difference }, { value: 100 }], smaPairs[0]);
  expect([1, 2e-8, 1e-9, -1].map(difference => compare(difference)?.direction)).toEqual([1, 1, 0, -1]);
  expect(averagePairCrossing(compare(1), compare(0))).toBeNull();
  // Leaving a tie counts as a crossing, while arriving at one does not.
  expect(averagePairCrossing(compare(0), compare(1))).toBe('Bull');
  expect(averagePairCrossing(compare(1), compare(-1))).toBe('Bear');
  expect(averagePairCrossing(null, compare(1))).toBeNull();
  expect(smaPairs[2]).toMatchObject({ indices: [3, 6], alertTypes: { Bull: 'SMA 50 > 200' } });
});

test('the metrics of an average: its newest part tells as much as the whole', () => {
  const bars = randomBars(400, { price: 3000 });
  let longest = 0;
  for (let end = 0; end <= bars.length; end++) {
    const known = bars.slice(0, end);
    for (const length of [1, 10, 50]) {
      // The first `length - 1` entries have no full window; without them `rolling[i]` fits the
      // fixture's indexing.
      const rolling = smaSeries(known, length, 'h').slice(length - 1) as number[];
      const metrics = smaMetrics(known, length, 'h');
      const whole = averageMetrics(known, rolling, length);
      // Value and change are blanked here and compared with a tolerance below, as the two ways may
      // round differently.
      expect(metrics && { ...metrics, value: 0, change: 0 }).toEqual(
        whole && { ...whole, value: 0, change: 0 },
      );
      if (!metrics || !whole) continue;
      expect(metrics.value).toBeCloseTo(whole.value, 9);
      expect(metrics.change ?? 0).toBeCloseTo(whole.change ?? 0, 9);
      expect(metrics.change === null).toBe(rolling.length < 6);
      longest = Math.max(longest, metrics.count);
    }
  }
  // Makes sure that the walk held a run longer than the longest average, so that long counts were
  // compared too.
  expect(longest).toBeGreaterThan(50);
  // The averages are 1.5 and 2.5 with closes 2 and 3 above them: the run fills the whole history,
  // hence `capped`.
  expect(
    smaMetrics(
      [1, 2, 3].map(c => ({ o: c, h: c, l: c, c })),
      2,
    ),
  ).toMatchObject({
    count: 2,
    capped: true,
  });
});
