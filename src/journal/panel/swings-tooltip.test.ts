/*
 * Holds the number of candles written in the page's markup to the constant that the reading uses.
 */
import { expect, test } from 'vitest';
import { swingBreakLookback } from '../readings/swing-breaks';
import markup from './dom.html?raw';

test('the tooltip of the swings names as many candles as the reading compares', () => {
  const line = markup.match(/<[^>]*id="market-outlook-swings"[^>]*>/)![0];
  expect(line).toContain(`title="Comparaison avec les ${swingBreakLookback} bougies`);
});
