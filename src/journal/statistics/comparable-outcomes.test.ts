/*
 * Checks how often past bars like the present one went on to touch given prices, how replayed
 * trades would have ended, and how elapsed times are written. Most tests build a small study of
 * one-minute bars in which one bar is the past case, the bars after it are what the test varies,
 * and the last bar stands for the present. The study is then asked with a price and a deadline or
 * a trade, and the counts are compared. Bias and volatility are the same at each bar unless a test
 * changes them, so a case normally matches the present.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { formatElapsed } from './elapsed';
import { type ReplayedIdea, tradeIdeaOutcomes } from './idea-outcomes';
import { minute, start } from './minutes.fixture';
import { oddsOfTouching, projectionTouchProbabilities } from './touch-odds';
import type { BiasStudy, TouchDeadline } from './types';

type Prices = readonly [o: number, h: number, l: number, c: number];

/**
 * Its range of 2 equals the mean range of the study, and it reaches neither 96 nor 104.
 */
const flat: Prices = [100, 101, 99, 100];

/** A study of minutes with a mean range of 2 in which only the bar at 1 is a case. */
function study(after: readonly Prices[], change: Partial<BiasStudy> = {}): BiasStudy {
  // The bars in `after` begin at place 2, right behind the case; the closing flat bar is the
  // present.
  const bars: Bar[] = [flat, flat, ...after, flat].map(([o, h, l, c], index) => ({
    time: start + index * minute,
    o,
    h,
    l,
    c,
  }));
  return {
    key: '1m',
    pending: false,
    bars,
    averages: [],
    volatility: bars.map(() => ({ average: 2, ratio: 1, band: 'normal' })),
    directions: bars.map(() => 1),
    potCases: [{ index: 1, direction: 1 }],
    cases: [],
    maximumGap: 1.5 * minute,
    ...change,
  };
}

const up: Prices = [100, 104, 100, 103];
const down: Prices = [100, 100, 96, 97];
const both: Prices = [100, 104, 96, 100];

// A bar tells its high and its low but not their order, so touching both prices in one bar counts
// as ambiguous. In the last row such a bar comes third, after the two minutes are over.
test.each([
  ['the first one touched', [up, down], { count: 2 }, { levels: [1, 0], ambiguous: 0, neither: 0 }],
  ['only the second one', [flat, down], { count: 2 }, { levels: [0, 1], ambiguous: 0, neither: 0 }],
  ['both in one bar', [flat, both], { count: 2 }, { levels: [0, 0], ambiguous: 1, neither: 0 }],
  [
    'none before the end',
    [flat, flat, both],
    { ms: 2 * minute },
    { levels: [0, 0], ambiguous: 0, neither: 1 },
  ],
] as const)('two compared prices: %s', (_, after, deadline, first) => {
  const odds = oddsOfTouching(study(after), 100, [110, 104, 96], deadline, { compared: 2, side: -1 });
  expect(odds).toMatchObject({ total: 1, maintained: 1, first, tp: 1, levels: [{ hits: 0 }, {}, {}] });
});

// Now the mean range is 4, at the case it was 2. From 200 to 208 is two ranges, which is 104 from
// the case's close of 100 and is reached; 208.5 becomes 104.25 and is missed by the high of 104.
test('distances follow the usual range, delays the clock', () => {
  const volatile = study([flat, up, down]);
  const later = { average: 4, ratio: 1, band: 'normal' } as const;
  volatile.volatility = volatile.volatility.map((entry, index) => (index === 5 ? later : entry));
  const [reached, missed] = oddsOfTouching(volatile, 200, [208, 208.5], { ms: 3 * minute })!.levels;
  expect(reached).toMatchObject({ hits: 1, maintainedHits: 1, median: 2 * minute });
  expect(missed).toEqual({ hits: 0, maintainedHits: 0 });
});

test.each<[string, (each: BiasStudy) => void, TouchDeadline, number | undefined]>([
  [
    'a missing bar',
    ({ bars }) => {
      // Leaves two minutes between the bars at 2 and 3, more than the 1.5 that the study allows.
      for (const bar of bars.slice(3)) bar.time += minute;
    },
    { count: 2 },
    0,
  ],
  ['a new contract', ({ bars }) => (bars[3].contractCode = 'NQM5'), { ms: 2 * minute }, 0],
  ['data that end too early', () => {}, { ms: 5 * minute }, 0],
  ['a study that still runs', each => (each.pending = true), { count: 2 }, undefined],
  [
    'another volatility now',
    each => (each.volatility = [...each.volatility.slice(0, 4), undefined]),
    { count: 2 },
    undefined,
  ],
  ['nothing wrong', () => {}, { ms: 2 * minute }, 1],
])('cases with %s', (_, change, deadline, total) => {
  const each = study([flat, up]);
  // Must come before the first question: `comparableWindows` keeps its answers by study object and
  // wouldn't notice a later change.
  change(each);
  expect(oddsOfTouching(each, 100, [104], deadline)?.total).toBe(total);
  // A level at the present price leaves the whole question without an answer, whatever the study
  // holds.
  expect(oddsOfTouching(each, 100, [104, 100], deadline)).toBeUndefined();
});

test('time goes on over the daily break, a number of bars does not', () => {
  const each = study([flat, up]);
  // Months count from zero, so this is 3 March, 17:00 in New York. The case ends here, and the
  // next bar opens an hour later; the second one ends after 62 minutes, just at the deadline.
  const close = Date.UTC(2025, 2, 3, 22);
  // The case's bar is the last one of its day.
  for (const [index, bar] of each.bars.entries())
    bar.time = close + (index - 2) * minute + (index > 1 ? 60 * minute : 0);
  expect(oddsOfTouching(each, 100, [104], { ms: 62 * minute })?.levels[0].hits).toBe(1);
  expect(oddsOfTouching(each, 100, [104], { count: 2 })?.total).toBe(0);
});

const long = { side: 1, entry: 100, stop: 97, target: 103, durationMs: 3 * minute };
const waiting = { ...long, entry: 98.5 };
// An open beyond the stop settles the order, though the same bar also reaches the target. For the
// waiting entry at 98.5, a close at 103 must come after the low that filled it, while a close at
// 99 leaves open whether 103 came before the fill.
test.each<[string, ReplayedIdea, readonly Prices[], string, number?]>([
  ['target', long, [flat, up], 'target', 2 * minute],
  ['stop', long, [flat, down], 'stop', 2 * minute],
  ['both in one bar', long, [both], 'ambiguous'],
  ['an open beyond the stop', long, [flat, [96, 104, 96, 104]], 'stop', 2 * minute],
  ['neither', long, [flat, flat], 'open'],
  ['too late', long, [flat, flat, flat, up], 'open'],
  ['a short', { ...long, side: -1, stop: 103, target: 97 }, [down], 'target', minute],
  ['never filled', waiting, [flat, flat, flat, flat, flat], 'unfilled'],
  ['filled, then the target', waiting, [[100, 101, 98, 99], up], 'target', minute],
  ['filled on the way down from the target', waiting, [[100, 103, 98, 99]], 'ambiguous'],
  ['filled and closed at the target', waiting, [[100, 103, 98, 103]], 'target', 0],
])('a trade that ends with %s', (_, idea, after, ending, median) => {
  // Fills up to seven bars after the case, so that the data don't end before the trade does.
  const filler = Array.from({ length: 7 - after.length }, () => flat);
  const sample = tradeIdeaOutcomes(study([...after, ...filler]), 100, idea)!;
  const none = { target: 0, stop: 0, ambiguous: 0, open: 0, unfilled: 0 };
  expect(sample.count).toEqual({ ...none, [ending]: 1 });
  expect(sample.duration).toMatchObject({ median, resolution: minute });
});

// Windows of neighbouring cases share bars, so only two of the five count. Flat bars touch neither
// 97 nor 103; only the `up` bar can bring the target.
test('overlapping cases count once, the newest first', () => {
  const each = study([flat, flat, flat, flat, up], {
    potCases: [1, 2, 3, 4, 5].map(index => ({ index, direction: 1 })),
  });
  const sample = tradeIdeaOutcomes(each, 100, { ...long, durationMs: 2 * minute });
  expect(sample).toMatchObject({ total: 2, count: { target: 1, open: 1 } });
});

test('the ends of paths are touched each for itself, and shown from 25 cases on', () => {
  const each = study(Array.from({ length: 60 }, () => [100, 104, 98, 100] as const));
  const cases = (count: number) => Array.from({ length: count }, (_, index) => ({ index, direction: 1 }));
  const paths = [[101, 104], [100], [99, 90]];
  // Only the last price of each path is asked. The spread makes a new study object, so no kept
  // answers carry over.
  expect(projectionTouchProbabilities({ ...each, potCases: cases(25) }, 100, paths, 2)).toEqual([
    { price: 104, total: 25, probability: 1 },
    { price: 100, total: 0, probability: undefined },
    { price: 90, total: 25, probability: 0 },
  ]);
  const [few] = projectionTouchProbabilities({ ...each, potCases: cases(24) }, 100, paths, 2);
  expect(few).toEqual({ price: 104, total: 24, probability: undefined });
});

// Rounding to seconds comes before splitting into units: 59.5 s become 60 s and thus 1 min.
test.each([
  [5_400_000, '1 h 30 min'],
  [90_061_000, '1 j 1 h 1 min 1 s'],
  [59_500, '1 min'],
  [400, '0 s'],
])('%d ms are written %s', (ms, text) => {
  expect(formatElapsed(ms)).toBe(text);
});
