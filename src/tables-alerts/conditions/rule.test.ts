/*
 * Runs `evaluateTestRule` and the averages beneath it against two kinds of bars. Short hand-made
 * series pin down exact edges, such as the bar count from which a rule can answer or a price lying
 * on its level. A long random series is then cut at many ends, and each rule type must give true,
 * false and undefined at least once without throwing. Further tests hold the rules for forming
 * bars, for time gaps in trend lines and for the longest average.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { average } from './average';
import { evaluateTestRule } from './rule';
import { ruleTypes } from './rule-types';
import type { RuleQuestion, TestBar, TestSeries, Verdict } from './types';

/**
 * A flat bar at one price with a volume of 100; a case overrides just the fields it is about.
 */
const bar = (time: number, c: number, more: Partial<TestBar> = {}): TestBar => ({
  time,
  o: c,
  h: c,
  l: c,
  c,
  v: 100,
  ...more,
});
/**
 * The index serves as time, so times are unique and rising, as needed where a detector's mark is
 * matched to the last bar by time.
 */
const closes = (...prices: number[]): TestBar[] => prices.map((price, time) => bar(time, price));
const many = (count: number, c = 100): TestBar[] => Array.from({ length: count }, (_, time) => bar(time, c));

/**
 * The volume-weighted price is 402 / 4 = 100.5, apart from the mode at 101 and the POC at 99, so a
 * rule that reads the wrong level shows up.
 */
const profile = {
  volume: 4,
  weighted: 402,
  mode: { price: 101, count: 2, volume: 1 },
  poc: { price: 99, count: 1, volume: 3 },
};

// Several cases sit one bar or one step from the opposite answer. Twenty bars leave 19 before the
// last, too few for an average of 20; one more, closing at 101, moves from 0 to 0.95 above the
// average of 100.05. In the retracement case the bar before spans 100 to 110, so half is 105, and
// the close falls from 108 to 104.75. The last high of 7 beats 5 and 6 but not the 9 that a window
// of three takes in.
test.each<[name: string, rule: RuleQuestion, closed: TestBar[], expected: Verdict]>([
  [
    'an average needs its period before the last bar',
    { type: 'price-average', length: 20 },
    many(20),
    undefined,
  ],
  ['from the average to above it', { type: 'price-average', length: 20 }, [...many(20), bar(20, 101)], true],
  [
    'no average is that long',
    { type: 'price-average', length: 601 },
    [...many(700), bar(700, 101)],
    undefined,
  ],
  [
    'a fast average passes a slow one',
    { type: 'averages', length: 2, family: 'EMA', second: 4, otherFamily: 'SMA' },
    closes(9, 8, 7, 6, 5, 11),
    true,
  ],
  ['199 bars have no order', { type: 'perfect' }, closes(...Array(199).keys()), undefined],
  ['200 rising bars have', { type: 'perfect' }, closes(...Array(200).keys()), true],
  ['a falling line', { type: 'regression', direction: -1 }, closes(...Array(20).keys()).reverse(), true],
  [
    'half of the bar before is given back',
    { type: 'fibo', threshold: 50, direction: -1 },
    [bar(0, 108, { o: 101, h: 110, l: 100 }), bar(1, 104.75)],
    true,
  ],
  ['a high above the last two', { type: 'extreme', length: 2 }, closes(9, 5, 6, 7), true],
  ['a high below one of the last three', { type: 'extreme', length: 3 }, closes(9, 5, 6, 7), false],
  ['fewer bars than the window', { type: 'extreme', length: 4 }, closes(9, 5, 6, 7), undefined],
  ['a volume needs 50 others', { type: 'volume', threshold: 1 }, many(50), undefined],
  ['a volume of 1.5', { type: 'volume', threshold: 1.5 }, [...many(50), bar(50, 1, { v: 150 })], true],
  ['not of 1.51', { type: 'volume', threshold: 1.51 }, [...many(50), bar(50, 1, { v: 150 })], false],
  [
    'one unknown volume',
    { type: 'volume', threshold: 1 },
    [bar(0, 1, { v: undefined }), ...many(50).map(b => ({ ...b, time: b.time + 1 }))],
    undefined,
  ],
  [
    'a range in per cent of nothing',
    { type: 'bar-range', measure: 'percent', threshold: 1 },
    closes(0),
    undefined,
  ],
  [
    'a change of at most one per cent',
    { type: 'bar-change', measure: 'percent', comparison: 'maximum', threshold: 1 },
    [bar(0, 101, { o: 100 })],
    true,
  ],
  [
    'a rising bar alone',
    { type: 'signal', signal: 'bullish-bar', threshold: 0 },
    [bar(0, 2, { o: 1 })],
    true,
  ],
  [
    'trades went up through the open',
    { type: 'signal', signal: 'cross-up-open' },
    [bar(0, 100), bar(1, 99, { o: 100, openCross: { up: true } })],
    true,
  ],
  ['a close through the mode', { type: 'mode' }, [bar(0, 101), bar(1, 102, { profile })], true],
  [
    'a close through the VWAP',
    { type: 'vwap', direction: -1 },
    [bar(0, 101), bar(1, 100, { profile })],
    true,
  ],
  ['no profile', { type: 'poc' }, closes(1, 2), undefined],
  ['a higher low', { type: 'structure', structure: 'HL' }, closes(9, 7, 5, 7, 9, 8, 6, 8, 9), true],
  ['a single high', { type: 'structure', structure: 'HH' }, closes(9, 7, 5, 7, 9, 8, 6, 8, 9), undefined],
  [
    'the open liquidity is reached',
    { type: 'bsl' },
    [...closes(5, 7, 9, 7, 5, 6), bar(6, 8, { h: 9 })],
    true,
  ],
  ['the middle of a flat channel', { type: 'channel' }, [...many(20), bar(20, 100.5)], true],
  [
    'a support that holds',
    { type: 'support', length: 2, threshold: 2 },
    [...closes(9, 7, 5, 7, 9, 8, 5, 8, 9), bar(9, 6, { l: 4.9 })],
    true,
  ],
  ['a support out of reach', { type: 'support' }, closes(9, 7, 5, 7, 9, 8, 5, 8, 9, 8), false],
  ['a type of elsewhere', { type: 'toString' }, closes(1, 2), undefined],
])('%s', (_, rule, closed, expected) => {
  expect(evaluateTestRule(rule, { closed })).toBe(expected);
});

test('a rule on the forming bar starts from the price before it', () => {
  const open: RuleQuestion = { type: 'open', bar: 'current' };
  const series = { closed: closes(90), current: bar(1, 100.25, { o: 100 }) };
  // The open is 100, so a price that comes from 99.75 to 100.25 crosses it, while one that was
  // already at 100.25 does not.
  expect(evaluateTestRule(open, { ...series, beforePrice: 99.75 })).toBe(true);
  expect(evaluateTestRule(open, { ...series, beforePrice: 100.25 })).toBe(false);
  // Without an earlier price the crossing is unknown, not false.
  expect(evaluateTestRule(open, series)).toBeUndefined();
  expect(evaluateTestRule(open, { closed: closes(90, 91) })).toBeUndefined();
  // A value of `bar` other than `current` reads the closed bars, and a single one has no
  // predecessor.
  expect(evaluateTestRule({ ...open, bar: 'next' }, { ...series, beforePrice: 99 })).toBeUndefined();
});

/**
 * One set of settings for all types; each rule picks the fields it knows.
 */
const common = {
  family: 'SMA',
  otherFamily: 'EMA',
  length: 10,
  second: 20,
  signal: 'new-high',
  structure: 'HH',
};
/**
 * Types that need another scale than 1: a percentage for `fibo`, an index level for `rsi` and a
 * number of ticks for `support`.
 */
const thresholds: Record<string, number> = { fibo: 50, rsi: 50, support: 20 };

/** The open of every other bar is its mode, its POC and its VWAP. */
const random: TestBar[] = randomBars(1500, { price: 5000 }).map((b, i) => {
  const level = { price: b.o, count: 1, volume: 1 };
  return i % 2 ? { ...b, profile: { volume: 1, weighted: b.o, mode: level, poc: level } } : b;
});

test.each(ruleTypes)('%s: sometimes yes, sometimes no, never a fault', type => {
  const rule = { ...common, type, threshold: thresholds[type] ?? 1 };
  const answers = new Set<Verdict>();
  // Each cut plays a moment in time. Starting at no bars and going one by one up to 30 catches the
  // lengths at which rules begin to answer; after that every third end is enough.
  for (const direction of [1, -1])
    for (let end = 0; end <= random.length; end += end < 30 ? 1 : 3) {
      // 601 bars are the longest average of 600 plus the last bar.
      const closed = random.slice(Math.max(0, end - 601), end);
      const series: TestSeries = { closed, slotReference: closed.slice(-51, -1), tickSize: 0.25 };
      const answer = evaluateTestRule({ ...rule, direction }, series);
      answers.add(answer);
      // A rule on closed bars must not change its answer because a forming bar is present.
      if (end % 50 === 0)
        expect(evaluateTestRule({ ...rule, direction }, { ...series, current: random[end] })).toBe(answer);
    }
  // A type that lacks one of the three answers is either stuck or unable to say that it doesn't
  // know.
  expect(answers).toEqual(new Set([undefined, true, false]));

  // Thirty bars each of NaN, infinity and zero, tried alone and after 250 sound bars, so the
  // faulty prices also reach detectors that have enough history.
  const broken = [Number.NaN, Number.POSITIVE_INFINITY, 0].flatMap(c => many(30, c));
  for (const closed of [many(300), broken, [...many(250), ...broken]])
    expect(() => evaluateTestRule(rule, { closed })).not.toThrow();
});

test('a trend line is crossed as often after a weekend as between two bars that follow each other', () => {
  const bars = random.slice(0, 600);
  let crossed = 0;
  for (let last = 60; last < bars.length; last += 2) {
    const closed = bars.slice(last - 60, last + 1);
    // Moves just the last bar 49 hours later, with its prices unchanged. The line must be extended
    // by bars and not by hours, or a sloping one would run far away over the break.
    const rested = [...closed.slice(0, -1), { ...closed[60], time: closed[60].time + 49 * 3_600_000 }];
    for (const direction of [1, -1]) {
      const rule = { type: 'trend-line', direction };
      const answer = evaluateTestRule(rule, { closed });
      expect(evaluateTestRule(rule, { closed: rested })).toBe(answer);
      if (answer) crossed++;
    }
  }
  // Keeps the comparison from passing on answers that are never true.
  expect(crossed).toBeGreaterThan(10);
});

test('averages end at 600', () => {
  const bars = randomBars(600);
  const mean = bars.reduce((sum, { c }) => sum + c, 0) / 600;
  expect(average(bars, 600, 'SMA')).toBeCloseTo(mean, 9);
  // With exactly as many bars as its length, an exponential average equals the simple mean, which
  // shows that it starts from that mean.
  expect(average(bars, 600, 'EMA')).toBeCloseTo(mean, 9);
  // The bars are doubled to 1200, so the refusal comes from the length itself and not from a lack
  // of history.
  for (const length of [0, 1.5, 601]) expect(average([...bars, ...bars], length, 'SMA')).toBeUndefined();
  expect(average(bars.slice(1), 600, 'EMA')).toBeUndefined();
});
