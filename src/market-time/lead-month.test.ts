/*
 * Checks that the futures month rolls at 18:00 on a Sunday: March 2026 has its third Friday on the
 * 20th, so Monday the 16th begins trading on the 15th.
 */
import { expect, test } from 'vitest';
import { inNewYork } from './clock';
import { leadIndexMonth } from './lead-month';

test.each([
  ['2026-03-15', 17 * 60 + 59, '202603'],
  ['2026-03-15', 18 * 60, '202606'],
  ['2026-12-13', 12 * 60, '202612'],
  ['2026-12-13', 18 * 60, '202703'],
  ['2026-02-02', 10 * 60, '202603'],
])('on %s at minute %i the index futures trade %s', (date, minute, month) => {
  expect(leadIndexMonth(inNewYork(Date.parse(date), minute))).toBe(month);
});
