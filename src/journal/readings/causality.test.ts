/*
 * Checks that the journal's readings depend only on what was known at the reading time. Each
 * reader is called twice at the same moment, once with the bars closed by then and once with later
 * bars as well, and both answers must be equal. Two further tests cover a sequence that goes stale
 * and a bar that carries knowledge from after its end.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { averageCrossingsForFrame } from './average-crossings';
import { dailyFibonacciReaction } from './daily-fibonacci';
import { failedSwingExtremes } from './failed-extremes';
import { fastAverageExtension } from './fast-average-extension';
import { priceImpulse } from './price-impulse';
import { priceVolumeRegime } from './regime';
import { candleSequenceForFrame, fibonacciForFrame, swingBreaksForFrame } from './unit-readers';

const open = Date.UTC(2025, 2, 3, 15);

/** Minutes without a pause; those before the 150th make a run that ends in a burst. */
function minutes(count: number, seed: number): Bar[] {
  // The seed makes the bars repeatable; their times are replaced so that each starts one minute
  // after the last.
  return randomBars(count, { seed }).map((bar, index) => {
    const time = open + index * minute;
    if (index < 135 || index >= 150) return { ...bar, time };
    // Each bar opens where the previous one closed, 10 points higher every minute. The burst opens
    // at 21,190 and closes at 21,250 on fifty times the volume.
    const o = 21_050 + 10 * (index - 135);
    const isBurst = index === 149;
    const c = o + (isBurst ? 60 : 10);
    return { time, o, h: c + 0.5, l: o - 0.5, c, v: isBurst ? 50_000 : 1000 };
  });
}

const price = 21_000;
const tickSize = 0.25;
const endFor = (bar: Bar) => bar.time + minute;

type Read = (closed: Bar[], now: number) => unknown;

const readings: Record<string, Read> = {
  'candle sequence': (closed, now) => candleSequenceForFrame('1m', { closed }, now, tickSize),
  'swing breaks': (closed, now) => swingBreaksForFrame('1m', { closed }, now, tickSize),
  fibonacci: (closed, now) => fibonacciForFrame('1m', { closed }, now, tickSize),
  'daily fibonacci': (closed, now) => {
    // The range is 100 points, so 61.8 % back from the high is 21,061.8 - 61.8 = 21,000, the price
    // itself. Both extremes date from the open, so the bars after it can count.
    const day = { time: open, o: price - 30, h: price + 61.8, l: price - 38.2, c: price + 50 };
    const options = { now, price, tickSize, endFor };
    return dailyFibonacciReaction({ ...day, hTime: open, lTime: open }, { closed }, options);
  },
  regime: (closed, now) => priceVolumeRegime('1m', { closed }, price, { time: now, tickSize }),
  'failed extremes': (closed, now) => failedSwingExtremes(closed, { asOf: now, frameMs: minute }),
  'fast averages': (closed, now) => {
    const high = Math.max(...closed.filter(bar => bar.time < now).map(bar => bar.h));
    return fastAverageExtension(closed, { price: high + 20, asOf: now, frameMs: minute, endFor });
  },
  'price impulse': (closed, now) => priceImpulse(closed, { now, tickSize }),
};

test.each(Object.entries(readings))('%s: nothing after the reading time counts', (_, read) => {
  let found = 0;
  for (let seed = 1; seed <= 40; seed++) {
    const bars = minutes(300, seed);
    // A count of 150 reads just after the burst bar has closed; the others fall before the run and
    // well after it.
    for (const count of [10, 150, 231, 270]) {
      // In the middle of a bar: it must not count either.
      const now = open + count * minute + minute / 2;
      const reading = read(bars.slice(0, count), now);
      expect(read(bars, now)).toEqual(reading);
      // Two missing readings are equal as well, so the test also demands that some comparison had
      // something to compare.
      if (reading) found++;
    }
  }
  expect(found).toBeGreaterThan(0);
});

// The broken last bar is skipped, so the newest usable candle ended one minute before `end`. The
// limit of two intervals is reached at `end + minute` and passed a millisecond later. Asking for
// `end` again with the same source must not return the stale answer.
test('a sequence that was read before grows old', () => {
  const closed = minutes(60, 2);
  const end = closed[59].time + minute;
  const [before, broken] = [closed.slice(0, 59), { ...closed[59], partial: true }];
  const source = { closed: [...before, broken] };
  const isAvailable = (now: number) => candleSequenceForFrame('1m', source, now, tickSize).available;
  expect([end, end + minute, end + minute + 1, end].map(isAvailable)).toEqual([true, true, false, true]);
});

test('a bar that knows of a later trade does not cross averages', () => {
  const closed = minutes(60, 1);
  const last = closed[59];
  const now = last.time + minute;
  const averages = (length: number, value: number) => [length, value] as const;
  // The short average goes from 99 to 101 while the long one stays at 100, an upward crossing. It
  // is the same in every call, so only the bar and the time decide.
  const analysis = {
    smas: [],
    previousEmas: new Map([averages(10, 99), averages(20, 100)]),
    emas: new Map([averages(10, 101), averages(20, 100)]),
  };
  const read = (bar: Bar, time = now) =>
    averageCrossingsForFrame('1m', { closed: [...closed.slice(0, -1), bar] }, analysis, time);
  expect(read(last)).toMatchObject([
    { family: 'EMA', short: 10, long: 20, direction: 1, provisional: false },
  ]);
  expect(read(last, now - 1)).toEqual([]);
  expect(read({ ...last, hTime: now + 1 })).toEqual([]);
  expect(read({ ...last, partial: true })).toEqual([]);
});
