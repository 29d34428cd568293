import { expect, test } from 'vitest';
import { calendarDay, globexBounds, globexStartAfterClose } from '../market-time/time/clock';
import type { Bar } from '../market-time/types';
import { candleSequenceForFrame, fibonacciForFrame } from './readings/unit-readers';
import { fastAverageEntry } from './trade/entry/fast-average-entry';

/** Trading days or weeks over a change of the clocks: up, back by half, and up again. */
function sessions(count: number, days: number): Bar[] {
  const bars: Bar[] = [];
  let { start } = globexBounds(Date.parse('2026-01-12T15:00Z'));
  let close = 20_000;
  for (let index = 0; index < count; index++) {
    let { end } = globexBounds(start);
    for (let day = 1; day < days; day++) end = globexBounds(globexStartAfterClose(end)).end;
    const step = index % 20 < 13 ? 40 : -50;
    const [o, c] = [close, close + step];
    // The bar that turns has the extreme alone.
    const [above, below] = step > 0 ? [5, 3] : [3, 5];
    const [h, l] = [Math.max(o, c) + above, Math.min(o, c) - below];
    bars.push({ time: start, endTime: end, o, h, l, c, v: 1000 });
    close = c;
    start = globexStartAfterClose(end);
  }
  return bars;
}

test.each([
  ['1d', 1],
  ['week', 5],
])('the market’s rest interrupts no reading of the unit %s', (key, days) => {
  const closed = sessions(72, days);
  // The evening on which the next one opens, two days after a Friday's close.
  const now = globexStartAfterClose(closed.at(-1)!.endTime!) + 60_000;
  const sequence = candleSequenceForFrame(key, { closed }, now, 0.25);
  expect(sequence).toMatchObject({ available: true, count: 6, strength: 'strong' });
  expect(fibonacciForFrame(key, { closed }, now, 0.25)).toMatchObject({ available: true });
  const frameMs = days === 1 ? calendarDay : 7 * calendarDay;
  const price = closed.at(-1)!.c;
  const entry = fastAverageEntry(closed, {
    side: 1,
    strong: true,
    price,
    tickSize: 0.25,
    frameMs,
    asOf: now,
  });
  expect(entry.available).toBe(true);
  const holed = closed.toSpliced(-3, 1);
  expect(candleSequenceForFrame(key, { closed: holed }, now, 0.25).count).toBe(2);
});
