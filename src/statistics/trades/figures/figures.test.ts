/*
 * Checks the figures on closings built by the `closing` fixture, whose net doubles as an identity:
 * `nets` shows which closings survived a filter or sort, and in what order. Expected texts are
 * French, and times are New York winter times.
 */
import { expect, test } from 'vitest';
import { closing } from '../closing.fixture';
import { calendarMonth, dayRows } from './calendar';
import { tradeCells } from './cells';
import { durationIndex, sortByDuration } from './duration-bins';
import { heldClock } from './formats';
import { replayPeriodTrades } from './periods';
import { summarizeReplayTrades } from './summary';

const nets = (closings: { net: number }[]) => closings.map(({ net }) => net);

// For 100, −50, 20, −80 the sum peaks at 100 and ends at −10, hence a drawdown of 110. A net of
// 1e-10 counts as flat.
test.each([
  [[], { net: 0, curve: [0], winRate: undefined, factor: undefined, best: undefined }],
  [[100, -50, 20, -80], { curve: [0, 100, 50, 70, -10], drawdown: 110, averageLoss: -65, worst: -80 }],
  [[-30], { drawdown: 30, factor: 0, best: -30 }],
  [[1e-10], { flat: 1, factor: undefined, best: 0 }],
  [[5], { factor: Infinity, averageLoss: undefined }],
  [[300, -100, 0], { factor: 3, winRate: 1 / 3 }],
])('sums up %j', (results, figures) => {
  expect(summarizeReplayTrades(results.map(net => closing(net)))).toMatchObject(figures);
});

test('a closing without entry has no held time: in no mean, no class, and last in both orders', () => {
  const list = [
    closing(1),
    closing(2, undefined, 15),
    closing(-3, undefined, 14.999),
    closing(0, undefined, 14_400),
  ];
  expect(summarizeReplayTrades(list)).toMatchObject({
    averageWinDuration: 15_000,
    averageLossDuration: 14_999,
  });
  // Limits are exclusive: exactly 15 s falls in class 1, 14.999 s in class 0.
  expect(list.map(durationIndex)).toEqual([-1, 1, 0, 10]);
  expect(nets(sortByDuration(list, 'shortest'))).toEqual([-3, 2, 0, 1]);
  expect(nets(sortByDuration(list, 'longest'))).toEqual([0, 2, -3, 1]);
  expect(tradeCells(list[0], 'usd').filter(cell => cell === '—')).toHaveLength(5);
});

test('a row marks estimated excursions, and its hours go past a day', () => {
  const row = { ...closing(0, undefined, 360_005), mae: -1.5, maeUsd: -30, mfe: 2, minuteEstimate: true };
  // French number formatting may use no-break spaces, so they are made plain before comparing.
  const cells = tradeCells(row, 'points', heldClock).map(cell => cell.replace(/\s/g, ' '));
  expect([cells[6], ...cells.slice(9)]).toEqual([
    '100:00:05',
    '≈ -1,5 pts · -30,00 USD',
    '≈ 2 pts',
    '0 pts × ct',
  ]);
});

test.each([
  ['hour', '', [4, 5]],
  ['1', '', [5]],
  ['2', '', [3, 4, 5]],
  ['month', '', [2, 3, 4, 5]],
  ['', '17', [3, 4]],
  ['hour', '17', [4]],
])('the period "%s" and the hour "%s" end at the latest exit', (period, hour, kept) => {
  const times = ['01-03T10:00', '01-04T10:00', '02-03T17:29', '02-03T17:30', '02-03T18:30'];
  const list = times.map((time, index) => closing(index + 1, `2025-${time}`));
  // The 18:30 exit belongs to the 4 February session, so "month" reaches back to 4 January: this
  // day is just kept, 3 January is not.
  list[1].day = '2025-01-04';
  expect(nets(replayPeriodTrades(list, period, hour))).toEqual(kept);
});

test('the calendar counts weekends without a cell, and nothing of other months', () => {
  // Powers of ten show which days entered a sum: 1110 lacks only 31 January. Saturday 1 February
  // adds its 10 to the total, though its week has no row.
  const days = ['01-31', '02-01', '02-04', '02-08'].map((day, index) => ({
    ...closing(10 ** index),
    day: `2025-${day}`,
  }));
  const month = calendarMonth(dayRows(days), '2025-02');
  expect(month).toMatchObject({ label: 'février 2025', total: 1110 });
  expect(month.weeks.map(({ net, count }) => [net, count])).toEqual([
    [1100, 2],
    [0, 0],
    [0, 0],
    [0, 0],
  ]);
  expect(month.weeks[0].weekdays[1]).toEqual({ day: 4, key: '2025-02-04', net: 100, count: 1 });
});
