/*
 * Tests how hourly rows become periods, calendar rows and candles of seconds. Most expectations
 * look at the dates at either end of a result, since choosing the first and last day is where the
 * period kinds differ. The made-up rows carry misleading values between the first open and the
 * last close, so reading the wrong place changes the figures.
 */
import { expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import type { HourlyStatisticsRow } from '../../market-time/minute-file/globex-hours';
import { calendarDay, dateText, isWeekend } from '../../market-time/time/clock';
import { calendarResults } from './calendar';
import { marketPerformance, performanceDays, secondPerformance } from './periods';

/**
 * Two hours laid flat behind the date. `performanceDays` takes the open from place 2 and the close
 * from the end; 50 and 60 must not show up.
 */
const session = (date: string, open = 100, close = 101): HourlyStatisticsRow => [
  date,
  ...[18, open, 999, 1, 50],
  ...[16, 60, 999, 1, close],
];

/** Every weekday from Wednesday 2024-01-10 to Friday 2024-03-15. */
const history = Array.from({ length: 66 }, (_, days) => Date.UTC(2024, 0, 10) + days * calendarDay)
  .filter(date => !isWeekend(date))
  .map(date => session(dateText(date)));

// Rolling two weeks are ten sessions, so the oldest window runs from 01-10 to 01-23. Calendar
// blocks may be cut short by the history: the first month starts on 01-10.
test.each([
  ['month', false, '03-01 03-15', '01-10 01-31'],
  ['two-months', false, '03-01 03-15', '01-10 02-29'],
  ['week', false, '03-11 03-15', '01-10 01-12'],
  ['two-weeks', false, '03-04 03-15', '01-10 01-19'],
  ['two-weeks', true, '03-04 03-15', '01-10 01-23'],
  ['month', true, '02-16 03-15', '01-10 02-09'],
])('the newest and the oldest period of %s, rolling: %s', (period, rolling, newest, oldest) => {
  const spans = marketPerformance(history, period, rolling).map(
    row => `${row.start.slice(5)} ${row.end.slice(5)}`,
  );
  expect([spans[0], spans.at(-1)]).toEqual([newest, oldest]);
});

test('a period runs from its first open to its last close and is kept by the date of its end', () => {
  // The rows are out of order, and the one with an open of 0 is dropped because no percentage can
  // be taken from it.
  const rows = [session('2024-01-12', 150, 190), session('2024-01-08', 200, 150), session('2024-01-05', 0)];
  // The start on 01-08 lies before the lower date, yet the week counts because its end is within.
  // From 200 to 190 is -10 points, or -5 %.
  expect(
    marketPerformance([...rows, session('2024-01-15')], 'week', false, '2024-01-12', '2024-01-12'),
  ).toEqual([{ start: '2024-01-08', end: '2024-01-12', open: 200, close: 190, points: -10, percent: -5 }]);
  expect(marketPerformance(rows, 'day', false)).toHaveLength(2);
});

test('the calendars leave out weekends, and a week over New Year belongs to its ISO year', () => {
  // Monday, Tuesday, Friday and Saturday; the Saturday is left out.
  const dates = ['2024-12-30', '2024-12-31', '2025-01-03', '2025-01-04'];
  const { weeks, years } = calendarResults(performanceDays(dates.map(date => session(date))));
  expect(weeks.map(({ label, cells }) => [label, ...cells.map(cell => cell?.last.date)])).toEqual([
    ['S01 · 2025', dates[0], dates[1], undefined, undefined, dates[2]],
  ]);
  expect(years.map(({ label }) => label)).toEqual(['2025', '2024']);
  expect(years[1].cells[11]).toMatchObject({ first: { date: dates[0] }, last: { date: dates[1] } });
});

test('a closed candle of seconds is named by its trading date and its New York clock', () => {
  // At 20:00 in New York the session of the next date is already running, hence 05-07.
  const time = Date.parse('2024-05-06T20:00:00-04:00');
  const closed = [time, time + 5000].map(time => ({ time, o: 100, h: 102, l: 99, c: 101 }));
  // The second candle would close at `time + 10000`, after the replay time, so only the first is
  // expected.
  const state = { series: new Map([['5s', { closed }]]), replayTime: time + 9000 } as unknown as MarketState;
  expect(secondPerformance(state, '5s')).toMatchObject([
    { start: '2024-05-07 · 20:00:00 NY', end: '2024-05-07 · 20:00:05 NY', percent: 1 },
  ]);
});
