import { expect, test } from 'vitest';
import { nyCashClose } from './cash-calendar';

test('the stock market closes at 16:00, earlier or not at all', () => {
  const closes = {
    '2024-03-28': 960,
    '2024-03-29': undefined, // Good Friday
    '2024-11-28': undefined, // Thanksgiving
    '2024-11-29': 780,
    '2024-12-24': 780,
    '2025-01-09': undefined, // a day of mourning
    '2025-05-26': undefined, // Memorial Day
    '2021-06-18': 960, // Juneteenth was not kept yet
    '2022-06-20': undefined,
    '2026-07-03': undefined, // Independence Day, moved from Saturday
    '2027-12-24': undefined, // Christmas, moved from Saturday
    '2021-12-31': 960, // New Year's Day is not moved back
    '2023-01-02': undefined,
    '2024-03-30': undefined, // a Saturday
  };
  const found = Object.keys(closes).map(date => [date, nyCashClose(date, Date.parse(date))]);
  expect(Object.fromEntries(found)).toEqual(closes);
});
