/*
 * Checks ISO weeks around New Year and the places of trailing windows.
 */
import { expect, test } from 'vitest';
import { calendarParts, trailingWindows } from './calendar';

test.each([
  ['2021-01-03', { weekday: 0, yearWeek: 53, isoYear: 2020 }],
  ['2024-12-30', { weekday: 1, yearWeek: 1, isoYear: 2025 }],
  ['2024-03-31', { monthWeek: 5, month: 3 }],
])('the calendar parts of %s', (date, parts) => expect(calendarParts(date)).toMatchObject(parts));

test('a window exists only where the dates reach back far enough', () => {
  const dates = ['2024-02-16', '2024-03-01', '2024-03-14', '2024-03-15', '2024-03-31'];
  // The month ending on 03-15 begins on 02-16, the first date; for 03-14 it would begin earlier,
  // so that date has no window.
  expect(trailingWindows(dates, { months: 1 }).join(' ')).toBe('0,3 1,4');
  expect(trailingWindows(dates, { sessions: 4 }).join(' ')).toBe('0,3 1,4');
  expect(trailingWindows(dates, { sessions: 10 })).toEqual([]);
});
