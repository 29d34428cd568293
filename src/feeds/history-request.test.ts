/*
 * Pins the window and bar limit that `refreshRequest` derives from a unit, the last load and a
 * fixed `now`.
 */
import { expect, test } from 'vitest';
import { calendarDay as day, minute } from '../market-time/time/clock';
import { frames } from '../market-time/time/frames';
import { refreshRequest } from './history-request';

const now = Date.UTC(2026, 2, 6, 15);
const frameOf = (key: string) => frames.find(frame => frame.key === key)!;

// For 1h, 420 bars × 60 minutes × 2.25 / 1440 is 39.4, rounded up to 40, plus 5 gives 45 days. For
// 1m the sum is only 6, so the minimum of 8 applies.
test.each([
  ['1m', 8, 4500],
  ['5m', 9, 640],
  ['15m', 15, 640],
  ['30m', 25, 420],
  ['1h', 45, 420],
  ['2h', 84, 420],
  ['4h', 163, 420],
  ['1d', 950, 640],
])(
  '%s is read whole over %i days at first and after six of its bars, else its newest bars',
  (key, days, limit) => {
    const frame = frameOf(key);
    const whole = { limit, startTime: new Date(now - days * day).toISOString(), includePartialBar: true };
    const since = (bars: number) => now - bars * frame.minutes! * minute;
    expect(refreshRequest(frame, undefined, now)).toMatchObject(whole);
    // One millisecond beyond six bars already asks for everything; exactly six still counts as a
    // short pause.
    expect(refreshRequest(frame, since(6) - 1, now)).toMatchObject(whole);
    expect(refreshRequest(frame, since(6), now)).toMatchObject({
      limit: 8,
      startTime: new Date(now - 7 * day).toISOString(),
    });
  },
);

test('second units are read from two bars before the last load', () => {
  const request = refreshRequest(frameOf('30s'), now - 15_000, now);
  expect(request).toMatchObject({ unit: 1, unitNumber: 30, limit: 640, includePartialBar: false });
  // Two bars of 30 s before a load 15 s ago make 75 s.
  expect(Date.parse(request.startTime)).toBe(now - 75_000);
});
