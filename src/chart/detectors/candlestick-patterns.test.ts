/*
 * Runs the candlestick detector on handwritten candles and then on a long random history. The
 * handwritten patterns all follow the same five falling candles, and turning the whole series
 * upside down must give the counterpart after a rise, so one set of prices covers both directions.
 * Later tests follow a hammer through confirmation, ageing and use as evidence, and check how
 * trend, tick size, unusable candles and later candles affect the result.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import type { Bar } from '../../market-time/types';
import {
  candlestickCaption,
  candlestickEvidence,
  candlestickTypes,
  detectCandlestickPatterns,
} from './candlestick-patterns';

type Prices = [o: number, h: number, l: number, c: number];

/**
 * The position serves as the time, so times are unique and ascending.
 */
const bars = (prices: Prices[]): Bar[] => prices.map(([o, h, l, c], time) => ({ time, o, h, l, c }));
/**
 * Reflects prices about 100. High and low trade places, otherwise the high would end up below the
 * low. The hammer 99, 102, 90, 101.5 becomes 101, 110, 98, 98.5, a shooting star. Applied twice it
 * gives back the original prices.
 */
const mirror = (prices: Prices[]) =>
  prices.map(([o, h, l, c]): Prices => [200 - o, 200 - l, 200 - h, 200 - c]);

/** Five candles of range 10 that fall from 140 to 100, and five that lead nowhere. */
const fall = [140, 132, 124, 116, 108].map((o): Prices => [o, o + 1, o - 9, o - 8]);
/**
 * The opens alternate between 100 and 101, and the third and the fifth candle both close at 101.
 * The second half therefore makes no progress and the trend is 0.
 */
const rest = [0, 1, 0, 1, 0].map((up): Prices => [100 + up, 105, 95, 101 - up]);

/**
 * With a lookback of 1 only patterns ending on the last candle are reported, so those inside the
 * fall cannot blur a case.
 */
const found = (prices: Prices[]) =>
  detectCandlestickPatterns(bars(prices), { lookback: 1 }).map(({ id, direction }) => `${id} ${direction}`);

/**
 * The body is 10 of a range of 12, enough for an impulse when the mean range is 10.
 */
const long: Prices = [100, 101, 89, 90];
/**
 * Both its body and its whole range lie within `long`, so the pair is a harami and an inside bar
 * at once.
 */
const inside: Prices = [93, 96, 92, 95];
/**
 * The body is only 2 of a range of 10. Followed by `within` it makes an inside bar but no harami,
 * which asks for a first body of at least 55 % of its range.
 */
const wide: Prices = [100, 105, 95, 98];
const within: Prices = [99, 103, 96, 100];

/** What candles mean after a fall, and what their mirror image means after a rise. */
const cases: [name: string, mirrored: string, ...candles: Prices[]][] = [
  ['hammer 1', 'shooting-star -1', [99, 102, 90, 101.5]],
  ['inverted-hammer 1', 'hanging-man -1', [91, 102, 90.5, 93.5]],
  ['dragonfly 1', 'gravestone -1', [100, 100.2, 90, 100]],
  ['gravestone 0', 'dragonfly 0', [90, 100, 89.8, 90]],
  ['belt-hold 1', 'belt-hold -1', [92, 102, 92, 100]],
  ['engulfing 1', 'engulfing -1', [100, 101, 95, 96], [95, 103, 94, 102]],
  ['harami 1', 'harami -1', long, inside],
  ['harami-cross 1', 'harami-cross -1', long, [94, 96, 92, 94.1]],
  ['tweezers-bottom 1', 'tweezers-top -1', [100, 101, 90, 92], [92, 99, 90.5, 98]],
  ['piercing 1', 'dark-cloud -1', long, [89, 98, 88, 97]],
  ['counterattack 1', 'counterattack -1', long, [80, 91, 79, 90]],
  ['kicking 1', 'kicking -1', [100, 100, 90, 90], [101, 111, 101, 111]],
  ['morning-star 1', 'evening-star -1', long, [88, 89.5, 86, 87], [88, 98, 87, 97]],
  ['morning-doji 1', 'evening-doji -1', long, [88, 90, 86, 88], [88, 98, 87, 97]],
  ['abandoned-baby 1', 'abandoned-baby -1', long, [85, 86, 84, 85], [88, 98, 87, 97]],
  ['three-inside 1', 'three-inside -1', long, inside, [95, 103, 94, 102]],
  ['three-outside 1', 'three-outside -1', [100, 101, 95, 96], [95, 103, 94, 102], [101, 106, 100, 105]],
  ['soldiers 1', 'crows -1', [95, 100, 94, 99], [97, 103, 96, 102], [100, 106, 99, 105]],
  [
    'three-methods -1',
    'three-methods 1',
    long,
    [91, 94, 90, 93],
    [93, 96, 92, 95],
    [95, 98, 94, 97],
    [96, 97, 85, 86],
  ],
  ['separating -1', 'separating 1', [90, 98, 89, 97], [90, 90, 80, 81]],
  ['tasuki -1', 'tasuki 1', [100, 101, 95, 96], [93, 94, 88, 89], [90, 95, 89.5, 94.5]],
  ['strike -1', 'strike 1', [100, 101, 95, 96], [98, 99, 92, 93], [95, 96, 89, 90], [89, 103, 88, 102]],
  ['inside-break -1', 'inside-break 1', wide, within, [98, 99, 92, 93]],
  ['harami-break -1', 'harami-break 1', long, inside, [91, 92, 85, 86]],
  ['false-inside 1', 'false-inside -1', wide, within, [98, 100, 93, 99]],
  ['pin-bar 1', 'pin-bar -1', [99, 102, 90, 101.5]],
  ['inside-bar 0', 'inside-bar 0', wide, within],
  ['long-legged-doji 0', 'long-legged-doji 0', [95, 100, 90, 95]],
  ['doji 0', 'doji 0', [93, 100, 90, 93]],
  ['spinning-top 0', 'spinning-top 0', [94, 100, 90, 96]],
];
/** Patterns that exist only after a rise, written as their mirror image. */
const risingOnly: typeof cases = [
  [
    '',
    'two-crows -1',
    ...mirror([
      [100, 111, 99, 110],
      [115, 116, 111, 112],
      [114, 115, 104, 105],
    ]),
  ],
  [
    '',
    'mat-hold 1',
    ...mirror([
      [100, 121, 99, 120],
      [124, 125, 120.5, 122],
      [122, 123, 118, 119],
      [119, 120, 114, 115],
      [116, 131, 115, 130],
    ]),
  ],
];

test.each([...cases, ...risingOnly])('%s after a fall, %s after a rise', (name, mirrored, ...candles) => {
  const falling = found([...fall, ...candles]);
  // An empty name marks a pattern without a counterpart after a fall; there the rising pattern
  // must not show up either.
  if (name) expect(falling).toContain(name);
  else expect(falling).not.toContain(mirrored);
  expect(found(mirror([...fall, ...candles]))).toContain(mirrored);
});

test('every pattern of the menu has its case, and without candles before it only those that need no trend show', () => {
  // Both columns count, because a mirror image often has an id of its own, as hammer and shooting
  // star do.
  const names = [...cases, ...risingOnly].flatMap(([name, mirrored]) => [name, mirrored].filter(Boolean));
  expect(new Set(names.map(name => name.split(' ')[0]))).toEqual(
    new Set(candlestickTypes.map(({ id }) => id)),
  );
  // Dragonfly and gravestone are allowed only with direction 0, since their directional forms need
  // a trend.
  const trendless =
    /^(dragonfly 0|gravestone 0|false-inside|pin-bar|inside-bar|long-legged-doji|doji|spinning-top)/;
  // Three candles leave at most two before a pattern, one fewer than a trend needs. A fourth could
  // already give a single-candle pattern its trend.
  for (const [, , ...candles] of cases)
    for (const name of found(candles.slice(0, 3))) expect(name).toMatch(trendless);
});

const hammer: Prices = [99, 102, 90, 101.5];

// The hammer's high is 102. Closing at 102.25 confirms it and closing at exactly 102 does not.
// With closes of 103, 101, 101 the first one confirms and two more follow, hence an age of 2.
test.each([
  { name: 'the newest candle', next: [], state: ' · À confirmer' },
  { name: 'a close above its high', next: [102.25], state: '', age: 0 },
  { name: 'a close at its high', next: [102], state: ' · Sans confirmation' },
  { name: 'two candles later', next: [103, 101, 101], state: '', age: 2 },
  { name: 'three candles later', next: [103, 101, 101, 101], state: '', age: 3 },
])('a hammer and $name', ({ next, state, age }) => {
  // Each following candle reaches 104, above the hammer's high, so the row with a close of 102
  // also shows that a shadow alone confirms nothing.
  const after = next.map((c): Prices => [101, 104, 100, c]);
  const patterns = detectCandlestickPatterns(bars([...fall, hammer, ...after]), {
    types: ['hammer'],
    lookback: 5,
  });
  expect(patterns).toMatchObject([{ high: 102, low: 90, age, invalid: state === ' · Sans confirmation' }]);
  expect(candlestickCaption(patterns[0])).toBe(`Marteau · Retournement haussier${state}`);
  const isFresh = age !== undefined && age <= 2;
  expect(candlestickEvidence(patterns)).toEqual(isFresh ? patterns : []);
  // A reference at the low of 90 still upholds the pattern; the next line goes just below it and
  // refutes it.
  expect(candlestickEvidence(patterns, 90)).toEqual(isFresh ? patterns : []);
  expect(candlestickEvidence(patterns, 89.75)).toEqual([]);
});

test('the trend before a pin bar tells what it means', () => {
  const category = (before: Prices[]) =>
    detectCandlestickPatterns(bars([...before, hammer]), { types: ['pin-bar'] })[0].category;
  const rise = mirror(fall);
  // The pin bar points up: against a fall that is a reversal, with a rise a continuation, and
  // without a trend mere context.
  expect([fall, rise, rest].map(category)).toEqual(['reversal', 'continuation', 'context']);
});

test('the tick widens the tolerance, and a candle without prices or range breaks its patterns', () => {
  // The two lows differ by 1.5. The mean range of 10 allows 0.6, so only the tick size of 2 makes
  // them equal.
  const tweezers: Prices[] = [...fall, [100, 101, 90, 92], [92, 99, 91.5, 98]];
  const count = (prices: Prices[], tickSize?: number) =>
    detectCandlestickPatterns(bars(prices), { types: ['tweezers-bottom'], tickSize }).length;
  expect([count(tweezers), count(tweezers, 2)]).toEqual([0, 1]);
  for (const hole of [
    [92, 92, 92, 92],
    [92, NaN, 90, 92],
  ] as Prices[])
    expect(detectCandlestickPatterns(bars([...fall, hole]), { lookback: 1 })).toEqual([]);
  expect(detectCandlestickPatterns([])).toEqual([]);
  // An empty list of types means no pattern, whereas leaving it out means all of them.
  expect(detectCandlestickPatterns(bars(tweezers), { types: [] })).toEqual([]);
});

test('a pattern does not depend on how far back one looks, nor on later candles', () => {
  const history = randomBars(400);
  const all = detectCandlestickPatterns(history, { lookback: 300 });
  // Guards against a comparison of empty lists that would pass without checking anything.
  expect(all.length).toBeGreaterThan(200);
  // The shortest slice ends on candle 149, counted from 0, and a lookback of 300 reaches back to
  // candle 100, so `all` covers each end that is compared.
  for (let count = 150; count <= history.length; count += 10) {
    const last = history[count - 1].time;
    const seen = detectCandlestickPatterns(history.slice(0, count), { lookback: 1 });
    // Confirmation, `invalid` and age are left out because they do depend on the candles that
    // follow.
    expect(seen.map(({ id, direction, category }) => [id, direction, category])).toEqual(
      all
        .filter(pattern => pattern.last.time === last)
        .map(({ id, direction, category }) => [id, direction, category]),
    );
  }
});
