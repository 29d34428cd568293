/*
 * Checks how daily and minute bars are folded into longer units, past windows and chart candles.
 * Most tests build their history with `days`, whose prices climb by 1 per bar, so that an open,
 * close or extreme tells which day it came from. Expected counts are plain weekday counts, since
 * the helper knows no holidays. The `now` passed in decides which bars are visible and which
 * period is still current.
 */
import { expect, test } from 'vitest';
import { calendarDay, globexBounds, minute } from '../time/clock';
import { aggregateDayFrames, rollingFrames } from '../time/frames';
import type { Bar } from '../types';
import {
  aggregatedIndicatorHistory,
  multiDaySnapshot,
  rollingMonthQuote,
  windowChartBars,
} from './aggregation';

const at = (text: string) => Date.parse(text);
const frame = (key: string) => [...aggregateDayFrames, ...rollingFrames].find(item => item.key === key)!;

/** The trading date of a daily bar, month and day. */
const dateOf = (time: number) => new Date(time + calendarDay / 4).toISOString().slice(5, 10);

/** A daily bar for every weekday from one trading date to another; each closes 1 higher. */
function days(from: string, to: string): Bar[] {
  const bars: Bar[] = [];
  for (let date = at(from); date <= at(to); date += calendarDay) {
    // Sunday is 0 and Saturday is 6, so both leave no remainder.
    if (new Date(date).getUTCDay() % 6 === 0) continue;
    const c = bars.length + 1;
    bars.push({ time: globexBounds(date + calendarDay / 2).start, o: c - 1, h: c + 1, l: c - 1, c, v: 10 });
  }
  return bars;
}

test('the multi-day units hold the days that belong to them', () => {
  const closed = days('2024-01-02', '2024-03-15');
  // Reduces the snapshot to the number of daily bars in each unit. For the Saturday below,
  // `last-month` runs from 16 February to 15 March: 1 + 4 × 5 = 21 weekdays.
  const counts = (now: string, current?: Bar) =>
    Object.fromEntries(
      [...multiDaySnapshot({ closed, current }, at(now))].map(([key, bar]) => [key, bar?.count]),
    );
  // Saturday: the week just ended is still the current one.
  expect(counts('2024-03-16T12:00-04:00')).toEqual({
    'last-2d': 2,
    'last-3d': 3,
    'last-5d': 5,
    week: 5,
    'two-weeks': 10,
    'last-2-weeks': 10,
    month: 11,
    'last-month': 21,
  });
  // Sunday at 18:00 in New York opens Monday's session, so the forming bar starts exactly at `now`
  // and must already count: the week restarts at 1 and March grows from 11 to 12.
  const monday = days('2024-03-18', '2024-03-18')[0];
  expect(counts('2024-03-17T18:00-04:00', monday)).toMatchObject({ week: 1, 'two-weeks': 1, month: 12 });
  // Days that had not begun are not seen.
  const early = multiDaySnapshot({ closed }, at('2024-01-04T12:00-05:00'));
  // Only the newest 35 closed bars are looked at, and here they begin on 29 January. None had
  // started by 4 January, which leaves no day to fill the unit.
  expect(early.get('last-3d')).toBeUndefined();
});

test('the month quote tells the days of its extremes and the whole months before', () => {
  const closed = days('2023-11-01', '2024-03-15');
  const now = at('2024-03-15T16:00-04:00');
  const quote = rollingMonthQuote({ closed }, multiDaySnapshot({ closed }, now).get('last-month'), now)!;
  expect(quote.current).toMatchObject({ hDate: at('2024-03-15'), lDate: at('2024-02-16'), endTime: now + 1 });
  expect(quote.partial).toBe(false);
  // Going back from 16 February, each month ends the day before the next one starts. 16 December
  // is a Saturday, hence 12-18. The month from 16 October would start before the history does and
  // is dropped.
  expect(quote.closed.map(({ time, lastTime }) => [dateOf(time), dateOf(lastTime!)])).toEqual([
    ['11-16', '12-15'],
    ['12-18', '01-15'],
    ['01-16', '02-15'],
  ]);
});

test('past rolling windows end at the current minute and need every minute', () => {
  const start = at('2024-03-08T08:00-05:00');
  const minutes = Array.from({ length: 128 }, (_, index) => ({
    time: start + index * minute,
    o: index,
    h: index + 1,
    l: index,
    c: index,
    v: 1,
  }));
  const now = at('2024-03-08T10:07:30-05:00');
  const ends = (sessionMinutes: Bar[]) =>
    aggregatedIndicatorHistory(frame('last-30m'), { sessionMinutes }, undefined, now).map(
      bar => (bar.endTime! - start) / minute,
    );
  // The end is cut to 10:07, minute 127, whose own bar is still forming and stays out. Steps of 30
  // lead back to 37; another window would end at 7 and start before the history.
  expect(ends(minutes)).toEqual([37, 67, 97, 127]);
  // Minute 80 lies in the window from 67 to 97, which then holds 29 bars and is skipped. The other
  // windows keep their places.
  expect(ends(minutes.filter((_, index) => index !== 80))).toEqual([37, 67, 127]);
});

test('past windows of days end at each closed day, calendar periods are whole', () => {
  const closed = days('2024-02-05', '2024-03-15');
  const history = (key: string) =>
    aggregatedIndicatorHistory(frame(key), undefined, { closed }, at('2024-03-15T18:00-04:00'));
  const pairs = history('last-2d');
  expect(pairs).toHaveLength(closed.length - 1);
  // A window of days carries the start time of its last day, though its open comes from the first.
  expect(pairs[0]).toMatchObject({ time: closed[1].time, o: 0, c: 2, v: 20, count: 2 });
  const months = history('last-month');
  // The first day with a full trailing month is 4 March, reaching back to 5 February; up to 15
  // March that makes 10 windows.
  expect(months.map(bar => bar.count)).toEqual(Array(10).fill(21));
  expect(dateOf(months[0].time)).toBe('03-04');
  // The first week may lack days, the last one is still the current one.
  expect(history('week').map(bar => bar.count)).toEqual([5, 5, 5, 5]);
  // February comes first and is left out, and March is still current, so nothing remains.
  expect(history('month')).toEqual([]);
});

test('session candles sit on the grid of their anchor', () => {
  const bars = [1, 2, 4, 5].map(index => ({
    time: index * minute,
    o: index,
    h: index,
    l: index,
    c: index,
    v: 1,
  }));
  const forming = { ...bars[3], c: 9, h: 9 };
  // The anchor 0 puts minute 5 into a second candle; a grid starting at minute 1 would hold all
  // the bars in one. The forming bar replaces the closed one of the same minute, giving 9 as high
  // and close.
  expect(windowChartBars(bars, forming, minute, 5 * minute, 5, 0)).toEqual([
    { time: 0, o: 1, h: 4, l: 1, c: 4 },
    { time: 5 * minute, o: 5, h: 9, l: 5, c: 9 },
  ]);
});
