/*
 * Runs the detectors for false breaks, Fibonacci touches and pullbacks on short made-up series of
 * candles, then the reader that joins them on a longer walk. Expected states follow from where
 * closes and lows lie against one known level. Several tests also remove a candle to show that a
 * gap makes the detectors find nothing, and the last one compares results with and without later
 * bars.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { walkMinutes } from '../search/search.fixture';
import { readNqStudyFalseBreaks } from './false-breaks';
import { readNqStudyFibonacci } from './fibonacci';
import { readNqStudyPullbacks } from './pullbacks';
import { createNqStudyReader } from './reader';
import { nqStudySession, studyCalendar } from './sessions';
import { barsOf, open, rise } from './study.fixture';

type Closes = Parameters<typeof barsOf>[0];
/**
 * `now` is counted in minutes from the open, and the ATR is the same at every time.
 */
const options = (minutes: number, atr?: number) => ({
  ...studyCalendar(),
  now: open + minutes * minute,
  atr5mAt: () => atr,
});
/**
 * Two dips three candles apart, to 100 and to `second`, with closes back at 110.
 */
const doubleBottom = (second: number): Closes => [110, 110, [110, 100], 110, 110, [110, second], 110, 110];

// Lows 2.5 points apart still make one level, 2.75 don't, and the level is the lower of the two. A
// low of 99.9 is only 0.1 below it, less than a tick. A close exactly at 100 decides nothing: 99,
// 100, 101 ends as delayed, while 99, 100, 99 stays unresolved.
test.each<[string, number, Closes, string[]]>([
  ['back inside at once', 102.5, [[100.25, 99.75]], ['same-bar']],
  ['lows too far apart', 102.75, [[100.25, 99.75]], []],
  ['pierced by less than a tick', 100, [[105, 99.9]], []],
  ['back inside on the second candle after', 100, [99, 100, 101], ['delayed']],
  ['two closes beyond', 100, [[100, 99], 99.75, 99.75], ['held']],
  ['no decision', 100, [99, 100, 99], ['unresolved']],
  ['still open', 100, [99], ['pending']],
])('a double bottom: %s', (_, second, after, states) => {
  const closed = barsOf([...doubleBottom(second), ...after], 5);
  const found = readNqStudyFalseBreaks({ closed }, options(closed.length * 5));
  expect(found.map(({ state, level }) => [state, level])).toEqual(states.map(state => [state, 100]));
});

test('a forming candle breaks provisionally, a double top mirrors a bottom, and a hole forgets the level', () => {
  const bars = barsOf([...doubleBottom(100), [101, 99]], 5);
  // Eight closed candles cover 40 minutes, so at minute 42 the ninth is still forming. Its low of
  // 99 lies 1 below the level.
  const source = { closed: bars.slice(0, -1), current: bars.at(-1) };
  expect(readNqStudyFalseBreaks(source, options(42))).toMatchObject([
    { state: 'provisional', initialDepth: 1 },
  ]);
  // Taking prices from 300 swaps highs and lows, which turns the bottom at 100 into a top at 200.
  const mirrored = bars.map(({ time, o, h, l, c }) => ({
    time,
    o: 300 - o,
    h: 300 - l,
    l: 300 - h,
    c: 300 - c,
  }));
  expect(readNqStudyFalseBreaks({ closed: mirrored }, options(45))).toMatchObject([
    { variant: 'Résistance', level: 200, state: 'same-bar', signalTime: open + 45 * minute },
  ]);
  // The removed candle lies between the two lows, so they no longer belong to one unbroken run.
  expect(readNqStudyFalseBreaks({ closed: bars.toSpliced(3, 1) }, options(45))).toEqual([]);
});

// The day runs from 1000 to 1040: its 38.2 % level is 1024.72.
test.each<[Closes, number, string[]]>([
  [[[1030, 1025]], 10, ['rejected']],
  [[[1030, 1025]], 10.25, []],
  [[1024], 10, ['broken']],
  [[1025, 1025, 1025], 10, ['testing']],
  [[1025, 1025, 1025, 1025, 1025], 10, ['unconfirmed']],
  [[[1030, 1025], 1030, [1030, 1025]], 10, ['rejected']],
])('Fibonacci touch %j with an ATR of %d', (after, atr, states) => {
  // The day's range of 40 is 4 times an ATR of 10 but only 3.9 times 10.25, and then no touch is
  // found. A low of 1025 counts as a touch although it stays 0.28 above the level. The second
  // touch in the last case adds no second event.
  const bars = barsOf([...rise(41), ...after]);
  const read = (list: Bar[]) =>
    readNqStudyFibonacci(list, options(bars.length, atr)).map(({ variant, state }) => [variant, state]);
  expect(read(bars)).toEqual(states.map(state => ['38,2%', state]));
  // One missing minute early in the rise is enough to lose the event.
  expect(read(bars.toSpliced(7, 1))).toEqual([]);
});

// After 300 minutes the SMA 9 of the buckets is 1279, and the EMA 9 a hair above.
test.each<[Closes, string]>([
  [[1299, [1290, 1278]], 'testing'],
  [[1299, [1290, 1278], 1290, 1290, 1290], 'confirmed'],
  [[1299, [1290, 1278], 1290, 1290, 1279], 'rejected'],
])('pullback %j', (after, state) => {
  const bars = barsOf([...rise(300), ...after]);
  const found = readNqStudyPullbacks(bars, options(bars.length));
  expect(found.map(({ variant }) => variant)).toEqual(['EMA 9', 'SMA 9']);
  // The first added candle is minute 300, so the dip to 1278 is minute 301. The SMA is checked
  // because its level is a whole number. A last close at 1279, exactly on it, already rejects the
  // pullback.
  expect(found[1]).toMatchObject({ state, side: 1, level: 1279, triggerTime: open + 301 * minute });
});

test('the windows end at midnight and leave out the break', () => {
  expect(nqStudySession(open)).toEqual({
    key: 'asia-a',
    label: 'Asie A',
    start: open,
    end: open + 360 * minute,
  });
  // One millisecond before the open belongs to no window.
  expect(nqStudySession(open - 1)).toBeUndefined();
});

test('the reader knows nothing of later minutes, and finds all three setups in a day', () => {
  const all = walkMinutes('2026-03-03T23:00Z', 1, 7).map(({ time, o, h, l, c }) => ({
    time,
    o,
    h,
    l,
    c,
    v: 1,
  }));
  const state = { contract: { name: 'NQH6' } } as MarketState;
  const read = createNqStudyReader();
  const setups = new Set<string>();
  for (let count = 100; count < all.length; count += 14) {
    // Half a second into the candle at `count`, so that one isn't closed yet. The reused reader
    // gets all bars and must stop there by itself, while the fresh one gets only the bars before
    // it; both must agree.
    const now = all[count].time + 500;
    const cut = createNqStudyReader()(state, { closed: all.slice(0, count), revision: 0 }, now, 30)!;
    expect(read(state, { closed: all, revision: 0 }, now, 30)).toEqual(cut);
    // Patterns are still collected under this status, which only rules out the statistics.
    expect(cut.status).toBe('replay-ineligible');
    for (const { setup } of cut.patterns) setups.add(setup);
  }
  expect(setups.size).toBe(3);
  // The bars end at index 199 although the candle at 202 is just starting, so the latest closed
  // minutes are absent.
  expect(read(state, { closed: all.slice(0, 200), revision: 0 }, all[202].time, 30)?.status).toBe(
    'unavailable',
  );
  // A contract other than NQ gives no evidence at all.
  expect(read({ contract: { name: 'ESH6' } } as MarketState, undefined, open, 30)).toBeUndefined();
});
