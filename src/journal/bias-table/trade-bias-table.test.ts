/*
 * Tests the rules behind the table of allowed biases: how a stored selection is cleaned up,
 * whether it can signal a side, and why it refuses an entry.
 */
import { expect, test } from 'vitest';
import {
  normalizeTradeBiasSelection,
  supportsTradeBiasSignal,
  tradeBiasSelectionRestriction,
} from './trade-bias-table';

test('a stored selection keeps known states once, in the order of the horizons', () => {
  const stored = {
    '1h': ['mixed'],
    '5m': ['bull-strong', 'bull-strong', 'up'],
    '4h': [],
    '3m': ['mixed'],
    '1m': 'mixed',
  };
  // Entries are compared because equality of objects ignores the order of keys. The unknown state,
  // the repeated one, the empty list, the unknown horizon and the value that is no list have gone.
  expect(Object.entries(normalizeTradeBiasSelection(stored))).toEqual([
    ['5m', ['bull-strong']],
    ['1h', ['mixed']],
  ]);
});

// A purchase needs one bullish horizon, and each other one must allow a bullish or mixed state.
test.each([
  [{}, false],
  [{ '5m': ['mixed'] }, false],
  [{ '5m': ['mixed'], '1h': ['bull-weak'] }, true],
  [{ '5m': ['bear-weak'], '1h': ['bull-weak'] }, false],
])('%j can signal a purchase: %s', (selection, expected) => {
  expect(supportsTradeBiasSignal(selection, 'buy')).toBe(expected);
});

test.each([
  [{ direction: 1, strength: 'faible' }, true, undefined],
  [{ direction: 1, strength: 'strong' }, false, 'Biais 5 min · Haussier fort. Les cases'],
  [{ direction: -1, strength: 'weak' }, false, undefined],
  [{ direction: -1, strength: 'weak' }, true, 'Biais 5 min · Baissier faible. Les cases'],
  [{ direction: 0 }, true, 'au moins un horizon directionnel aligné'],
  [{ direction: 1 }, false, 'Biais 5 min indisponible'],
])('a purchase on %j, directional %s', (bias, directional, message) => {
  // A weak bearish bias is ticked for 5 min, so it passes until `directional` asks for the side.
  const selection = { '5m': ['bull-weak', 'mixed', 'bear-weak'], '1h': ['mixed'] };
  const biasFor = (horizon: string) => (horizon === '5m' ? bias : { direction: 0 });
  expect(tradeBiasSelectionRestriction(selection, 'buy', biasFor, { directional })?.message).toEqual(
    message && expect.stringContaining(message),
  );
});
