/*
 * Checks the bias that closed bars alone give, first for plain trends and then around a sudden
 * break, and how closed bars are joined to an archive. The bars are generated, so each expected
 * direction follows from their shape.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { defaultBiasWeights } from '../analysis/bias-weights';
import { closedBiasHistory } from '../candles/closed-history';
import { commentaryScoresForHistory } from './history-scores';
import { minute, start, testMinutes } from './minutes.fixture';

/** Steps up with a pause each fifth bar; `side` -1 turns the market upside down. */
const trending = (count: number, side = 1): Bar[] =>
  Array.from({ length: count }, (_, index) => {
    // At side 1, bar 3 goes from 20,012 to 20,016, bar 4 from 20,010 down to 20,008, and bar 5
    // from 20,020 to 20,024.
    const o = 20_000 + side * (4 * index - (index % 5 === 4 ? 6 : 0));
    const c = o + side * (index % 5 === 4 ? -2 : 4);
    return { time: start + index * minute, o, c, h: Math.max(o, c) + 1, l: Math.min(o, c) - 1, v: 1000 };
  });

test.each([
  ['rising', trending(80), 1],
  ['falling', trending(80, -1), -1],
  ['too short', trending(1), undefined],
] as const)('a %s history has a direction that its bars alone give', (_, bars, direction) => {
  const { c, time } = bars[bars.length - 1];
  expect(commentaryScoresForHistory(bars)('1m', c, time + minute).direction).toBe(direction);
});

test('a break of regime leads, and ends with its time', () => {
  const bars = testMinutes(80);
  const high = Math.max(...bars.slice(-25).map(({ h }) => h));
  const { time, c } = bars[79];
  const end = time + minute;
  const burst = { time: end, o: c, h: high + 61, l: c - 1, c: high + 60, v: 50_000 };
  const read = commentaryScoresForHistory([...bars, burst], { ...defaultBiasWeights, tickSize: 0.25 });
  const during = read('1m', burst.c, end + minute);
  expect(during).toMatchObject({ direction: 1, regimeShift: { active: true, phase: 'confirmed' } });
  // Price and bars stay the same and only the time moves on an hour, so a changed direction can
  // come from nothing but the regime's end.
  const after = read('1m', burst.c, end + 60 * minute);
  expect(after.regimeShift?.active).not.toBe(true);
  expect(after.direction).toBe(during.rawDirection);
});

test('closed bars stand behind the newest two thousand older ones of their archive', () => {
  const bars = testMinutes(3300);
  const closed = bars.slice(3000);
  // Bars 3000 to 3099 are in both lists. The archive's newest 2000 are bars 1100 to 3099, so the
  // joined history has 2200 bars and its place 2000 is `closed[100]`.
  const source = { closed, chartArchive: bars.slice(0, 3100), revision: 1 };
  const history = closedBiasHistory(source);
  expect(history).toEqual(bars.slice(1100));
  expect(closedBiasHistory({ ...source })).toBe(history);

  closed[100] = { ...closed[100], c: 1 };
  expect(closedBiasHistory({ ...source, revision: 2 })[2000]).toBe(closed[100]);
  closed.push({ ...closed[299], time: closed[299].time + minute });
  expect(closedBiasHistory(source).at(-1)).toBe(closed[300]);
  expect(closedBiasHistory({ closed, indicatorHistory: closed })).toBe(closed);
  expect(closedBiasHistory({ ...source, partial: true })).toEqual([]);
});
