/*
 * Checks where regression lines run among the displayed candles and what is said when one is
 * missing. Twenty closed candles rising by 5 give prices that can be counted by hand: place n on
 * the line stands at 100 + 5n. Segment ends are indexes into the shown candles, so the same line
 * yields other numbers when the view starts elsewhere.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { palette } from '../palette';
import { candles } from './drawn-layers.fixture';
import { chartRegressions } from './regressions';

const start = Date.parse('2026-03-05T10:00-05:00');
const rising = Array.from({ length: 20 }, (_, index) => 100 + 5 * index);

test('a longer unit lies over the chart’s candles and leads on through its forming one', () => {
  const shown = candles(start, Array(110).fill(150));
  const closed = candles(start, rising, 5);
  // Its prices of 1 must leave no trace: the line is fitted to closed candles, and of the forming
  // one only the time counts.
  const current: Bar = { time: start + 100 * minute, o: 1, h: 1, l: 1, c: 1 };
  const [line] = chartRegressions(shown, new Map([['5m', { closed, current }]]), ['5m'], '1m');
  expect(line).toMatchObject({ label: '5 min', status: '', color: palette.up });
  // Twenty points make 19 segments, and the lead over the forming candle is the twentieth: from
  // minute 95 at 195 to that candle's end at minute 105, two steps higher.
  expect(line.segments).toHaveLength(20);
  expect(line.segments[0]).toEqual([0, 100, 5, 105]);
  expect(line.segments.at(-1)).toEqual([95, 195, 105, 205, true]);

  // The view starts at minute 50, the tenth step of the line, so its first segment begins at 150
  // and those before are dropped.
  const later = candles(start + 50 * minute, Array(60).fill(150));
  const [cut] = chartRegressions(later, new Map([['5m', { closed }]]), ['5m'], '1m');
  expect(cut.segments[0]).toEqual([0, 150, 5, 155]);
});

test('the chart’s own unit runs from candle to candle, also over a break', () => {
  const closed = candles(start, rising).map((bar, index) =>
    index < 10 ? bar : { ...bar, time: bar.time + 60 * minute },
  );
  const series = new Map([['1m', { closed, current: { ...closed[0], time: start + 100 * minute } }]]);
  // Own candles are found by identity, so the shown ones must be the same objects, which `slice`
  // keeps. The break lies between shown places 1 and 2, and the line crosses it in one step of 5.
  const [{ segments }] = chartRegressions(closed.slice(8), series, ['1m'], '1m');
  expect(segments).toHaveLength(11);
  expect(segments[1]).toEqual([1, 145, 2, 150]);
});

test('over the forming candle after a weekend a line keeps its pace', () => {
  const friday = Date.parse('2026-03-06T17:00-05:00');
  const sunday = Date.parse('2026-03-08T18:00-04:00');
  const closed = candles(friday - 100 * minute, rising, 5);
  const current: Bar = { time: sunday, o: 1, h: 1, l: 1, c: 1 };
  const shown = [...candles(friday - 10 * minute, Array(10).fill(150)), ...candles(sunday, [150, 150, 150])];
  const [{ segments }] = chartRegressions(shown, new Map([['5m', { closed, current }]]), ['5m'], '1m');
  // The last closed candle starts at shown place 5. Sunday's open is one step on, at 200, and the
  // view ends two of five minutes later, which adds 2.
  expect(segments.at(-1)).toEqual([5, 195, 12, 202, true]);
  const [{ segments: cut }] = chartRegressions(
    shown.slice(10),
    new Map([['5m', { closed, current }]]),
    ['5m'],
    '1m',
  );
  // With Friday out of view only the lead remains, entering at the 200 it has reached by Sunday's
  // open.
  expect(cut).toEqual([[0, 200, 2, 202, true]]);
});

test('says which lines are missing and why', () => {
  const shown = candles(start + 600 * minute, [1, 2]);
  const series = new Map([
    ['1m', { closed: candles(start, rising.slice(1)) }],
    ['5m', { closed: candles(start, rising, 5) }],
  ]);
  // Nineteen closed candles are one too few, and `1h` has no series at all. The result follows the
  // order of the frames, not that of the selection.
  const lines = chartRegressions(shown, series, ['5m', '1m', '1h'], '15m');
  expect(lines.map(({ key, status }) => [key, status])).toEqual([
    ['1m', 'Historique insuffisant'],
    ['5m', 'Hors de la plage visible'],
    ['1h', 'Historique insuffisant'],
  ]);
});
