/*
 * Checks, with New York wall clock texts on both sides, that openMoment leaves a trading time
 * alone and moves the others back into stock market hours.
 */
import { expect, test } from 'vitest';
import { newYorkTime, openMoment } from './clock';

// An expected 09:35 is five minutes past the 09:30 opening.
test.each([
  ['an open market is played as it is', '2026-03-06T03:10', '2026-03-06T03:10'],
  ['the break meets the same day', '2026-03-06T17:30', '2026-03-06T09:35'],
  ['a Saturday meets the Friday, at the same hour', '2026-03-07T11:20', '2026-03-06T11:20'],
  ['Christmas meets the day before it', '2026-12-25T11:20', '2026-12-24T11:20'],
  ['an early close meets the same day', '2026-11-27T14:00', '2026-11-27T09:35'],
  ['a shortened day is over at 13:00', '2026-12-26T14:00', '2026-12-24T09:35'],
  ['the evening before a holiday meets the last week', '2026-01-18T19:00', '2026-01-16T09:35'],
])('%s', (_, now, played) => {
  expect(openMoment(newYorkTime(now))).toBe(newYorkTime(played));
});
