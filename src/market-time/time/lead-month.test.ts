/*
 * Checks the contract month on both sides of each roll, which takes effect at 18:00 the evening
 * before, when the trading day begins.
 */
import { expect, test } from 'vitest';
import { inNewYork } from './clock';
import { leadIndexMonth, leadOilMonth } from './lead-month';

test.each([
  ['2026-03-15', 17 * 60 + 59, '202603'],
  ['2026-03-15', 18 * 60, '202606'],
  ['2026-12-13', 12 * 60, '202612'],
  ['2026-12-13', 18 * 60, '202703'],
  ['2026-02-02', 10 * 60, '202603'],
])('on %s at minute %i the index futures trade %s', (date, minute, month) => {
  expect(leadIndexMonth(inNewYork(Date.parse(date), minute))).toBe(month);
});

// 25 May 2025 is a Sunday, so five weekdays are counted back instead of four, and the roll falls
// on the 19th.
test.each([
  ['2025-03-18', 12 * 60, '202504'],
  ['2025-03-18', 18 * 60, '202505'],
  ['2025-05-16', 12 * 60, '202506'],
  ['2025-05-19', 12 * 60, '202507'],
  ['2025-12-30', 12 * 60, '202602'],
])('on %s at minute %i crude oil trades %s', (date, minute, month) => {
  expect(leadOilMonth(inNewYork(Date.parse(date), minute))).toBe(month);
});
