/*
 * Checks the text of the countdown for candles that end by the clock, by their own session or by a
 * number of trades. Candle starts and current times are built as New York times, so the expected
 * texts follow from the trading hours there.
 */
import { expect, test } from 'vitest';
import { frames } from '../market-time/time/frames';
import { countdownLabel } from './countdown';

/** A New York winter time of the week from Sunday 2025-01-05 on. */
const newYork = (day: number, clock: string) =>
  Date.parse(`2025-01-${String(day).padStart(2, '0')}T${clock}-05:00`);
const [sunday, monday, friday, saturday] = [5, 6, 10, 11];

// The 4h candle from 14:00 has one hour left at 16:00, since the day ends at 17:00 and not at
// 18:00. With 0.8 seconds left the text is still 00:01, as parts of a second round up. A daily
// candle from Sunday 18:00 runs 23 hours; by Monday 18:30 it belongs to a past day and gets a
// dash.
test.each([
  { unit: '5m', start: [monday, '14:35:00'], now: [monday, '14:37:30'], text: '02:30' },
  { unit: '5m', start: [monday, '14:35:00'], now: [monday, '14:39:59.200'], text: '00:01' },
  { unit: '5m', start: [monday, '14:35:00'], now: [monday, '14:40:00'], text: 'Clôture · attente' },
  { unit: '5m', start: [monday, '14:35:00'], now: [monday, '14:34:59'], text: '—' },
  { unit: '4h', start: [monday, '14:00:00'], now: [monday, '16:00:00'], text: '01:00:00' },
  { unit: '1d', start: [sunday, '18:00:00'], now: [sunday, '18:00:00'], text: '23:00:00' },
  { unit: '1d', start: [sunday, '18:00:00'], now: [monday, '18:30:00'], text: '—' },
  { unit: '1d', start: [monday, '18:00:00'], now: [monday, '18:30:00'], text: '22:30:00' },
  { unit: '1m', start: [monday, '16:59:00'], now: [monday, '17:30:00'], text: 'Hors séance' },
  { unit: '1m', start: [friday, '16:59:00'], now: [friday, '17:00:00'], text: 'Hors séance' },
  { unit: '1m', start: [friday, '16:59:00'], now: [saturday, '12:00:00'], text: 'Hors séance' },
  { unit: '1m', start: [friday, '16:59:00'], now: [12, '17:59:59'], text: 'Hors séance' },
] as { unit: string; start: [number, string]; now: [number, string]; text: string }[])(
  '$unit candle of $start at $now: $text',
  ({ unit, start, now, text }) => {
    const frame = frames.find(({ key }) => key === unit)!;
    expect(countdownLabel(frame, { time: newYork(...start) }, newYork(...now))).toBe(text);
  },
);

test('the candle of a stock closes with its own session', () => {
  const bar = { time: newYork(monday, '09:30:00'), endTime: newYork(monday, '16:00:00') };
  expect(countdownLabel({ key: '1d', minutes: 1440 }, bar, newYork(monday, '15:00:00'))).toBe('01:00:00');
  // `endTime` outranks the length of the unit: 60 minutes would end at 16:30 and leave 45:00, but
  // the session ends at 16:00.
  const lastHour = { time: newYork(monday, '15:30:00'), endTime: newYork(monday, '16:00:00') };
  expect(countdownLabel({ key: '1h', minutes: 60 }, lastHour, newYork(monday, '15:45:00'))).toBe('15:00');
});

test('a 100-tick candle counts trades at any hour', () => {
  // Without a count there is no bar at all, and the full 100 ticks are left.
  const label = (count?: number) =>
    countdownLabel({ key: 'tick' }, count === undefined ? undefined : { time: 0, count }, 0);
  expect([label(), label(98), label(99), label(100)]).toEqual([
    '100 ticks restants',
    '2 ticks restants',
    '1 tick restant',
    '0 tick restant',
  ]);
});
