/*
 * Follows the forming futures day through its life: history bars are moved onto trading days, a
 * day is seeded from minutes or a first trade, completed later and closed at its end. The bars are
 * small literals, so each expected value can be traced to one minute or trade.
 */
import { expect, test } from 'vitest';
import { minute } from '../time/clock';
import type { Bar, BarSeries } from '../types';
import { applyTradeToBar } from './bars';
import { closeLiveDay, normalizeLiveDays, seedLiveDay } from './live-daily';

const at = (text: string) => Date.parse(text);
const open = at('2024-03-07T18:00-05:00');
const close = at('2024-03-08T17:00-05:00');
const day = (time: number, c = 10): Bar => ({ time, o: c, h: c, l: c, c, v: 1 });

test('daily history moves onto the futures days, one bar a day', () => {
  // A bare date parses as midnight UTC, which is 19:00 of the evening before in New York. Both
  // bars of 8 March thus fall into the day opened on 7 March at 18:00, and the later one wins.
  const bars = normalizeLiveDays([
    day(at('2024-03-08')),
    day(at('2024-03-07')),
    day(at('2024-03-08T12:00Z'), 12),
  ]);
  expect(bars.map(({ time, endTime, c }) => [time, endTime, c])).toEqual([
    [at('2024-03-06T18:00-05:00'), at('2024-03-07T17:00-05:00'), 10],
    [open, close, 12],
  ]);
});

test('the first trade of a running session finds the whole day in the minutes', () => {
  const daily: BarSeries = { closed: [], revision: 0 };
  const forming = { time: open + 2 * minute, o: 12, h: 12, l: 8, c: 9, v: 3, lTime: open + 2 * minute + 500 };
  // The bar two hours before the open belongs to the previous day. The closed copy of the forming
  // minute gives way to `current`: the low stays 8, not 7, and the volume is 1 + 1 + 3.
  const minutes: BarSeries = {
    closed: [
      day(open - 2 * 3_600_000, 99),
      day(open, 10),
      { ...day(open + minute, 11), h: 14 },
      day(forming.time, 7),
    ],
    current: forming,
    lastTradeTime: forming.time + 5000,
    revision: 0,
  };
  const now = forming.time + 9000;
  seedLiveDay(daily, minutes, now, 9.5);
  expect(daily.current).toMatchObject({ time: open, endTime: close, o: 10, h: 14, l: 8, c: 9, v: 5 });
  expect(daily.current).toMatchObject({ hTime: open + minute, lTime: forming.lTime, observedFrom: open });
  expect(daily.volumeCutoff).toBe(forming.time + 5000);
});

test('a day begun by one trade recovers its open later and keeps the newer close', () => {
  const daily: BarSeries = { closed: [], revision: 0 };
  const now = open + 10 * minute + 1000;
  seedLiveDay(daily, { closed: [] }, now, 20);
  applyTradeToBar(daily.current!, 20, 4, now);
  // Seeding without minutes left this at minus infinity. Without the newer time, the next seeding
  // would take its close of 30 from the minutes.
  daily.lastTradeTime = now;
  expect(daily.current).toMatchObject({ o: 20, c: 20, v: 4, observedFrom: now });

  seedLiveDay(daily, { closed: [day(open, 10), day(open + 9 * minute, 30)] }, now + 1000);
  // The minutes add up to a volume of 2 only, so the larger counted 4 stays.
  expect(daily.current).toMatchObject({ o: 10, h: 30, l: 10, c: 20, v: 4, observedFrom: open });

  // This day has no `observedFrom`, which marks it as history and keeps it from being completed.
  const fromHistory: BarSeries = { closed: [], current: day(open), revision: 0 };
  seedLiveDay(fromHistory, { closed: [day(open, 5)] }, now);
  expect(fromHistory.current).toEqual(day(open));
});

test('the day closes at 17:00 and no day is made in the break or at the weekend', () => {
  const series: BarSeries = { closed: [], indicatorHistory: [], current: day(open), revision: 0 };
  expect(closeLiveDay(series, close - 1)).toBe(false);
  expect(closeLiveDay(series, close)).toBe(true);
  expect([series.closed, series.indicatorHistory, series.current]).toEqual([
    [day(open)],
    [day(open)],
    undefined,
  ]);
  // Friday 17:30 and Saturday 17:00 lie outside trading, so even a price opens no day.
  for (const time of [close + 30 * minute, close + 24 * 60 * minute])
    seedLiveDay(series, { closed: [] }, time, 9);
  expect(series.current).toBeUndefined();
});
