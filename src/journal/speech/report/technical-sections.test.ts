/*
 * Checks that levelsSection names the closest tested level on either side, with its price and
 * count.
 */
import { expect, test } from 'vitest';
import type { JournalRow } from '../../types';
import { levelsSection } from './technical-sections';

test('the nearest support and resistance are named with their tests', () => {
  const levels = [
    { field: 'l', price: 90, count: 3 },
    { field: 'l', price: 95, count: 2 },
    { field: 'h', price: 105, count: 4 },
  ];
  // The reference of 100 replaces a bar. Lows lie 10 and 5 away, so 95 wins.
  const row = { key: '5m', label: '5 min', reference: 100, priceLevels: { levels } } as unknown as JournalRow;
  expect(levelsSection(row)?.text).toBe('Support testé à 95, 2 tests. Résistance testée à 105, 4 tests.');
});
