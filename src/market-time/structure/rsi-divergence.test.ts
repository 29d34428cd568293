/*
 * Checks how divergences between price and RSI are found, confirmed, cancelled and turned into a
 * vote. Hand-made closes pin each limit, random bars check the moment of confirmation, and bare
 * signal objects exercise the vote without any price data.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../candles/random-bars.fixture';
import type { Bar } from '../types';
import { type RsiDivergence, rsiDivergences, rsiDivergenceVote } from './rsi-divergence';

/** Closes that run up fast to a first high, fall back, and crawl to a second one. */
function twoHighs(last: number, after: number[]): Bar[] {
  const closes = [...Array(18).keys()].map(step => 80 + (step % 2) + step / 2);
  // The 18 warm-up closes put the first high, 100, at index 19 and `last` at index 30; no other
  // close here is a swing high of width 2.
  closes.push(94, 100, 96, 93, 92, 94, 93, 95.5, 94.5, 97, 96, 98.5, last, ...after);
  return closes.map((c, time) => ({ time, o: c, h: c, l: c, c }));
}

test('a higher high on a weaker RSI is a divergence until a close passes it', () => {
  const [signal, ...others] = rsiDivergences(twoHighs(100.25, [98, 97]), 0.25);
  expect(others).toEqual([]);
  expect(signal).toMatchObject({
    kind: 'regular',
    direction: -1,
    field: 'h',
    first: { time: 19, price: 100 },
    last: { time: 30, price: 100.25 },
    confirmedAt: 32,
    age: 2,
    priceMove: 0.25,
  });
  expect(signal.rsiMove).toBeLessThan(-2);

  // Mirroring the prices around 100 turns the highs into lows, so 100.25 becomes 99.75 and the
  // direction flips.
  const mirrored = twoHighs(100.25, [98, 97]).map(({ time, c }) => ({
    time,
    o: 200 - c,
    h: 200 - c,
    l: 200 - c,
    c: 200 - c,
  }));
  expect(rsiDivergences(mirrored, 0.25)).toMatchObject([{ kind: 'regular', direction: 1, field: 'l' }]);

  // A close of 100.5 passes the last high and cancels the signal.
  expect(rsiDivergences(twoHighs(100.25, [98, 97, 100.5]), 0.25)).toEqual([]);
  expect(rsiDivergences(twoHighs(100, [98, 97]), undefined)).toEqual([]);
  // One bar after the high is too few to confirm it as a pivot.
  expect(rsiDivergences(twoHighs(100.25, [98]), 0.25)).toEqual([]);
  // Twelve bars after the swing is the greatest age still accepted; the thirteenth ends the
  // signal.
  expect(rsiDivergences(twoHighs(100.25, Array(12).fill(97)), 0.25)).toHaveLength(1);
  expect(rsiDivergences(twoHighs(100.25, Array(13).fill(97)), 0.25)).toEqual([]);
});

test('a signal is confirmed by the bar that lets it be seen', () => {
  const bars = randomBars(1500);
  let seen = 0;
  // The window of at most 100 bars grows, then slides one bar at a time, as if each bar had just
  // closed.
  for (let count = 0; count <= bars.length; count++)
    for (const { age, confirmedAt } of rsiDivergences(bars.slice(Math.max(0, count - 100), count), 0.25)) {
      expect(age).toBeGreaterThanOrEqual(2);
      if (age === 2) expect(confirmedAt).toBe(bars[count - 1].time);
      seen++;
    }
  expect(seen).toBeGreaterThan(20);
});

test('only regular divergences vote, and two sides of one bar cancel out', () => {
  const signal = (kind: RsiDivergence['kind'], direction: 1 | -1, time: number) =>
    ({ kind, direction, last: { time } }) as RsiDivergence;
  expect(rsiDivergenceVote()).toBeUndefined();
  expect(rsiDivergenceVote([signal('non-confirmation', 1, 9)])).toBeUndefined();
  expect(rsiDivergenceVote([signal('non-confirmation', 1, 9), signal('regular', -1, 8)])).toBe(-1);
  // The vote takes the first regular signal as the newest, so the list must come sorted by last
  // swing, newest first.
  expect(rsiDivergenceVote([signal('regular', 1, 9), signal('regular', -1, 8)])).toBe(1);
  expect(rsiDivergenceVote([signal('regular', 1, 9), signal('regular', -1, 9)])).toBe(0);
});
