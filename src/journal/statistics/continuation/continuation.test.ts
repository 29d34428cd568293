/*
 * Checks how the bar after a trend is classed, how such cases are counted and projected, and when
 * a pullback or a signal is given. Small builders make regular rising bars and studies, so that
 * the expected counts can be worked out by hand. Falling markets are tested by mirroring the
 * rising cases.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../../market-time/types';
import { continuationAverages, priceAge } from '../averages';
import { historicalSignal } from '../historical-signal';
import { minute, start } from '../minutes.fixture';
import type { AverageSeries, BiasCase, BiasStudy, TrendRegime } from '../types';
import { confirmedPullback, continuationOutcome, continuationResults } from './continuation';
import { archivedNqForecast, continuationForecast } from './continuation-forecast';

const average = (period: number, value: number): AverageSeries => ({ kind: 'SMA', period, values: [value] });
/**
 * The bar before closes at 110, above all five, so each can be reached from above. The two
 * averages of 50 differ to show that the farther one, 99, becomes the level.
 */
const averages = [average(10, 108), average(20, 106), average(35, 104), average(50, 100), average(50, 99)];

// The numbers are the high, low and close of the next bar, then its direction. A low of 108
// exactly on the average counts as a touch. A low of 105 passes 108 and 106, so the level is 106,
// and the close of 105 below it is no bounce. A changed direction is decided before any average is
// looked at.
test.each([
  ['kept above all', [112, 109, 111], 1, { category: 'continuation' }],
  ['fell a little', [112, 109, 109], 1, { category: 'other' }],
  ['touched the 10 and closed above', [112, 108, 110], 1, { category: 'light', bounced: true, level: 108 }],
  [
    'touched the 20 and closed below it',
    [112, 105, 105],
    1,
    { category: 'light', bounced: false, level: 106 },
  ],
  ['touched the 35, too', [112, 104, 110], 0, { category: 'medium', bounced: true, level: 104 }],
  ['went through both of 50', [112, 90, 110], 1, { category: 'deep', bounced: true, level: 99 }],
  ['turned', [112, 90, 91], -1, { category: 'reversal' }],
] as const)('after a rising bar the next one %s', (_, [h, l, c], side, outcome) => {
  expect(continuationOutcome(averages, 0, { c: 110 }, { h, l, c }, 1, side)).toEqual(outcome);
  // A falling market is a rising one upside down.
  const mirrored = averages.map(each => ({ ...each, values: each.values.map(value => -value!) }));
  // Negating prices swaps the extremes: a high of 112 and a low of 108 become a low of -112 and a
  // high of -108.
  const next = { h: -l, l: -h, c: -c };
  const { category } = continuationOutcome(mirrored, 0, { c: -110 }, next, -1, -side);
  expect(category).toBe(outcome.category);
});

const closes = (values: readonly number[]): Bar[] =>
  values.map((c, index) => ({ time: start + index * minute, o: c - 0.5, h: c + 1, l: c - 1, c }));

test('the price is as old on its side as its closes tell', () => {
  const age = (values: readonly number[]) => {
    const bars = closes(values);
    return priceAge(bars, continuationAverages(bars)[0]);
  };
  const flat = Array.from({ length: 12 }, () => 100);
  expect(age(flat)).toMatchObject({ direction: 0, count: 0, limited: false, price: 100 });
  expect(age([...flat, 101, 102])).toMatchObject({ direction: 1, count: 2, since: start + 12 * minute });
  // Three of the twelve closes are counted, which fits an average that first exists at the tenth.
  // The age is limited because the trend may have begun before that.
  expect(age(flat.map((_, index) => 100 + index))).toMatchObject({ count: 3, limited: true });
  expect(age(flat.slice(3))).toBeUndefined();
});

const regime: TrendRegime = { direction: 1, age: 3, group: '1–4', alignment: 'mixed' };

/** A rising study of minutes whose cases all resemble its end. */
function study(count: number, cases: readonly number[], change: Partial<BiasStudy> = {}): BiasStudy {
  const bars = closes(Array.from({ length: count }, (_, index) => 100 + index));
  // Even indexes bounce and odd ones do not. Both have `bounced` defined, so both count as
  // corrections.
  const past = (index: number): BiasCase => ({
    index,
    direction: 1,
    strength: 'normale',
    reversal: false,
    up: 2,
    down: 0,
    change: 1,
    regime,
    continued: true,
    outcome: { category: 'light', bounced: index % 2 === 0 },
  });
  // Bars one minute apart follow each other under this gap, while a distance of two minutes breaks
  // the row. `change` is spread last so that a test can replace any field.
  return {
    key: '1m',
    pending: false,
    bars,
    averages: [],
    volatility: [],
    potCases: [],
    directions: bars.map(() => 1),
    cases: cases.map(past),
    maximumGap: 1.5 * minute,
    regime,
    ...change,
  };
}

const range = (count: number) => Array.from({ length: count }, (_, index) => index);

test('only trends like the present one are counted, and only with all their bars', () => {
  const other = { ...regime, alignment: 'aligned' } as const;
  expect(continuationResults(study(40, range(20)))).toMatchObject({
    total: 20,
    continued: 20,
    corrections: 20,
    bounced: 10,
    counts: { light: 20 },
  });
  // The cases keep the mixed alignment, so none matches. The result is a total of zero, whereas a
  // pending study gives no result.
  expect(continuationResults(study(40, range(20), { regime: other }))?.total).toBe(0);
  expect(continuationResults(study(40, range(20), { pending: true }))).toBeUndefined();

  // The last five bars of thirty have no full future.
  const forecast = continuationForecast(study(30, range(30)))!;
  // Cases 0 to 24 have five later bars. With no averages to touch and rising closes, each is a
  // continuation, whatever outcome the case itself carries.
  expect(forecast).toMatchObject({ total: 25, counts: { continuation: 25 } });
  // After five bars, case i has gained 5 / (100 + i). The middle one of the 25 cases is number 12,
  // hence 5 / 112.
  expect(forecast.paths![1][4]).toBeCloseTo(5 / 112);
  expect(continuationForecast(study(29, range(29)))).toMatchObject({ total: 24, paths: undefined });
  const paused = study(30, range(30));
  // The shift opens two minutes between bars 9 and 10. Cases 5 to 9 would need to look across it,
  // so 25 less 5 leaves 20.
  for (const bar of paused.bars.slice(10)) bar.time += minute;
  expect(continuationForecast(paused)?.total).toBe(20);
});

test('a pullback is confirmed by a bar that touched an average and closed on', () => {
  const averages = [{ kind: 'EMA', period: 10, values: [0, 0, 99.5, 100] } as const];
  const bars = closes([97, 98, 100, 101]);
  // The low must come down from 100 to reach 99.5, the average at the bar before. The average of
  // the last bar itself, 100, is not the level.
  bars[3] = { ...bars[3], l: 99.5 };
  expect(confirmedPullback(study(4, [], { bars, averages }))).toEqual({
    direction: 1,
    level: 99.5,
    bar: bars[3],
  });
  const turning = [1, 1, -1, 1];
  expect(confirmedPullback(study(4, [], { bars, averages, directions: turning }))).toBeUndefined();
});

test('an archive answers for the closest group that it has, never about what it already knows', () => {
  const rising = study(60, [], {
    averages: continuationAverages(closes(Array.from({ length: 60 }, (_, index) => 100 + index))),
  });
  const paths = [[], [], []] as const;
  // The totals differ, 10 against 4, so the expected 10 shows which group answered.
  const frames = {
    1: { '1/h11': { counts: [4, 3, 2, 1], paths }, '1/all': { counts: [1, 1, 1, 1], paths } },
  } as const;
  const archive = { coverage: ['2008-01-02', '2025-01-31'], end: start, frames } as const;
  const found = archivedNqForecast(archive, rising, start);
  expect(found).toMatchObject({ direction: 1, total: 10, cohort: '11 h NY' });
  // The archive ends at `start`: a question at that very time is answered, one a millisecond
  // earlier is not.
  expect(archivedNqForecast(archive, rising, start - 1)).toBeUndefined();
  expect(archivedNqForecast(undefined, rising, start)).toBeUndefined();
});

const move = (up: number, down: number, change = 0) => ({ up, down, change });
test.each([
  ['39 cases', Array(39).fill(move(5, 1)), undefined],
  [
    'targets that are always reached',
    Array(100).fill(move(5, 1)),
    { target: 5, stop: 1, wins: 40, sampleSize: 40 },
  ],
  [
    'both levels in each newer bar',
    [...Array(60).fill(move(5, 1)), ...Array(40).fill(move(5, 2))],
    undefined,
  ],
  ['a stop beyond the target', Array(100).fill(move(5, 6)), undefined],
  ['a target of one tick', Array(100).fill(move(0.25, 0.25)), undefined],
])('a signal from %s', (_, cases, signal) => {
  // A stop at exactly the usual adverse move would always be hit.
  const eased = cases.map((each, index) => ({ ...each, down: index < 60 ? each.down : each.down - 0.25 }));
  // The expected sample is 40 of the 100 cases. Easing the cases from index 60 on lowers an
  // adverse move of 1 to 0.75, short of the stop at 1.
  expect(historicalSignal(eased, 1, 0.25)).toEqual(signal);
  const short = eased.map(({ up, down, change }) => ({ up: down, down: up, change: -change }));
  expect(historicalSignal(short, -1, 0.25)).toEqual(signal);
});
