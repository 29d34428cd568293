/*
 * Checks which trades pass a filter, with exits close to the turn of a day, week or year.
 */
import { expect, test } from 'vitest';
import type { BacktestTrade } from '../run/types';
import { filterTrades } from './exit-filter';

/**
 * The third is already in 2026 by UTC; the second, a Monday, opens the ISO week whose Thursday is
 * 1 January 2026.
 */
const exits = [
  '2025-12-28T20:00-05:00',
  '2025-12-29T00:30-05:00',
  '2025-12-31T21:00-05:00',
  '2026-01-02T00:10-05:00',
];
const trades = exits.map((time, exitIndex) => ({ exitTime: Date.parse(time), exitIndex }) as BacktestTrade);

test.each([
  [{ week: '2025-W52' }, [0]],
  [{ week: '2026-W01' }, [1, 2, 3]],
  [{ year: '2025' }, [0, 1, 2]],
  [{ day: '0' }, [0]],
  [{ hour: '0', month: '2026-01' }, [3]],
])('exits are filtered on the New York calendar: %o', (asked, kept) => {
  const filter = { hour: '', day: '', week: '', month: '', year: '', ...asked };
  expect(filterTrades(trades, filter).map(({ exitIndex }) => exitIndex)).toEqual(kept);
});
