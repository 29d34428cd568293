/*
 * Checks the history search from end to end against a slow second reckoning that works on plain
 * lists of minutes. Both get the same random walk, with holes cut into it, and must agree on the
 * number of windows, their order, their distances and their projected moves. Further tests pin
 * down what is hard to see in such a comparison: that scale and shift don't matter, that nothing
 * from the pattern's own time leaks in, how daily candles behave, and which queries are refused.
 */
import { expect, test } from 'vitest';
import { minute, sessionClock } from '../../market-time/time/clock';
import { testArchive } from '../archive/archive.fixture';
import { recognitionFrame } from './frame';
import { heapKeep, type PooledWindow } from './pool';
import { recognizeHistory } from './search';
import { bucketsOf, joined, queryAt, walkMinutes } from './search.fixture';
import { shapeAtr } from './shape';
import type { PatternCandle, RecognitionQuery } from './types';

// The clocks change on 9 March. One minute is missing, and one day closes early.
const isLost = (time: number) =>
  time === Date.parse('2025-03-04T14:20Z') ||
  (time >= Date.parse('2025-02-25T18:00Z') && time < Date.parse('2025-02-25T23:00Z'));
/**
 * The minutes are dropped after the walk is made, so the prices on both sides of a hole are those
 * of the unbroken walk.
 */
const all = walkMinutes('2025-02-20T00:00Z', 29).filter(({ time }) => !isLost(time));

async function search(minutes: readonly PatternCandle[], query: RecognitionQuery) {
  const data = testArchive(minutes);
  return recognizeHistory(data, await recognitionFrame(data, query.minutes, query.phase), query);
}

/** Every window in full, from lists of minutes. */
function judge({ pattern, minutes, phase, partialMinutes, asOf, horizon, sameSession }: RecognitionQuery) {
  // Prices are measured from the last close in units of the shape's own mean true range. Two
  // shapes that differ just by a shift and a positive factor therefore become equal.
  const normalised = (bars: readonly PatternCandle[]) => {
    const [base, atr] = [bars.at(-1)!.c, shapeAtr(bars)];
    return bars.flatMap(({ o, h, l, c }) => [o, h, l, c].map(price => (price - base) / atr));
  };
  const slot = (time: number) => Math.floor(sessionClock(time).minute / 120);
  const wanted = normalised(pattern);
  const buckets = bucketsOf(all, minutes, phase);
  const candles = buckets.map(([, own]) => joined(own));
  const byTime = new Map(all.map(bar => [bar.time, bar]));
  // Each hole is named by its first lost minute, found from the bar just before it. Ordinary
  // closures are not listed, so a shape may span them, but not a hole.
  const holes = all.filter(({ time }) => isLost(time + minute)).map(({ time }) => time + minute);
  // A lost or closed minute comes out as undefined in spite of the type, so callers must test the
  // list before they use it.
  const run = (from: number, count: number) =>
    Array.from({ length: count }, (_, at) => byTime.get(from + at * minute)!);
  const found = buckets.flatMap(([time, own], at) => {
    const last = partialMinutes ? run(time, partialMinutes) : own;
    if (at < pattern.length - 1 || !last.every(Boolean)) return [];
    const bars = [...candles.slice(at - pattern.length + 1, at), joined(last)];
    const [start, cut] = [bars[0].time, last.at(-1)!.time + minute];
    const futureEnd = cut + horizon * minute;
    const future = run(cut, horizon);
    // A future may end exactly where the pattern begins, since its last minute starts one minute
    // earlier.
    if (futureEnd > pattern[0].time || !future.every(Boolean)) return [];
    if (holes.some(hole => hole > start && hole < futureEnd)) return [];
    if (sameSession && slot(cut) !== slot(asOf)) return [];
    const mse =
      normalised(bars).reduce((sum, value, term) => sum + (value - wanted[term]) ** 2, 0) / wanted.length;
    // The move is taken in the analog's own ATR and then put into the pattern's points: 6 points
    // at an ATR of 3 become 10 at an ATR of 5.
    const change = ((future.at(-1)!.c - bars.at(-1)!.c) / shapeAtr(bars)) * shapeAtr(pattern);
    return [{ start, cut, futureEnd, mse, change }];
  });
  const kept: typeof found = [];
  // The best window goes first, and a later one stays only if its whole span, future included,
  // overlaps none already kept. The cut at 8000 comes before this choice, as the search's pool
  // also does. The sort is stable, so the older window wins a tie.
  for (const window of found.toSorted((a, b) => a.mse - b.mse).slice(0, 8000))
    if (kept.every(other => window.start >= other.futureEnd || window.futureEnd <= other.start))
      kept.push(window);
  return { scanned: found.length, kept: kept.slice(0, 50) };
}

test.each([
  ['1 min, more windows than the pool holds', '14:00', { length: 30, sameSession: false }],
  ['1 min in its slot, on both sides of the clock change', '13:59', { length: 12 }],
  ['5 min', '14:00', { minutes: 5, length: 120, sameSession: false }],
  ['5 min off the grid, forming', '14:05', { minutes: 5, phase: 120, length: 14, horizon: 30 }],
  ['1 h, forming', '14:37', { minutes: 60, length: 12, horizon: 240, sameSession: false }],
])('the search equals brute force: %s', async (_, clock, options) => {
  const query = queryAt(all, `2025-03-19T${clock}Z`, options);
  const { scanned, kept } = judge(query);
  const result = await search(all, query);
  // Without this, two empty lists would agree and prove nothing.
  expect(kept.length).toBeGreaterThan(10);
  expect(result.scanned).toBe(scanned);
  expect(result.matches).toMatchObject(
    kept.map(({ mse, change, ...span }, at) => ({
      ...span,
      rank: at + 1,
      mse: expect.closeTo(mse, 9),
      projectedChange: expect.closeTo(change, 7),
    })),
  );
});

test('a shifted and scaled copy comes first, and its future comes in the pattern’s prices', async () => {
  const past = queryAt(all, '2025-03-06T15:02Z', { minutes: 5 });
  // The clocks went forward between the two dates, so a week less one hour keeps the New York
  // time: 15:02Z and 14:02Z are both 10:02 there. The default filter by time of day thus still
  // lets the original through.
  const later = 7 * 1440 * minute - 60 * minute;
  const moved = ({ o, h, l, c }: PatternCandle) => ({
    o: 2 * o - 9,
    h: 2 * h - 9,
    l: 2 * l - 9,
    c: 2 * c - 9,
  });
  const pattern = past.pattern.map(bar => ({ ...moved(bar), time: bar.time + later }));
  const [best] = (await search(all, { ...past, pattern, asOf: past.asOf + later })).matches;
  expect(best).toMatchObject({ cut: past.asOf, mse: expect.closeTo(0, 12) });
  const near = (prices: object) =>
    Object.fromEntries(Object.entries(prices).map(([name, price]) => [name, expect.closeTo(price, 6)]));
  expect(best.history).toEqual(past.pattern.map(bar => ({ ...near(moved(bar)), time: bar.time })));
  const next = all.filter(({ time }) => time >= past.asOf);
  // The last candle is 2 minutes old, so the first step has just the 3 minutes that complete it. A
  // whole candle follows up to 8, and the horizon of 10 cuts the last step to 2 minutes.
  expect(best.future).toEqual(
    [
      [0, 3],
      [3, 8],
      [8, 10],
    ].map(([from, offset]) => ({
      ...near(moved(joined(next.slice(from, offset)))),
      offset,
      time: past.asOf + offset * minute,
      partial: offset !== 8,
    })),
  );
});

test.each([1, 15])('nothing from the pattern’s first candle on reaches the answer: %i min', async minutes => {
  const query = queryAt(all, '2025-03-12T14:07Z', { minutes, sameSession: false });
  const before = all.filter(({ time }) => time < query.pattern[0].time);
  const noise = walkMinutes(new Date(query.pattern[0].time).toISOString(), 3, 77);
  // The archive is whole, then ends at the pattern's first candle, then goes on from there with a
  // different walk. Coverage is levelled because it tells the archive's own bounds.
  const [whole, cut, replaced] = await Promise.all(
    [all, before, [...before, ...noise]].map(async known => ({
      ...(await search(known, query)),
      coverage: 0,
    })),
  );
  expect(whole.enough).toBe(true);
  expect(cut).toEqual(whole);
  expect(replaced).toEqual(whole);
});

test('days run from 18:00 New York, and only a forming one has an unbroken future', async () => {
  const frame = await recognitionFrame(testArchive(all), 1440);
  // The first day is left out because the archive begins at 19:00 New York time, an hour into it.
  expect(new Set([...frame.time.slice(1)].map(second => sessionClock(second * 1000).minute))).toEqual(
    new Set([1080]),
  );
  const asOf = Date.parse('2025-06-04T14:00Z');
  // The prices are borrowed from single minutes; the times are set a day apart, with the last
  // candle opening 960 minutes before 10:00, at 18:00 the evening before.
  const pattern = all
    .slice(0, 12)
    .map((bar, at) => ({ ...bar, time: asOf - (960 + (11 - at) * 1440) * minute }));
  const query = { pattern, minutes: 1440, asOf, horizon: 240, sameSession: false };
  const whole = walkMinutes('2025-02-20T00:00Z', 29);
  // A complete day runs into the daily closure, so the 240 minutes after it are never unbroken.
  // Cut at 960 minutes, it stands at 10:00 with open minutes ahead.
  expect((await search(whole, { ...query, partialMinutes: 0 })).n).toBe(0);
  const [match] = (await search(whole, { ...query, partialMinutes: 960 })).matches;
  expect(sessionClock(match.cut).minute).toBe(600);
  expect(match.future).toMatchObject([{ offset: 240, partial: true }]);
});

const sound = queryAt(all, '2025-03-19T14:00Z');
const withCandles = (prices: object) => ({ pattern: sound.pattern.map(bar => ({ ...bar, ...prices })) });

// Several cases miss a limit by the least step: 11 candles for 12, and a time 1 ms before the last
// candle ends. The flat candles are sound, but all their ranges are 0 and so is the ATR.
test.each([
  [{ minutes: 2 }, 'archive de ticks'],
  [{ pattern: sound.pattern.slice(-11) }, 'Sélectionne 12 à 120'],
  [{ horizon: 20 }, 'Sélectionne 12 à 120'],
  [{ partialMinutes: 1 }, 'progression de bougie'],
  [{ asOf: sound.asOf - 1 }, 'progression de bougie'],
  [withCandles({ h: 1 }), 'Bougies actuelles invalides.'],
  [withCandles({ o: 5, h: 5, l: 5, c: 5 }), 'Volatilité invalide.'],
])('a bad query is refused: %#', async (change, message) => {
  await expect(search(all.slice(0, 100), { ...sound, ...change })).rejects.toThrow(message);
});

test('a full pool holds the closest windows, and the older one of a tie', () => {
  const pool: PooledWindow[] = [];
  // The two fives compete for the fourth place; candle 0 came first and keeps it against candle 8.
  for (const [candle, mse] of [5, 9, 1, 7, 3, 8, 2, 6, 5].entries()) heapKeep(pool, { mse, candle }, 4);
  expect(pool.map(({ candle }) => candle).sort()).toEqual([0, 2, 4, 6]);
});
