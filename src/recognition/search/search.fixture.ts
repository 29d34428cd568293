/*
 * Makes repeatable test data for the search: a walk of one-minute candles, and the query that a
 * chart of them would ask at a given time. The query sees just the minutes that began before that
 * time. It folds them into candles with the same two helpers that the tests use to build their own
 * expected windows, so both sides share one grid.
 */
import { calendarDay, globexSession, minute } from '../../market-time/time/clock';
import { gridPhase } from './shape';
import type { PatternCandle, RecognitionQuery } from './types';

/** A random walk through the open minutes of some days. */
export function walkMinutes(start: string, days: number, seed = 1): PatternCandle[] {
  let state = seed;
  const ticks = (most: number) => {
    // The product stays far below 2^53, so the remainder is exact and a seed gives the same walk
    // on each run. A seed of 0 would stay at 0.
    state = (state * 48_271) % 2_147_483_647;
    return (state % (most + 1)) / 4;
  };
  const minutes: PatternCandle[] = [];
  const from = Date.parse(start);
  let c = 20_000;
  for (let time = from; time < from + days * calendarDay; time += minute) {
    if (!globexSession(time).open) continue;
    const o = c + ticks(2) - 0.25;
    c = o + ticks(40) - 5;
    minutes.push({ time, o, h: Math.max(o, c) + ticks(8), l: Math.min(o, c) - ticks(8), c });
  }
  return minutes;
}

/** The one candle that some minutes make. */
export const joined = (minutes: readonly PatternCandle[]): PatternCandle => ({
  ...minutes[0],
  h: Math.max(...minutes.map(({ h }) => h)),
  l: Math.min(...minutes.map(({ l }) => l)),
  c: minutes[minutes.length - 1].c,
});

/** The minutes of each candle of a unit, by the candle's start. */
export function bucketsOf(
  all: readonly PatternCandle[],
  minutes: number,
  phase = 0,
): [number, PatternCandle[]][] {
  const buckets = new Map<number, PatternCandle[]>();
  for (const bar of all) {
    // With 5 minutes and a phase of 120, 14:04 lies 2 minutes past its grid line and goes to the
    // candle of 14:02.
    const start = bar.time - ((bar.time - phase * 1000) % (minutes * minute));
    buckets.set(start, [...(buckets.get(start) ?? []), bar]);
  }
  return [...buckets];
}

/** What a chart of these minutes would ask at a time. */
export function queryAt(
  all: readonly PatternCandle[],
  at: string,
  { minutes = 1, length = 20, phase = 0, horizon = 10, sameSession = true } = {},
): RecognitionQuery {
  const asOf = Date.parse(at);
  const known = all.filter(({ time }) => time < asOf);
  const pattern = bucketsOf(known, minutes, phase)
    .slice(-length)
    .map(([time, own]) => ({ ...joined(own), time }));
  // An hour candle begun at 14:00 gives 37 at 14:37; a complete one gives 60 % 60, so 0.
  const partialMinutes = ((asOf - pattern[length - 1].time) / minute) % minutes;
  return {
    pattern,
    minutes,
    phase: gridPhase(pattern[0].time, minutes),
    partialMinutes,
    asOf,
    horizon,
    sameSession,
  };
}
