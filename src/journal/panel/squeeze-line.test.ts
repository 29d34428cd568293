/*
 * Reads the squeeze line from a pass of the test journal, with the minutes held in a variable that
 * the test changes between calls.
 */
import { expect, test } from 'vitest';
import { testJournal, testMarket } from '../pass/market.fixture';
import { createSqueezeLine } from './squeeze-line';

const now = Date.parse('2026-03-05T10:37:20-05:00');

test('the calm of the market is told for the minutes and the move that were asked for, and for no side', () => {
  const market = testMarket(now);
  const { journal, run } = testJournal(() => market);
  run();
  const pass = journal.latest(market, now)!;
  let minutes: number | undefined = 5;
  const read = createSqueezeLine(() => minutes);
  const line = read(pass)!;
  expect([line.key, line.direction]).toEqual(['squeeze-risk', 0]);
  expect(line.text).toContain('horizon 5 min');
  // The pass stays the same, so a new text proves that the minutes are asked for at each call and
  // not kept.
  minutes = undefined;
  expect(read(pass)!.text).toContain('sélectionne une unité temporelle');
  // A changed copy leaves the shared pass as it was.
  const off = { ...pass, market: { ...pass.market, choices: { ...pass.market.choices, squeeze: false } } };
  expect(read(off)).toBeUndefined();
});
