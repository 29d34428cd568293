/*
 * Checks which stock bar holds a given time, in regular and in extended hours. Times go in as a
 * New York date and clock, and the spans that come back are turned into minutes of the New York
 * day, so 570 stands for 09:30 and no row depends on the UTC offset.
 */
import { expect, test } from 'vitest';
import type { Span } from '../types';
import { inNewYork, sessionClock } from './clock';
import { type EquityHours, ibkrEquityBounds, ibkrEquityExtendedBounds } from './equity-bounds';

const at = (date: string, hours: number, minutes = 0) => inNewYork(Date.parse(date), hours * 60 + minutes);
/**
 * For "1d" the lookup gives undefined minutes, which is enough because a day's bar is the whole
 * session and its length is never read.
 */
const unit = (key: string) => ({ key, minutes: { '1h': 60, '4h': 240 }[key] });
/** A span as clock minutes of its New York day. */
const minutes = (span?: Span) => span && [span.start, span.end].map(time => sessionClock(time).minute);

// At 14:00 the 4h row is 270 minutes past 570, so one full bar has passed: it starts at 810, and
// the close cuts its end from 1050 to 960.
test.each<[string, string, number, EquityHours, number[] | undefined]>([
  ['the last hour ends at the close', '1h', at('2026-03-05', 15, 45), {}, [930, 960]],
  ['bars count from the open', '4h', at('2026-03-05', 14), {}, [810, 960]],
  ['the close itself is outside', '1h', at('2026-03-05', 16), {}, undefined],
  ['a Saturday', '1h', at('2026-03-07', 11), {}, undefined],
  ['a short day', '1d', at('2026-03-05', 11), { regularHours: { 20260305: [[540, 780]] } }, [570, 780]],
  [
    'after a short day',
    '1h',
    at('2026-03-05', 13, 30),
    { regularHours: { 20260305: [[570, 780]] } },
    undefined,
  ],
])('regular hours: %s', (_, key, time, { regularHours }, expected) => {
  expect(minutes(ibkrEquityBounds(unit(key), time, regularHours))).toEqual(expected);
});

// Without listed hours the day ends 240 minutes after the cash close: 780 + 240 = 1020.
test.each<[string, string, number, EquityHours, number[] | undefined]>([
  ['a weekday', '1d', at('2026-03-05', 11), {}, [240, 1200]],
  ['hours count from the pre-market', '1h', at('2026-03-05', 9, 40), {}, [540, 600]],
  ['a day that closes at 13:00', '1d', at('2026-11-27', 11), {}, [240, 1020]],
  ['a holiday', '1h', at('2026-12-25', 11), {}, undefined],
  [
    'a day that the relay says is closed',
    '1h',
    at('2026-03-05', 10),
    { regularHours: { 20260305: [] } },
    undefined,
  ],
])('extended hours: %s', (_, key, time, hours, expected) => {
  expect(minutes(ibkrEquityExtendedBounds(unit(key), time, hours))).toEqual(expected);
});

test('a day with a pause names its sessions', () => {
  const extendedHours = {
    20260305: [
      [600, 700],
      [240, 400],
      [400, 500],
    ],
  };
  // The list is out of order on purpose: sorting lets 240–400 and 400–500 join, while the gap
  // before 600 stays.
  const day = ibkrEquityExtendedBounds(unit('1d'), at('2026-03-05', 5), { extendedHours });
  expect(day?.intervals?.map(minutes)).toEqual([
    [240, 500],
    [600, 700],
  ]);
});
