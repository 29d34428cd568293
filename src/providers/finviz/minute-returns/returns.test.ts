/*
 * Follows prices from session dates through closed minutes to the changes shown for each stock.
 * The tracker tests always call update before seed, because minutes are ignored until a snapshot
 * has set the session. Expected values come from made-up candles whose close rises by 1 each
 * minute, so a reference price tells which minute was used.
 */
import { expect, test } from 'vitest';
import { inNewYork, minute } from '../../../market-time/time/clock';
import { readFinvizMiniCandles } from '../candles';
import type { FinvizQuoteSnapshot } from '../quotes';
import { completedMinuteBars } from './closed-minutes';
import { createFinvizHeatmapReturns } from './returns';
import { finvizHeatmapSessionDate, historySession } from './session';

const friday = Date.UTC(2026, 2, 6);
const at = (clock: number, seconds = 0) => inNewYork(friday, clock) + seconds * 1000;
const opening = 9 * 60 + 30;
const snapshot = (fetchedAt: number, price: number): FinvizQuoteSnapshot => ({
  source: 'Finviz',
  fetchedAt,
  quotes: [{ symbol: 'AAPL', price }],
});
/**
 * Candle 0 opens at 99 and closes at 100. The endTime of 0 does no harm, as seeding works it out
 * again from time.
 */
const candles = (count: number, start = at(opening)) =>
  Array.from({ length: count }, (_, index) => ({
    time: start + index * minute,
    endTime: 0,
    o: 99 + index,
    c: 100 + index,
  }));

// The cases are one second before the open, the open itself, a Sunday, and the early close at
// 13:00 New York time on the day after Thanksgiving.
test.each([
  ['2026-03-06T14:29:59Z', '2026-03-05', undefined],
  ['2026-03-06T14:30:00Z', '2026-03-06', '2026-03-06'],
  ['2026-03-08T17:00:00Z', '2026-03-06', undefined],
  ['2025-11-28T18:00:00Z', '2025-11-28', undefined],
])('at %s the prices belong to %s', (time, date, open) => {
  expect(historySession(Date.parse(time)).date).toBe(date);
  expect(finvizHeatmapSessionDate(Date.parse(time))).toBe(open);
});

test('closed minutes tell the first changes of the day, from its open', () => {
  const tracker = createFinvizHeatmapReturns();
  tracker.update({ ...snapshot(at(opening + 5, 30), 110), quotes: [] });
  // At 9:35:30 the sixth candle hasn't ended, so the changes end at 9:35. Five minutes back is the
  // open, 99; fifteen would lie before the session.
  const returns = tracker.seed(new Map([['AAPL', candles(6)]])).get('AAPL')!;
  expect(Object.keys(returns)).toEqual(['1', '5']);
  expect(returns[5]).toMatchObject({ referencePrice: 99, historical: true, end: at(opening + 5) });
});

test('a present quote is compared with the minute that ended then, however long ago the minutes were loaded', () => {
  const tracker = createFinvizHeatmapReturns();
  tracker.update(snapshot(at(opening + 5, 30), 110));
  const histories = new Map([['AAPL', candles(5)]]);
  expect(tracker.seed(histories).get('AAPL')![5]).toMatchObject({ referencePrice: 99, changeUsd: 11 });
  // Fifteen minutes before 9:49:59 is 9:34:59, which is cut to 9:34, where the fourth candle
  // closed at 103. No other length finds a price.
  const later = tracker.update(snapshot(at(opening + 19, 59), 130)).get('AAPL')!;
  expect(later).toEqual({ 15: expect.objectContaining({ referencePrice: 103, end: at(opening + 19, 59) }) });
  // Nobody knows the minute after those that were loaded.
  expect(tracker.update(snapshot(at(opening + 21), 130)).get('AAPL')?.[15]).toBeUndefined();
});

test('received quotes replace the minutes when they reach back closely enough', () => {
  const tracker = createFinvizHeatmapReturns();
  const start = at(11 * 60);
  tracker.update(snapshot(start, 100));
  // An older snapshot gets the previous result back, which is still empty.
  expect(tracker.update(snapshot(start - 1, 50)).size).toBe(0);
  // One minute back is 11:00:12, and the sample of 11:00:00 is exactly 12 seconds older, the most
  // that is accepted.
  expect(tracker.update(snapshot(start + minute + 12_000, 110)).get('AAPL')).toMatchObject({
    1: { percent: 10, start },
  });
  // The sample before is 13 seconds too old by now.
  expect(tracker.update(snapshot(start + 2 * minute + 25_000, 120)).size).toBe(0);
  // After the close no change is still running.
  expect(tracker.update(snapshot(at(16 * 60), 120)).size).toBe(0);
});

test('a minute that is told in two ways, or hasn’t ended, is none', () => {
  const [first, second, third] = candles(3);
  // The second minute has closes of 101 and 5 and is dropped; the first is repeated without a
  // difference and stays.
  const rows = [first, second, { ...second, c: 5 }, third, { ...first }];
  const session = historySession(at(opening + 10));
  expect(completedMinuteBars(rows, session, at(opening + 3)).map(({ time }) => time)).toEqual([
    first.time,
    third.time,
  ]);
  expect(completedMinuteBars(rows, session, at(opening + 2, 59))).toHaveLength(1);
});

test('candles of something else, or broken ones, don’t count', () => {
  const answer = {
    ticker: 'AAPL',
    timeframe: 'i1',
    date: [60, 60, 120],
    open: [1, 2, 5],
    high: [3, 3, 4],
    low: [1, 1, 1],
    close: [2, 3, 3],
  };
  const reading = { symbol: 'AAPL', frame: 'i1', now: 1e6 };
  // Of the two candles at 60 the later one counts. The one at 120 drops out because its open of 5
  // lies above its high of 4.
  expect(readFinvizMiniCandles(answer, reading)).toEqual([{ time: 60_000, o: 2, h: 3, l: 1, c: 3 }]);
  for (const wrong of [{ ticker: 'NQ' }, { timeframe: 'd' }, { close: [2] }, { low: [0, 0, 0] }])
    expect(() => readFinvizMiniCandles({ ...answer, ...wrong }, reading)).toThrow('indisponible');
});
