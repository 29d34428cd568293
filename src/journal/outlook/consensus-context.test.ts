/*
 * Checks how a plan's units are completed with reference units and how many of those share the
 * selected unit's direction. One plan serves three calls: a selected unit that the plan holds, one
 * that has to be read, and no selection. A reference without a reading keeps an undefined
 * direction.
 */
import { expect, test } from 'vitest';
import type { ConsensusUnit, JournalRow } from '../types';
import { journalConsensusContext } from './consensus-context';

const row = (key: string, direction?: number): JournalRow => ({ key, label: key, levels: [], direction });
const unit = (key: string, direction?: number): ConsensusUnit => ({
  key,
  label: key,
  baseWeight: 10,
  weight: 10,
  effective: 0.1,
  direction,
  row: row(key, direction),
});

test('completes a plan with the reference units and counts those that go along', () => {
  const units = [unit('15m', 1), unit('1d', -1), unit('last-4h')];
  const readings: Record<string, JournalRow> = { 'last-4h': row('last-4h', 1), 'last-2h': row('last-2h', 1) };
  const plan = { consensus: { units, available: 2 } };
  const context = journalConsensusContext(plan, '15m', key => readings[key]);
  expect(context.timeframes.map(({ label, direction }) => [label, direction])).toEqual([
    ['Daily', -1],
    ['4 h', 1],
    ['2 h', 1],
    ['1 h', undefined],
    ['15 min', 1],
  ]);
  // Without 15m four references remain: 1d at -1, last-4h and last-2h at 1, last-1h unread. Two
  // match, and a majority of four is floor(4 / 2) + 1 = 3.
  expect(context.confluence).toMatchObject({ aligned: 2, total: 4, required: 3 });
  expect(context.units.map(({ key, label, effective }) => [key, label, effective])).toEqual([
    ['15m', '15m', 0.1],
    ['1d', '1 j', 0.1],
    ['last-4h', 'last-4h', 0.1],
    ['last-2h', '2 h continu', 0],
    ['last-1h', '1 h continu', 0],
  ]);

  // Selecting a reference adds no fifth unit, and it doesn't count itself: of the other three only
  // last-4h goes up.
  const own = journalConsensusContext(plan, 'last-2h', key => readings[key]);
  expect(own.timeframes).toHaveLength(4);
  expect(own.confluence).toMatchObject({ direction: 1, aligned: 1, total: 3, required: 2 });
  expect(journalConsensusContext(plan, undefined, () => undefined).confluence).toBeUndefined();
});
