/*
 * Checks the rolling quotes against minutes whose price tells their age. Each test hands
 * `rollingQuoteCandles` a source and a time, then reads the quotes by unit key. The first calls it
 * twice with the same closed array, so the second call runs on the remembered closed part.
 */
import { expect, test } from 'vitest';
import { calendarDay as day, minute } from '../time/clock';
import type { Bar } from '../types';
import { rollingQuoteCandles } from './quote-candles';

const end = Date.parse('2024-03-12T14:07:00Z');
const minuteBar = (time: number, price: number): Bar => ({
  time,
  o: price,
  h: price + 1,
  l: price - 1,
  c: price,
  v: 1,
});

test('a window runs from its minutes before the current one up to now, and is compared with whole ones only', () => {
  // Three and a half days of minutes, each priced by its distance from the current minute.
  const count = 3.5 * 1440;
  // Index 0 starts 5040 minutes before `end` and the last bar one minute before it, so the bar a
  // day back has index 3600 and opens at 13,600.
  const closed = Array.from({ length: count }, (_, index) =>
    minuteBar(end - (count - index) * minute, 10_000 + index),
  );
  const current = { ...minuteBar(end, 20_000), h: 20_010 };
  const now = end + 30_000;
  const quotes = rollingQuoteCandles({ closed, current }, now);

  const first = 10_000 + 2.5 * 1440;
  const oneDay = quotes.get('last-24h')!;
  expect(oneDay).toMatchObject({ baselineMinimum: 2, partial: false });
  expect(oneDay.current).toMatchObject({
    time: end - day,
    endTime: now + 1,
    o: first,
    l: first - 1,
    h: 20_010,
  });
  expect(oneDay.current).toMatchObject({ hMinute: end, lMinute: end - day, c: 20_000, v: 1441 });
  // 2.5 days lie before the current window: two whole ones count, the cut half day doesn't.
  expect(oneDay.closed.map(({ time, v }) => [time, v])).toEqual([
    [end - 3 * day, 1440],
    [end - 2 * day, 1440],
  ]);
  expect(quotes.get('last-168h')).toMatchObject({ partial: true, closed: [] });

  // The forming minute moves on while the closed part is remembered.
  current.c = 20_005;
  // 1440 closed minutes plus 9. Had the first call folded its live minute into the remembered
  // part, this would give 1450.
  current.v = 9;
  expect(rollingQuoteCandles({ closed, current }, now).get('last-24h')!.current).toMatchObject({
    c: 20_005,
    v: 1449,
  });
});

test('without minutes there is no quote', () => {
  expect(rollingQuoteCandles(undefined, end).size).toBe(0);
  expect(rollingQuoteCandles({ closed: [] }, end).size).toBe(0);
  expect(rollingQuoteCandles({ closed: [minuteBar(end - 9 * day, 5)] }, end).size).toBe(0);
  // 36 hours back is inside the two longer windows but before the 24-hour one.
  expect([...rollingQuoteCandles({ closed: [minuteBar(end - 1.5 * day, 5)] }, end).keys()]).toEqual([
    'last-168h',
    'last-48h',
  ]);
});
