/*
 * Pins down the candle readings on small hand-made series: the strength of a sequence, the votes
 * of closed and forming candles, reversals and moves against a trend. The bars come from one
 * helper that spaces them a minute apart from time 0, so the tests express `now` in multiples of
 * `minute`. Many cases come in pairs, one exactly on a limit and one just past it, and so fix
 * which side the limit belongs to.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { assessCandleSequence } from './candle-sequence';
import { candleAgainstTrend } from './candle-trend';
import { liveCandleVote, recentCandleVote } from './candle-votes';
import { reversalContext, reversalOutcome } from './reversal-context';

type Prices = [o: number, h: number, l: number, c: number];
const bars = (...prices: Prices[]): Bar[] =>
  prices.map(([o, h, l, c], index) => ({ time: index * minute, o, h, l, c, v: 100 }));
/**
 * `now` is the moment the last bar ends, plus `late` milliseconds.
 */
const sequence = (list: Bar[], late = 0) =>
  assessCandleSequence(list, { now: list.length * minute + late, intervalMs: minute });

test('two full candles that break out are a strong sequence', () => {
  // The second candle closes at 112, above the first one's high of 108, which is the breakout.
  const rising = bars([100, 108, 98, 106], [106, 114, 104, 112]);
  expect(sequence(rising)).toMatchObject({
    score: 83,
    strength: 'strong',
    count: 2,
    confirmsBreakout: true,
    voteMultiplier: 1,
    label: 'Séquence haussière solide',
  });
});

test('a weak, stale or interrupted sequence says so', () => {
  const [first, second] = bars([100, 108, 98, 106], [106, 114, 104, 112]);
  expect(sequence([first])).toMatchObject({
    available: true,
    strength: 'weak',
    count: 1,
    voteMultiplier: 0.25,
  });
  // A sequence stays available up to two intervals after its last bar has ended, that limit
  // included; one millisecond more makes it stale.
  expect(sequence([first, second], 2 * minute).available).toBe(true);
  expect(sequence([first, second], 2 * minute + 1).available).toBe(false);
  // A change of contract cuts the sequence, leaving the bars from the change on.
  const rolled = { ...second, contractCode: 'Z5' };
  expect(sequence([first, rolled]).bars).toEqual([rolled]);
  expect(sequence(bars([100, 101, 99, 100]))).toMatchObject({ strength: 'neutral', voteMultiplier: 0 });
  // The last candle reaches 113 but closes at 105, giving back 8 of its 11 points: a rejection at
  // the upper side.
  const rejected = bars([100, 104, 99, 103], [103, 113, 102, 105]);
  expect(sequence(rejected)).toMatchObject({ strength: 'weak', rejection: { side: 'upper', level: 113 } });
});

test('the closed vote weighs the newest candle most, and a small body says nothing', () => {
  const up: Prices = [100, 110, 100, 110];
  const down: Prices = [110, 110, 100, 100];
  const vote = (...prices: Prices[]) => recentCandleVote(bars(...prices), 10, {});
  expect(recentCandleVote([], 10)).toBeUndefined();
  // The last body is 2.9 in a range of 20, too small to count, and the two before it have no body.
  expect(vote([100, 110, 90, 100], [100, 110, 90, 100], [100, 110, 90, 102.9])).toBe(0);
  const single = assessCandleSequence([], { now: 0 });
  // The weights run 0.15, 0.25 and 0.6 from oldest to newest, so up, down, up gives 0.15 - 0.25 +
  // 0.6 = 0.5.
  expect(recentCandleVote(bars(up, down, up), 10, { sequence: single })).toBeCloseTo(0.5);
  // A candle without a valid close drops out along with its weight, and the rest is divided by the
  // 0.75 that remains, giving -0.6.
  const holed = bars(up, [100, 110, 100, Number.NaN], down);
  expect(recentCandleVote(holed, 10, { sequence: single })).toBeCloseTo((0.15 - 0.6) / 0.75);
});

test('the forming candle votes while it is joined, whole and up to date', () => {
  const closed = bars([100, 102, 99, 101], [101, 103, 100, 102]);
  const current: Bar = { time: 2 * minute, o: 102, h: 104, l: 101, c: 104 };
  // Halfway through the forming minute, which began where the last closed bar ended.
  const now = 2.5 * minute;
  const read = (forming: Partial<Bar> = {}, window: object = {}, source: object = {}) =>
    liveCandleVote({ closed, current: { ...current, ...forming }, ...source }, 2, {
      now,
      intervalMs: minute,
      ...window,
    });
  expect(read()).toMatchObject({ share: 0.25, currentOnly: false });
  // Starting six seconds after the last closed bar ends, the candle is no longer joined to it;
  // `currentOnly` lifts that condition.
  expect(read({ time: 2.1 * minute })).toBeUndefined();
  expect(read({ time: 2.1 * minute }, { currentOnly: true })).toMatchObject({ vote: 1 });
  // A high stamped later than `now` would be knowledge of the future.
  expect(read({ hTime: now + 1 })).toBeUndefined();
  expect(
    read({ contractCode: 'Z5' }, {}, { closed: closed.map(bar => ({ ...bar, contractCode: 'U5' })) }),
  ).toBe(undefined);
  // A candle that ends at `now` is no longer forming, unless its window is rolling.
  expect(read({ endTime: now })).toBeUndefined();
  expect(read({ endTime: now }, { rolling: true })).toMatchObject({ share: 0.5 });
  // The last trade may be 90 seconds old, limit included.
  expect(read({ lastTrade: now - 90_000, time: 2 * minute })).toBeDefined();
  expect(read({ lastTrade: now - 90_001 })).toBeUndefined();
});

/** Eight falling bars, two that pause and the one to judge. */
const turn = (...last: Prices[]) =>
  bars(
    ...Array.from({ length: 8 }, (_, i): Prices => [200 - 5 * i, 201 - 5 * i, 194 - 5 * i, 195 - 5 * i]),
    ...last,
  );
const pause: Prices[] = [
  [160, 163, 158, 159],
  [159, 162, 158, 161],
];

test('a full bar through the last highs turns an exhausted trend', () => {
  // It closes at 170, beyond 163, the higher of the two highs in the pause. That high becomes the
  // level, and the pause's low of 158 the invalidation.
  const up: Prices = [161, 171, 160, 170];
  expect(reversalContext(turn(...pause, up), 10, { interval: minute })).toMatchObject({
    kind: 'reversal',
    active: true,
    direction: -1,
    reversal: 1,
    level: 163,
    invalidation: 158,
  });
  // Its high passes 163 but its close only equals it, which isn't enough for a reversal.
  const atLevel: Prices = [155, 163.5, 155, 163];
  expect(reversalContext(turn(...pause, atLevel), 10, {})?.kind).not.toBe('reversal');
  expect(reversalContext(turn(...pause, up), 9, {})).toBeUndefined();
  // Moving the first three bars back a minute opens a hole after them. It is noticed when the
  // interval is given and goes unseen without it.
  const gap = turn(...pause, up).map((bar, i) => (i < 3 ? { ...bar, time: bar.time - minute } : bar));
  expect(reversalContext(gap, 10, { interval: minute })).toBeUndefined();
  expect(reversalContext(gap, 10)?.kind).toBe('reversal');
});

test('what followed a trend', () => {
  const context = reversalContext(
    turn([160, 161, 154, 155], [155, 156, 149, 150], [150, 151, 144, 145]),
    10,
  )!;
  // The range is that of the last bar, 151 - 144, and the invalidation is the highest high of the
  // last three bars.
  expect(context).toMatchObject({ kind: 'exhausted', direction: -1, range: 7, invalidation: 161 });
  const outcome = (c: number) => reversalOutcome(context, { c });
  // A close 1.75 lower, a quarter of the range, continues the trend and gives 0. Half a range
  // higher gives 1, as does a close right at the invalidation; 2 takes a close beyond it.
  expect([outcome(145 - 1.75), outcome(148.5), outcome(161), outcome(161.25)]).toEqual([0, 1, 1, 2]);
});

test('how much of its impulse a candle against the trend gives back', () => {
  const prior = bars([100, 101, 100, 101], [101, 120, 101, 119]);
  const bar: Bar = { time: 2 * minute, o: 119, h: 119, l: 109, c: 110 };
  // The impulse ran from 100 to 120, so a price of 110 gives back 10 of its 20 points.
  expect(candleAgainstTrend(prior, bar, 110, 1, true)).toMatchObject({
    divergent: true,
    retracement: 0.5,
    origin: 100,
    peak: 120,
  });
  // Without the first bar, the one that remains doesn't suffice to measure a retracement.
  expect(candleAgainstTrend(prior.slice(1), bar, 110, 1, true)?.retracement).toBeUndefined();
  // A price 5e-9 away from the open of 119 counts as no move, so the candle has no side.
  expect(candleAgainstTrend(prior, bar, 119 + 5e-9, -1, true)).toMatchObject({ side: 0, divergent: false });
});
