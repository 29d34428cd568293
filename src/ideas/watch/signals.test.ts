/*
 * Checks the rules of the watch on invented bars: what qualifies a bar, how higher units confirm
 * it, how a past trade ends, and how minutes become longer bars and local samples. Prices are
 * generated by fixed formulas and times are counted in minutes from zero, so no run depends on the
 * clock. Many rows sit exactly on a threshold or one small step beyond it, so a change from `>=`
 * to `>` shows up as a failure.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { alignedHorizons, type FrameReading, type FrameStudy, frameStudy } from './frame-study';
import { createLocalSamples, outcome } from './local-sample';
import { qualifiedSide } from './signal-plan';
import { aggregateMinutes, createUnitStudies } from './unit-studies';

const bar = ([o, h, l, c]: number[], time = 0, v = 100): Bar => ({ time, o, h, l, c, v });

/** A unit that has had one direction for ever. */
const leaning = (direction: number, until = 3000): FrameStudy => {
  const bars = Array.from({ length: until }, (_, index) => bar([1, 1, 1, 1], index * minute));
  // Only direction and end are filled in, hence the cast. `until` limits the bars: with 9 of them
  // the last one ends at minute 9.
  const reading = (index: number) => ({ direction, end: (index + 1) * minute }) as FrameReading;
  return { key: 'higher', bars, interval: minute, reading };
};

/** A slow rise in waves, with a strong bar every seventh minute. */
function rising(count: number): Bar[] {
  let price = 20_000;
  return Array.from({ length: count }, (_, index) => {
    const isStrong = index % 7 === 0;
    const open = price;
    // Over 35 bars the five strong ones add 30 and the other thirty take away 13.5, so the price
    // gains 16.5 while most of its bars alternate up and down.
    price += isStrong ? 6 : [-2, 1.5, -2.5, 2, -1.25][index % 5];
    const reach = isStrong ? 3 : 2;
    return bar(
      [open, Math.max(open, price) + 1, Math.min(open, price) - reach, price],
      index * minute,
      isStrong ? 300 : 100,
    );
  });
}

test.each([
  [{}, 1],
  [{ rsi: 50 }, 1],
  [{ rsi: 49 }, undefined],
  [{ rsi: 70 }, undefined],
  [{ rsi: undefined }, undefined],
  [{ volume: 1.49 }, undefined],
  [{ range: 1.34 }, undefined],
  [{ ema20: 114 }, undefined],
  [{ bar: bar([101, 200, 100, 135]) }, undefined],
])('a rising bar with %j', (change, side) => {
  // This bar passes with nothing to spare: its body of 35 is 0.35 of its range of 100, and its
  // close is 20 from the average, exactly twice the ATR. An average of 114 makes that 21, and an
  // open of 101 makes the body 34.
  const signal = {
    bar: bar([100, 200, 100, 135]),
    end: 0,
    direction: 1,
    atr: 10,
    ema20: 115,
    rsi: 60,
    volume: 1.5,
    range: 1.35,
  };
  expect(qualifiedSide({ ...signal, ...change }, false)).toBe(side);
});

// The signal ends at minute 10. A unit with 9 bars stops short of it and fails the trend mode
// although it leans the right way, whereas a neutral middle unit passes.
test.each([
  [[leaning(1), leaning(0), leaning(1)], true, true],
  [[leaning(1), leaning(0), leaning(0)], false, true],
  [[leaning(1), leaning(-1), leaning(1)], false, true],
  [[leaning(1), leaning(1, 9), leaning(1)], false, true],
  [[leaning(0), leaning(-1), leaning(1, 9)], false, false],
])('higher units, case %#', (studies, trend, reversal) => {
  const confirms = (mode: boolean) => alignedHorizons(studies, 10 * minute, 1, mode) !== undefined;
  expect([confirms(false), confirms(true)]).toEqual([trend, reversal]);
});

// A long from 100, stop 95, target 110. In the first row the dip to 99 comes in the second bar,
// too late to fill. A high of 111 counts as the target if the bar closes at 110, but is ambiguous
// with a close of 105, since the high may have come before the fill. Touching 95 and 110 in one
// bar is ambiguous too, unless the bar already opens beyond the target.
test.each([
  [
    [
      [102, 104, 101, 103],
      [100, 120, 99, 120],
    ],
    { result: 'unfilled' },
  ],
  [[[90, 120, 90, 120]], { result: 'stop', bars: 1 }],
  [[[102, 111, 100, 110]], { result: 'target', bars: 1 }],
  [[[102, 111, 100, 105]], { result: 'ambiguous' }],
  [
    [
      [100, 101, 99, 100],
      [100, 110, 95, 110],
    ],
    { result: 'ambiguous' },
  ],
  [
    [
      [100, 101, 99, 100],
      [111, 111, 90, 90],
    ],
    { result: 'target', bars: 2 },
  ],
  [[[100, 101, 99, 100]], { result: 'open' }],
])('a long at 100 over %j', (bars, expected) => {
  expect(
    outcome(
      bars.map(prices => bar(prices)),
      { side: 1, entry: 100, stop: 95, target: 110 },
    ),
  ).toEqual(expected);
});

test('a longer bar needs all of its minutes', () => {
  // Without minute 7 the bar from 5 to 9 is dropped, and the one from 15 has only two minutes. The
  // first volume is 300 + 4 × 100 = 700.
  const minutes = rising(17).filter(({ time }) => time !== 7 * minute);
  expect(aggregateMinutes(minutes, 5 * minute)).toMatchObject([
    { time: 0, o: minutes[0].o, c: minutes[4].c, v: 700 },
    { time: 10 * minute },
  ]);
});

test('a study follows a list that grows in place, and never reads past its time', () => {
  const all = rising(70);
  const source = { closed: all.slice(0, 60), revision: 0 };
  const marketFrame = createUnitStudies();
  const study = (key: string, at: number) =>
    marketFrame(key, unit => (unit === '1m' ? source : undefined), at * minute);
  const first = study('1m', 61);
  // Identity, not equality: with no new bar closed, the very same study must come back.
  expect(study('1m', 61.5)).toBe(first);
  // The array grows in place and `revision` stays 0, so growth has to be noticed by itself. At
  // minute 61.5 only 61 of the 70 bars have closed; the thirteenth 5-minute bar appears at 65, not
  // at 64.
  source.closed.push(...all.slice(60));
  expect([study('1m', 61.5).bars.length, study('5m', 64).bars.length, study('5m', 65).bars.length]).toEqual([
    61, 12, 13,
  ]);
});

test('past entries never overlap, and a count in slices ends as one at a stroke', () => {
  const study = frameStudy('1m', rising(400), minute);
  const question = {
    study,
    higher: [leaning(1), leaning(1)],
    side: 1,
    barsHeld: 10,
    tickSize: 0.25,
    reversal: false,
    rewardRisk: 1,
  };
  const whole = createLocalSamples()(question, () => true)!;
  expect(whole.total).toBeGreaterThan(5);
  // Strong bars come every 7 minutes and a trade lasts up to 10, so the next start is 14 minutes
  // on: at most 350 / 14 = 25 entries.
  expect(whole.entered).toBeLessThanOrEqual(350 / 14);
  const count = createLocalSamples();
  // The callback refuses more time at once, so each call does the least work it can. The first
  // must give nothing, and the last must equal the uninterrupted count.
  const slices = Array.from({ length: 60 }, () => count(question, () => false));
  expect([slices[0], slices.at(-1)]).toEqual([undefined, whole]);
});
