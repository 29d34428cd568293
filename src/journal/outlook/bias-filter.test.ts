/*
 * Runs account settings and an order side through the bias filter and checks the rules or the
 * decision that come out. Hand-made plans, looked up by horizon, stand for the biases, so the
 * cases differ only in settings, side and plans. A decision is matched on the listed fields alone,
 * and a case without one expects undefined, which means no objection.
 */
import { expect, test, vi } from 'vitest';
import type { JournalPlan } from '../types';
import { commentaryBiasDecision, commentaryRiskRules, configuredCommentaryRiskRules } from './bias-filter';

const bearish: JournalPlan = { label: 'Baissier modéré', direction: -1, strength: 'normal' };
const range: JournalPlan = { label: 'Range / biais partagé', direction: 0 };
/**
 * Without a direction it counts as missing, yet its label still becomes the reason in the message.
 */
const unread: JournalPlan = { label: 'Historique insuffisant' };

test('reads the rules from old and new settings', () => {
  // The result follows the fixed order weak, normal, strong and drops "other". A bare string
  // instead of a list, as for "1h", gives no rule, and neither does "general".
  const stored = { biasStrengths: { '5m': ['strong', 'weak', 'other'], '1h': 'strong', general: ['weak'] } };
  const rules = [{ horizon: '5m', strengths: ['weak', 'strong'] }];
  expect(configuredCommentaryRiskRules(stored)).toEqual(rules);
  expect(commentaryRiskRules({ ...stored, biasProtectionEnabled: false })).toEqual([]);
  expect(commentaryRiskRules({ biasHorizon: '15m' })).toHaveLength(1);
  // An empty biasStrengths is still present, so biasHorizon is not consulted.
  expect(commentaryRiskRules({ biasStrengths: {}, biasHorizon: '15m' })).toEqual([]);
});

const all = ['weak', 'normal', 'strong'];
const rules = { biasStrengths: { '1h': all, '4h': all } };
/**
 * Without this action a conflict blocks; with it, a conflict only warns as long as both horizons
 * can be read.
 */
const warning = { ...rules, biasProtectionAction: 'warn' };

test.each([
  ['a side that agrees', rules, 'sell', { '1h': bearish, '4h': bearish }, undefined],
  ['a range', rules, 'buy', { '1h': range, '4h': range }, undefined],
  [
    'both against it',
    rules,
    'buy',
    { '1h': bearish, '4h': bearish },
    {
      mode: 'block',
      code: 'opposite',
      signature: '1h:-1:normal|4h:-1:normal',
      message:
        'Achat bloqué · filtre de biais du compte · horizon 1 h. Biais baissier modéré. L’entrée irait à contre-biais.',
    },
  ],
  [
    'a warning',
    warning,
    'buy',
    { '1h': bearish, '4h': range },
    {
      mode: 'warn',
      message:
        'filtre de biais du compte · horizon 1 h. Biais baissier modéré. L’entrée irait à contre-biais.',
    },
  ],
  [
    'a warning with an unknown horizon',
    warning,
    'buy',
    { '1h': bearish, '4h': unread },
    { mode: 'block', message: expect.stringMatching(/ Au moins un horizon sélectionné est indisponible\.$/) },
  ],
  [
    'nothing known',
    warning,
    'sell',
    { '1h': unread, '4h': range },
    { mode: 'block', code: 'unavailable', message: expect.stringMatching(/1 h\. Historique insuffisant\.$/) },
  ],
] as const)('an order against %s', (_, config, side, biases, decision) => {
  const answer = commentaryBiasDecision(config, side, horizon => biases[horizon as '1h']);
  if (decision) expect(answer).toMatchObject(decision);
  else expect(answer).toBeUndefined();
});

test('an error or a missing quote never lets an order through', () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const failing = () => {
    throw new Error('no data');
  };
  // Either reader leaves the bias undefined, so 1h, the first rule, is reported with the fallback
  // text, and "warn" can't soften it.
  for (const reader of [failing, undefined])
    expect(commentaryBiasDecision(warning, 'buy', reader)).toMatchObject({
      mode: 'block',
      code: 'unavailable',
      message: 'Achat bloqué · filtre de biais du compte · horizon 1 h. Cotation récente indisponible.',
    });
});
