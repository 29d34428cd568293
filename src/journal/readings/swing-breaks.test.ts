/*
 * Checks how a new high or low over the twelve bars before it is found, judged against later
 * closes and turned into a structure vote, and how a breach that returns into the range is
 * reported. Bars built from bare prices go through the whole assessment with a one-minute interval
 * and a 0.25 tick, while the vote is tested apart on hand-made readings. Bar times count minutes
 * from zero, so a test can place `now` to the millisecond.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { rangeReentryStructureVote } from './range-reentries';
import { assessSwingBreaks, type SwingBreakReading, swingBreakStructureVote } from './swing-breaks';

/** Bars of a range from 100 to 110, then others given by open, high, low and close. */
function market(...last: [number, number, number, number][]): Bar[] {
  // Fourteen bars fill the twelve-bar lookback of the first added bar. Each spans ten points, so a
  // reaction needs at least 2.5 points back from the extreme.
  const range = Array.from({ length: 14 }, (): [number, number, number, number] => [105, 110, 100, 105]);
  return [...range, ...last].map(([o, h, l, c], index) => ({ time: index * minute, o, h, l, c, v: 1 }));
}

/**
 * By default `now` is the exact end of the last closed bar, the earliest moment at which that bar
 * counts as closed.
 */
const read = (closed: Bar[], current?: Bar, now = closed[closed.length - 1].time + minute) =>
  assessSwingBreaks({ closed, current }, { now, intervalMs: minute, tickSize: 0.25 });

const sides = (readings: readonly { side: number }[]) => readings.map(({ side }) => side);

test('one tick beyond the range is a break, a hair less is not', () => {
  expect(sides(read(market([105, 110.25, 104, 110.25])).closed)).toEqual([1]);
  expect(sides(read(market([105, 110.2, 104, 110.2])).closed)).toEqual([]);
});

test.each<[string, SwingBreakReading['phase'], [number, number, number, number][]]>([
  ['holds above the old high', 'holding', [[109, 112, 108, 111.5]]],
  ['closed back on the level', 'unheld', [[109, 111, 108, 110]]],
  ['came back from the extreme', 'watch', [[109, 114, 108, 109]]],
  [
    'fell through the break bar',
    'reversal',
    [
      [109, 112, 108, 111],
      [111, 111, 99, 99.5],
    ],
  ],
])('a new high that %s', (_, phase, bars) => {
  // The last case also makes a new low at 99, so the high side's place at the front of the list
  // matters. Its close of 99.5 lies two ticks below 100, the lower low of the break bar and the
  // bar before it.
  expect(read(market(...bars)).closed[0]).toMatchObject({ phase, confirmed: phase === 'reversal' });
});

test('a break is news for four bars', () => {
  const closed = market([109, 112, 108, 111.5]);
  const end = closed.length * minute;
  expect(read(closed, undefined, end + 4 * minute - 1).closed).toHaveLength(1);
  // The age must stay below four bar lengths, so the reading goes exactly at the limit.
  expect(read(closed, undefined, end + 4 * minute).closed).toEqual([]);
});

test('the forming bar shows a break but never confirms it', () => {
  const closed = market();
  const time = closed.length * minute;
  // The close is 9 points below the high, enough for a reaction, yet a provisional reading cannot
  // become a reversal.
  const current: Bar = { time, o: 109, h: 113, l: 104, c: 104, v: 1 };
  const { closed: confirmed, signals } = read(closed, current, time + 1000);
  expect(confirmed).toEqual([]);
  expect(signals).toMatchObject([{ side: 1, provisional: true, confirmed: false }]);
  // A high dated after `now` is not known yet, which sets the whole forming bar aside.
  expect(read(closed, { ...current, hTime: time + 2000 }, time + 1000).signals).toEqual([]);
});

const up = { provisional: false, side: 1, phase: 'holding', strength: 'moderate', bar: { time: 5 } };
/**
 * The cast allows partial readings: these hold the fields that the vote uses.
 */
const signal = (fields: object) => ({ ...up, ...fields }) as SwingBreakReading;

test.each<[string, number | undefined, SwingBreakReading[], number | undefined]>([
  ['a held break', undefined, [signal({})], 0.5],
  ['a held break against the base', -1, [signal({})], -0.25],
  ['a watched break halves what it tests', 0.8, [signal({ phase: 'watch' })], 0.4],
  ['a reversal turns the vote', 0.5, [signal({ phase: 'reversal' })], -0.75],
  [
    'a reversal leads a newer held break',
    1,
    [signal({ bar: { time: 9 } }), signal({ phase: 'reversal' })],
    -0.75,
  ],
  ['an outside bar says nothing', 0.3, [signal({}), signal({ side: -1 })], 0.3],
  ['a provisional break does not vote', 0.3, [signal({ provisional: true })], 0.3],
])('structure: %s', (_, base, signals, vote) => {
  expect(swingBreakStructureVote(base, signals)).toBe(vote);
});

/** Rising closes keep the price above both long averages; the last bars make the range and its breach. */
function trending(...last: [number, number, number, number][]): Bar[] {
  const bars: Bar[] = Array.from({ length: 220 }, (_, index) => {
    const c = 50 + index / 10;
    return { time: 0, o: c, h: c + 1, l: c - 1, c, v: 1 };
  });
  for (const bar of market(...last)) bars.push(bar);
  // Times are dealt out again because both parts start at zero and the series must ascend.
  return bars.map((bar, index) => ({ ...bar, time: index * minute }));
}

test('a breach that closes back inside bounces with the long averages', () => {
  const breach: [number, number, number, number] = [105, 106, 98.5, 102];
  const recovery: [number, number, number, number] = [102, 109, 101.5, 109];
  const far: [number, number, number, number] = [102, 115.5, 101.5, 115];
  const { closedReentries } = read(trending(breach, far));
  expect(closedReentries).toEqual([]);

  // The range is ten points wide and so is each of its bars: only a wide return is a reaction.
  const narrow = trending(breach, recovery).map((bar, index) =>
    index >= 220 && index < 234
      ? { ...bar, h: index % 2 ? 110 : 106, l: index % 2 ? 104 : 100, c: 105 }
      : bar,
  );
  const found = read(narrow).closedReentries;
  expect(found).toMatchObject([{ side: -1, direction: 1, lag: 1, alignment: 'aligned', level: 100 }]);
  expect(rangeReentryStructureVote(undefined, found)).toBe(0.35);
  // This bar falls to 98.25, under the breach's low of 98.5, and the bounce is no longer reported.
  const undone = [...narrow, { ...narrow[235], time: 236 * minute, o: 109, h: 109, l: 98.25, c: 104 }];
  expect(read(undone).closedReentries).toEqual([]);
  // Without the first hundred bars 136 remain, too few to tell the alignment, but the reentry
  // itself is still found.
  expect(read(narrow.slice(100)).closedReentries).toMatchObject([{ alignment: 'unavailable' }]);
});
