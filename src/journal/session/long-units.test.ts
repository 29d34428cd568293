/*
 * Checks when a long unit counts as whole and which of its bars are kept. Months and fortnights
 * are judged by how far back the daily bars reach, continuous weeks by their number of sessions.
 * Bars later than the time read must disappear.
 */
import { expect, test } from 'vitest';
import { journalLongSource } from './long-units';

const at = (text: string) => Date.parse(text);
const bar = (text: string, more = {}) => ({ time: at(text), o: 1, h: 1, l: 1, c: 1, ...more });

// August 2026 begins on a Saturday, July on a Wednesday.
test.each([
  ['month', '2026-08-05T10:00-04:00', '2026-08-02T18:00-04:00'],
  ['month', '2026-07-15T10:00-04:00', '2026-06-30T18:00-04:00'],
  ['month', '2026-06-30T19:00-04:00', '2026-06-30T18:00-04:00'],
  ['two-weeks', '2026-01-17T12:00-05:00', '2026-01-04T18:00-05:00'],
])('the %s of %s is whole when the days reach back to %s', (key, clock, start) => {
  const now = at(clock);
  // Gives the incomplete flag and whether the current bar was kept, for a given oldest day and
  // last update.
  const read = (oldest: number, lastTime = now) => {
    const current = { ...bar(start), lastTime };
    const daily = { closed: [{ ...bar(start), time: oldest }] };
    const { incomplete, current: kept } = journalLongSource(key, { closed: [], current }, daily, now);
    return [incomplete, kept !== undefined];
  };
  expect(read(at(start))).toEqual([false, true]);
  // One day missing at the start makes the unit incomplete, but its current bar stays.
  expect(read(at(start) + 86_400_000)).toEqual([true, true]);
  // A bar last updated before the period began belongs to an earlier one and is dropped.
  expect(read(at(start), at(start) - 1)).toEqual([true, false]);
});

test('two continuous weeks need ten sessions, and nothing comes from the future', () => {
  const now = at('2026-01-09T12:00-05:00');
  const closed = [bar('2025-12-01'), bar('2025-12-15')].map(b => ({ ...b, endTime: b.time + 1000 }));
  const read = (count: number, until = now) => {
    const source = { closed, current: bar('2025-12-28', { count }) };
    return journalLongSource('last-2-weeks', source, undefined, until);
  };
  expect([read(9).incomplete, read(10).incomplete]).toEqual([true, false]);
  // Analyses are remembered by the list.
  expect(read(10).closed).toBe(closed);
  // On 10 December the bar of the 15th and the current one of the 28th still lie ahead, so only
  // the first closed bar remains.
  expect(read(10, at('2025-12-10'))).toMatchObject({
    closed: [closed[0]],
    incomplete: true,
    current: undefined,
  });
  const source = { closed };
  // A plain week comes back as the very same object, not a copy.
  expect(journalLongSource('week', source, undefined, now)).toBe(source);
});
