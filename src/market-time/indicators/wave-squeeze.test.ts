/*
 * Covers the squeeze and the Elliott count on bars built from chosen closes, so that bands and
 * turning prices are known beforehand. Squeeze values are checked for their warm-up, for a market
 * without range and for the change from calm to release. The wave counts run on zigzag paths,
 * where the expected points are the turns themselves.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../candles/random-bars.fixture';
import type { Bar } from '../types';
import { ttmSqueezeSeries } from './ttm-squeeze';
import { elliottWaves, squeezeSeries, ttmSqueeze } from './wave-squeeze';

/**
 * The time is just the position of the bar, and a `range` of 2 makes bars 4 points high.
 */
const fromCloses = (closes: number[], range: number): Bar[] =>
  closes.map((c, time) => ({ time, o: c, h: c + range, l: c - range, c }));

test('the squeeze warms up, and a broken bar leaves its windows without a value', () => {
  // The bars are copied because one of them is changed further down.
  const bars = randomBars(60).map(bar => ({ ...bar }));
  const values = ttmSqueezeSeries(bars);
  expect(values.findIndex(value => value)).toBe(19);
  // The first momentum input exists at bar 19, and the regression needs 20 of them: 19 + 19 = 38.
  expect(values.findIndex(value => value?.momentum !== undefined)).toBe(38);
  bars[10].c = bars[10].h + 1;
  // The run of sound bars restarts at bar 11, so bar 30 is the first to have 20 behind it.
  expect(ttmSqueezeSeries(bars).findIndex(value => value)).toBe(30);
  for (const length of [1, 2.5]) expect(() => ttmSqueezeSeries(bars, length)).toThrow('Période TTM Squeeze');
});

test('the bands of a market without any range are no squeeze', () => {
  // Both bands and channel shrink to the same price, and a squeeze needs the bands strictly
  // inside.
  const [value] = squeezeSeries(fromCloses(Array(40).fill(100.1), 0)).slice(-1);
  expect(value).toMatchObject({ squeeze: false, momentum: 0, atr: 0, ratio: undefined });
});

test('a calm market is squeezed, and the bar that leaves the calm releases it', () => {
  const calm = Array.from({ length: 45 }, (_, index) => 100 + (index % 2));
  expect(ttmSqueeze(fromCloses(calm.slice(0, 38), 2))).toEqual({
    ready: false,
    text: 'TTM Squeeze · historique insuffisant (39 clôtures minimum)',
  });
  expect(ttmSqueeze(fromCloses(calm, 2))).toMatchObject({ ready: true, on: true, direction: 0, atr: 4 });
  // By the formulas of `ttmSqueezeSeries`, the jump to 115 widens the bands from 1 to about 6.4
  // points either side of the mean, past the channel's 6.
  expect(ttmSqueeze(fromCloses([...calm, 115], 2))).toMatchObject({
    on: false,
    released: true,
    direction: 1,
    accelerating: true,
    text: 'TTM Squeeze · sortie de compression · momentum haussier en accélération',
  });
});

test('the reading of the last bar is that of the whole series', () => {
  const bars = randomBars(300);
  // The later `direction` key replaces the one spread from the series, so it only has to be a
  // number.
  expect(ttmSqueeze(bars)).toMatchObject({ ...squeezeSeries(bars).at(-1), direction: expect.any(Number) });
});

/** Bars that run in equal steps from one turning price to the next. */
function path(...turns: number[]): Bar[] {
  // Dropping the first turn makes `leg` the index of the price where the leg starts. Four bars per
  // leg leave room for the two that confirm a pivot.
  const closes = turns
    .slice(1)
    .flatMap((to, leg) => [1, 2, 3, 4].map(step => turns[leg] + ((to - turns[leg]) * step) / 4));
  return fromCloses([turns[0], ...closes], 0);
}

// The cases without a text break a rule by a little: a fourth wave ending at 109 dips under the
// first wave's top at 110, and a fifth ending at 118 stays under the third's 120.
test.each([
  {
    name: 'a complete impulse',
    turns: [108, 100, 110, 105, 120, 112, 130, 128],
    text: 'haussière 1–5 achevée',
  },
  {
    name: 'its first correction',
    turns: [108, 100, 110, 105, 120, 112, 130, 118, 121],
    text: 'haussière 1–5 · correction A',
  },
  { name: 'a falling impulse', turns: [92, 100, 90, 95, 80, 88, 70, 72], text: 'baissière 1–5 achevée' },
  {
    name: 'three waves',
    turns: [130, 121, 125, 115, 122, 100, 110, 105, 120, 116],
    text: 'haussière 1–3 en formation',
  },
  {
    name: 'three waves that fell back to the first',
    turns: [130, 121, 125, 115, 122, 100, 110, 105, 120, 110],
  },
  { name: 'a fourth wave that overlaps the first', turns: [108, 100, 110, 105, 120, 109, 130, 119] },
  { name: 'a fifth wave that failed', turns: [108, 100, 110, 105, 120, 112, 118, 116] },
])('Elliott count: $name', ({ turns, text }) => {
  const count = elliottWaves(path(...turns));
  expect(count.ready).toBe(true);
  if (!text) return expect(count.points).toEqual([]);
  expect(count.text).toBe(`Elliott · impulsion ${text} · décompte indicatif, pivots confirmés (2 bougies)`);
  // The last turn is left out because no bar follows it to confirm it as a pivot.
  expect(count.points.map(({ price }) => price)).toEqual(turns.slice(-count.points.length - 1, -1));
});

test('a later bar beyond its end undoes a count, unless the bar is still forming', () => {
  const bars = path(108, 100, 110, 105, 120, 112, 130, 128);
  const beyond = { time: 99, o: 131, h: 131, l: 131, c: 131 };
  // The close of 131 passes the fifth wave's end at 130, yet the start and the five wave ends stay
  // while the bar is forming.
  expect(elliottWaves([...bars, { ...beyond, forming: true }]).points).toHaveLength(6);
  expect(elliottWaves([...bars, beyond]).points).toEqual([]);
  expect(elliottWaves(bars.slice(0, 19)).ready).toBe(false);
});
