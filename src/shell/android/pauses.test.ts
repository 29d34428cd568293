/*
 * Checks when a late look at the clock counts as a pause, and the French sentence made from
 * pauses, with fixed times throughout.
 */
import { expect, test } from 'vitest';
import { createPauseWatch, describePauses } from './pauses';

/**
 * 10:31 in New York, which is still five hours behind UTC on this date.
 */
const start = Date.parse('2026-03-06T15:31:00Z');

test('only a page that stood still has paused', () => {
  const look = createPauseWatch(start);
  expect(look(start + 9000)).toBeUndefined();
  // 20 s after the start, but 11 s after the last look, so below the limit of 15 s.
  expect(look(start + 20_000)).toBeUndefined();
  expect(look(start + 80_000)).toEqual({ from: start + 20_000, to: start + 80_000 });
  expect(look(start + 81_000)).toBeUndefined();
});

test('the trader reads when nothing was watched', () => {
  const pause = (minute: number) => ({ from: start + minute * 60_000, to: start + minute * 60_000 + 30_000 });
  expect(describePauses([pause(0), pause(4)])).toBe(
    'L’application était en veille de 10:31:00 à 10:31:30, puis de 10:35:00 à 10:35:30 (New York). Aucune alerte ni aucun TP/SL local n’a été surveillé pendant ce temps.',
  );
  const closed = { from: start - 86_400_000, to: start, isClosed: true };
  expect(describePauses([closed])).toMatch(
    /^L’application était fermée du 5 mars 10:31 au 6 mars 10:31 \(New York\)\./,
  );
  // More than three pauses merge into one stretch: from minute 0 to the end of the last, 6 min 30
  // s later.
  const several = [0, 2, 4, 6].map(pause);
  expect(describePauses(several)).toContain('veille 4 fois entre 10:31:00 et 10:37:30');
  expect(describePauses([closed, ...several])).toContain('5 fois entre le 5 mars 10:31 et le 6 mars 10:37');
});
