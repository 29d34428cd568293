/*
 * Checks the wording of a session's bias: first the label alone, then the vote count and the lines
 * of details.
 */
import { expect, test } from 'vitest';
import { number } from '../../shell/formats';
import { type SessionAnalysis, sessionTechnicalBias } from './session-bias';

/**
 * Its prices don't matter: the bias just needs a bar to be there.
 */
const bar = { time: 1, o: 1, h: 1, l: 1, c: 1 };
const label = (analysis: SessionAnalysis, partial = false) =>
  sessionTechnicalBias({ bar, ...analysis }, [], 3, partial, {})?.bias;

test('the label tells the side, its strength and whether it can still change', () => {
  expect(label({ direction: 1, strength: 'forte' })).toBe('Haussier fort');
  expect(label({ direction: -1, strength: 'normale' }, true)).toBe('Baissier modéré · provisoire');
  expect(label({ direction: 0 }, true)).toBe('Range / biais partagé · provisoire');
  expect(label({}, true)).toBe('Historique insuffisant');
  expect(sessionTechnicalBias({}, [], 3, false, {})).toBeUndefined();
});

test('only whole votes with a weight are counted, and each reason takes a line', () => {
  // The 0.5 matches no side, and the undefined vote isn't taken for a neutral one.
  const biasVotes = { structure: 1, rsi: 1, sweep: -1, sma: 0.5, fvg: undefined };
  const analysis = { bar, direction: 1, biasVotes, volumeRatio: 1.5, rangeRatio: undefined };
  const reasons = [
    { direction: 1, text: 'Tendance' },
    { direction: -1, text: 'Vagues' },
    { direction: 0, text: 'Calme' },
  ];
  // The weight of 0 drops the vote of `rsi`, which leaves one up and one down. The size of a
  // weight doesn't change the count.
  const weights = { structure: 2, rsi: 0, sweep: 1, sma: 1, fvg: 1 };
  const { reasoning, details } = sessionTechnicalBias(analysis, reasons, 12, false, weights)!;
  expect(reasoning).toBe('1 haussier(s) · 1 baissier(s) · 0 neutre(s)');
  expect(details.split('\n')).toEqual([
    'Historique de cette plage horaire · 12 séance(s) clôturée(s)',
    '↑ Tendance',
    '↓ Vagues',
    '– Calme',
    `Volume ${number(1.5)}×`,
  ]);
});
