/*
 * Checks which gaps between futures bars count as rest of the market, and when trading resumes
 * after a bar's end. Both functions start from the opening after that end and step over days of
 * rest, so the rows pair ends and openings around breaks, weekends and holidays.
 */
import { expect, test } from 'vitest';
import { inNewYork } from './clock';
import { followsGlobexBreak, globexStartAfterRest } from './globex-rest';

/** The time of a New York clock such as "2026-03-06 17:00". */
function at(text: string): number {
  // A date alone parses as 00:00 UTC, the form of date that the New York conversion takes.
  const [date, clock] = text.split(' ');
  const [hours, minutes] = clock.split(':').map(Number);
  return inNewYork(Date.parse(date), 60 * hours + minutes);
}

// The start must equal an opening exactly. From 2026-12-24 13:15 the first opening is 18:00 that
// evening, which belongs to the 25th, a day of rest, so the next is the 27th at 18:00. The 27th
// opens an ordinary Monday, so the walk stops there and a start on the 28th fails.
test.each([
  ['the daily break', '2026-03-05 17:00', '2026-03-05 18:00', true],
  ['an early end of an ordinary day', '2026-03-05 16:55', '2026-03-05 18:00', false],
  ['a late start', '2026-03-05 17:00', '2026-03-05 18:01', false],
  ['a weekend, over a change of the clocks', '2026-03-06 17:00', '2026-03-08 18:00', true],
  ['an ordinary day without trading', '2026-03-04 17:00', '2026-03-05 18:00', false],
  ['New Year’s Day', '2025-12-31 17:00', '2026-01-01 18:00', true],
  ['Good Friday and the weekend', '2026-04-02 17:00', '2026-04-05 18:00', true],
  ['a Good Friday that traded: its evening before', '2023-04-06 17:00', '2023-04-06 18:00', true],
  ['a Good Friday that traded: its end at 09:15', '2023-04-07 09:15', '2023-04-09 18:00', true],
  ['a hole on such a morning', '2023-04-07 09:10', '2023-04-09 18:00', false],
  ['Christmas, from Christmas Eve at 13:15 on', '2026-12-24 13:15', '2026-12-27 18:00', true],
  ['Christmas and the Monday after it', '2026-12-24 17:00', '2026-12-28 18:00', false],
  ['a Christmas that is kept on the Monday', '2022-12-23 17:00', '2022-12-26 18:00', true],
  ['the afternoon of a shortened holiday', '2026-01-19 13:00', '2026-01-19 18:00', true],
  ['a hole before that afternoon', '2026-01-19 12:55', '2026-01-19 18:00', false],
  ['a shortened holiday without any trading', '2026-01-16 17:00', '2026-01-19 18:00', false],
])('%s', (_, end, start, isRest) => {
  expect(followsGlobexBreak(at(end), at(start))).toBe(isRest);
});

test('trading goes on after the last day of rest, and at once where there is none', () => {
  expect(globexStartAfterRest(at('2026-12-24 17:00'))).toBe(at('2026-12-27 18:00'));
  expect(globexStartAfterRest(at('2026-01-19 13:00'))).toBe(at('2026-01-19 18:00'));
  // An ordinary day isn't over before 17:00, so an end at 13:00 has no opening after it.
  expect(globexStartAfterRest(at('2026-01-20 13:00'))).toBeUndefined();
});
