/*
 * Checks how IBKR candles get their session ends, with New York times around a weekend, a
 * shortened day and the futures break from 17:00 to 18:00.
 */
import { expect, test } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import { closedIbkrChartBars, ibkrDailyCutoff } from './ibkr-bars';

const ny = newYorkTime;
/**
 * Minutes after midnight: 570 is 9:30 and 780 is 13:00.
 */
const shortDay = { '20260305': [[570, 780]] };

test.each([
  ['2026-03-09T10:00', false, undefined, '2026-03-06T17:00'],
  ['2026-03-10T17:00', false, undefined, '2026-03-10T17:00'],
  ['2026-03-04T15:59', true, undefined, '2026-03-03T16:00'],
  ['2026-03-05T13:00', true, shortDay, '2026-03-05T13:00'],
])('at %s the newest complete day (stock: %s) ended at %s', (now, equity, hours, end) => {
  expect(ibkrDailyCutoff(ny(now), equity, hours)).toBe(ny(end));
});

const bar = (time: number) => ({ time, o: 1, h: 2, l: 1, c: 2, v: 3 });
const hour = { key: '1h', minutes: 60 };

test('a bar ends with its session, and one that has not ended is left out', () => {
  const starts = ['15:30', '16:30', '18:00'].map(time => ny(`2026-03-05T${time}`));
  const ends = (equity: boolean, before: string) =>
    closedIbkrChartBars(starts.map(bar), hour, ny(before), { equity }).map(({ endTime }) => endTime);
  // The first bar ends after its hour, the second is cut at 17:00 by the session, and the third
  // would end at 19:00, after the cutoff.
  expect(ends(false, '2026-03-05T18:30')).toEqual([ny('2026-03-05T16:30'), ny('2026-03-05T17:00')]);
  // The first bar is cut at the 16:00 close.
  expect(ends(true, '2026-03-05T18:30')).toEqual([ny('2026-03-05T16:00')]);
});

test('a day begins with its session, and a Saturday has none', () => {
  const days = ['2026-03-05', '2026-03-07'].map(date => bar(Date.parse(date)));
  const [day, ...others] = closedIbkrChartBars(days, { key: '1d' }, ny('2026-03-09T00:00'), {
    equity: false,
  });
  expect([day.time, day.endTime, others]).toEqual([ny('2026-03-04T18:00'), ny('2026-03-05T17:00'), []]);
});
