/*
 * Checks where the targets and stops of an entry are placed, with and without enough past windows,
 * and which requests are refused. Most cases ask for a long at 100 with ticks of 0.25, at the
 * close of the last one-minute bar. The flat bars each span one point, which allows expected
 * prices to be worked out by hand, while the random ones are many enough to yield frequencies.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../../market-time/candles/random-bars.fixture';
import { globexBounds, minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import type { TradeLevel } from '../types';
import { adaptiveTradeLevels } from './adaptive-levels';
import { entryLevelProjection } from './level-projection';
import type { LevelRequest } from './level-request';

const start = Date.parse('2026-03-03T10:00-05:00');
const flat: readonly Bar[] = Array.from({ length: 20 }, (_, index) => ({
  time: start + index * minute,
  o: 100,
  h: 100.5,
  l: 99.5,
  c: 100,
}));
const ask = (bars: readonly Bar[], change: Partial<LevelRequest> = {}) =>
  adaptiveTradeLevels(bars, {
    entry: 100,
    side: 1,
    tickSize: 0.25,
    horizonMs: 4 * minute,
    frameMs: minute,
    asOf: bars[bars.length - 1].time + minute,
    ...change,
  });
/**
 * A refused answer may carry no levels, hence the empty default.
 */
const prices = (levels: readonly TradeLevel[] = []) => levels.map(({ price }) => price);
const walk = (count: number): Bar[] =>
  randomBars(count).map((bar, index) => ({ ...bar, time: start + index * minute }));

test('too few past windows: the ATR and the duration set the levels, and no frequency is told', () => {
  const levels = ask(flat);
  if (!levels.ready) throw new Error(levels.reason);
  // The first stop is 3 points away, or 12 ticks; the next are 1.25 and 1.5 times that, 15 and 18
  // ticks. At a ratio of 1.5 the targets need 18, 22.5 and 27 ticks; the middle one is rounded up
  // to 23, which gives 105.75.
  expect(prices(levels.levels)).toEqual([104.5, 105.75, 106.75, 97, 96.25, 95.5]);
  expect(levels.levels.every(({ probTouch, meetsRewardRisk }) => !probTouch && meetsRewardRisk)).toBe(true);
  // Fifteen of the 20 bars go into the first ATR, and the five that remain hold one window of four
  // minutes.
  expect(levels.volatility).toMatchObject({ available: false, n: 1 });
  expect(levels.volatility.reason).toMatch('1/30 fenêtres');
});

test('enough past windows set targets and stops, and tell how often each was touched', () => {
  const bars = walk(900);
  const entry = bars[899].c + 0.13;
  const levels = ask(bars, { entry, horizonMs: 10 * minute, rewardRisk: 1, enforceRewardRisk: false });
  if (!levels.ready) throw new Error(levels.reason);
  expect(levels.basis.method).toBe('historical-atr-wick');
  // The three targets come before the three stops, so the fourth level is the first stop.
  const [near, , far, stop] = levels.levels;
  expect(near.price).toBeGreaterThan(levels.entry);
  expect(far.price).toBeGreaterThanOrEqual(near.price);
  expect(stop.price).toBeLessThan(Math.min(...bars.slice(-3).map(({ l }) => l)) - 2.25);
  // The farthest target is the P80 of past moves, rounded down to a tick, so at least a fifth of
  // the windows reached it.
  expect(far.probTouch!.frequency).toBeGreaterThanOrEqual(0.2);
  expect(near.probTouch!.frequency).toBeGreaterThanOrEqual(far.probTouch!.frequency);
  expect(prices(levels.levels).every(price => price % 0.25 === 0)).toBe(true);
});

test('bars that end after the time of the entry change nothing', () => {
  const bars = walk(900);
  // Bar 700 closes exactly at this time and still counts, hence the slice of 701 bars.
  const asOf = bars[700].time + minute;
  const request = { entry: 21_000, horizonMs: 10 * minute, asOf, enforceRewardRisk: false };
  expect(ask(bars, request)).toEqual(ask(bars.slice(0, 701), request));
});

test('a list that is asked again and again answers as one that is asked for the first time', () => {
  const bars = walk(900);
  const end = bars[899].time + minute;
  const isSame = (asOf: number) => {
    const request = { entry: 21_000, horizonMs: 10 * minute, asOf, enforceRewardRisk: false };
    // What was read is remembered for each array object. The copy is a new object and is read
    // afresh, so a stale memory would show as a difference.
    expect(ask(bars, request)).toEqual(ask([...bars], request));
  };
  // The clock goes on, a replay steps back before the last bar has ended and forth again, then another bar closes.
  for (const asOf of [end, end + 5000, end - 200 * minute, end - 1, end + 10_000]) isSame(asOf);
  // The array is changed in place and stays the same object; only its length and last time tell
  // that a bar has closed.
  bars.push({ ...bars[899], time: end });
  isSame(end + minute);
});

test('bars that stopped, a hole or another contract give no levels', () => {
  const missing = /^ATR 14 indisponible/;
  // Eleven bars in a row are left after the hole and twelve after the change of contract, fewer
  // than the 15 that the ATR needs.
  const withoutOne = flat.filter((_, index) => index !== 8);
  const rolled = flat.map((bar, index) => ({ ...bar, contractCode: index < 8 ? 'H6' : 'M6' }));
  // The stopped list is asked at the moment when the bar after its last one would have closed.
  const cases: [string, readonly Bar[], Partial<LevelRequest>?][] = [
    ['stopped', flat, { asOf: flat[19].time + 2 * minute }],
    ['hole', withoutOne],
    ['roll', rolled],
    ['few', flat.slice(-14)],
  ];
  for (const [name, bars, change] of cases) expect(ask(bars, change).reason, name).toMatch(missing);
});

test('the daily break of a future keeps its ATR, but no window reaches across it', () => {
  const { end } = globexBounds(start);
  const before = flat.map((bar, index) => ({ ...bar, time: end - (20 - index) * minute }));
  // Trading resumes an hour after the session's end, with five bars that are too few for an ATR of
  // their own.
  const after = flat.slice(0, 5).map((bar, index) => ({ ...bar, time: end + (60 + index) * minute }));
  const bars = [...before, ...after];
  expect(ask(bars).ready).toBe(false);
  expect(ask(bars, { globexIntraday: true })).toMatchObject({ ready: true, wick: { count: 3 } });
  // With a single bar since the break, the stop looks at that bar alone and not at wicks from
  // before it.
  expect(ask(bars.slice(0, -4), { globexIntraday: true })).toMatchObject({ ready: true, wick: { count: 1 } });
});

test('a target that is too near for the protected stop tells the best ratio, or is only marked', () => {
  const manualTarget = { value: 2, unit: 'points' } as const;
  // Two points are 8 ticks against a stop of 12, a ratio of 0.67 where 1.5 is required.
  const refused = ask(flat, { manualTarget });
  expect(refused).toMatchObject({
    ready: false,
    rewardRiskShortfall: { best: 8 / 12, required: 1.5, stopDistance: 3, targetSource: 'TP choisi' },
  });
  const told = ask(flat, { manualTarget, enforceRewardRisk: false });
  expect(told).toMatchObject({ ready: true, target: 102, stop: 97, basis: { rewardRiskMet: false } });
  // The limit leaves 12 ticks for a target that needs 18.
  expect(ask(flat, { targetLimit: 103 }).reason).toMatch('La borne de prise de profit ne permet pas');
});

// Each row spoils one thing in a sound request. A target of 100.2, for instance, is rounded
// towards the entry and ends up on it.
test.each<[string, Partial<LevelRequest>]>([
  ['Prix, sens, tick', { tickSize: 0 }],
  ['L’horizon doit être un multiple', { horizonMs: 4.5 * minute }],
  ['Paramètres de mèches', { minSamples: 0 }],
  ['Borne d’invalidation structurelle incompatible', { invalidationPrice: 100 }],
  ['La valeur du point en dollars US est indisponible', { manualTarget: { value: 50, unit: 'usd' } }],
  ['Le TP choisi doit être à au moins un tick', { manualTarget: { value: 100.2, unit: 'price' } }],
  ['Le TP choisi dépasse la borne', { manualTarget: { value: 5, unit: 'points' }, targetLimit: 104 }],
])('refuses: %s', (reason, change) => {
  expect(ask(flat, change)).toMatchObject({ ready: false, reason: expect.stringContaining(reason) });
});

test('a trade of the day ends with the futures session', () => {
  const at = (time: string) =>
    entryLevelProjection(flat, { entry: 100, side: 1, minutes: 1440, asOf: Date.parse(time) });
  expect(at('2026-03-03T16:59:30-05:00').reason).toMatch('La séance Globex est fermée');
  // The session ends at 17:00 New York time. Of the 110 seconds left, one whole minute counts; the
  // 30 seconds in the case above hold none.
  expect(at('2026-03-03T16:58:10-05:00')).toMatchObject({ frame: '1d', horizonMs: minute });
});
