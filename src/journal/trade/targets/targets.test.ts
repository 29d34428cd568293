/*
 * Checks how a typed target is parsed, how well it fits the expected move and the wanted ratio,
 * and how the levels read in French. The fit and text cases share one contract and one long
 * projection, and variants are spread copies, so neither fixture is changed between tests.
 */
import { expect, test } from 'vitest';
import type { Contract } from '../../../feeds/types';
import type { ReadyProjection } from '../types';
import { targetResult } from './target-texts';
import { journalTargetFit, journalUsdPerPoint, targetFrom } from './targets';

// Whitespace is dropped and a comma is a decimal mark, so '1,234' is 1.234; two separators or an
// exponent fail the pattern. Numbers skip the pattern and meet only the bounds above 0 and below
// Infinity.
test.each([
  ['1 250,5', 1250.5],
  ['1,234', 1.234],
  ['.5', 0.5],
  [12, 12],
  ['0', undefined],
  ['-4', undefined],
  ['1e3', undefined],
  ['1,000.5', undefined],
  ['', undefined],
  [Infinity, undefined],
])('a target typed as %j', (typed, value) => {
  expect(targetFrom(typed, 'points')?.value).toBe(value);
  expect(targetFrom(typed, 'ticks')).toBeUndefined();
});

const contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 } as Contract;
/**
 * Distance is 40 and risk 20. Without measured volatility the reference is 10 × √(240,000 /
 * 60,000) = 20 points.
 */
const projection = {
  ready: true,
  side: 1,
  entry: 20_000,
  target: 20_040,
  stop: 19_980,
  atr: 10,
  frameMs: 60_000,
  horizonMs: 4 * 60_000,
  volatility: { available: false, n: 0 },
  basis: {
    manualTarget: { value: 40, unit: 'points' },
    rewardRisk: 2,
    actualRewardRisk: 2,
    rewardRiskMet: true,
  },
} as unknown as ReadyProjection;
/**
 * French number formats group digits with no-break spaces, which would never equal the plain ones
 * typed here.
 */
const plain = (text: string | undefined) => text?.replaceAll(/\s/g, ' ');

test('a target beyond the expected move or below the ratio counts less', () => {
  // Without a policy the ratio stays gross: 25 × 20/40 × 2/2 = 12.5.
  expect(journalTargetFit(projection, contract)).toMatchObject({
    score: 12.5,
    ratio: 2,
    distance: 40,
    reference: 20,
    distant: true,
    belowRatio: false,
    afterCosts: false,
    detail: 'TP choisi à 40 pts · repère ATR sur l’horizon : 20 pts · R/R brut 2:1.',
  });
  // 2 dollars and 4 ticks are 2 points: 38 for 22.
  const costs = journalTargetFit(projection, contract, { commission: 2, slippageTicks: 4 })!;
  // Costs lower only the ratio factor, (38/22) / 2; the distance factor stays 20/40.
  expect([costs.ratio, costs.belowRatio, costs.score]).toEqual([38 / 22, true, 12.5 * (38 / 44)]);
  const quantilesATR = { mfe: { p80: 5 }, mae: {} };
  const measured = { ...projection, volatility: { available: true, n: 60, quantilesATR } };
  // The measured P80 replaces the square root: 5 × 10 = 50 points, beyond the target, so that
  // factor is capped at 1.
  expect(journalTargetFit(measured, contract)).toMatchObject({ reference: 50, empirical: true, score: 25 });
  const automatic = { ...projection, basis: { ...projection.basis, manualTarget: undefined } };
  expect(journalTargetFit(automatic, contract)).toBeUndefined();
});

test('the levels are told with their dollars for the proposed contracts', () => {
  // One point is worth 0.5 / 0.25 = 2 dollars, hence 80 for 40 points.
  expect(plain(targetResult({ projection, quantity: 3, provisionalGrade: 'B-' }, contract))).toBe(
    'Entrée 20 000 · TP 20 040 (40 pts · 0,2 % · 80,00 $ US par contrat · 240,00 $ US pour 3 contrats) · ' +
      'SL 19 980 (20 pts · 0,1 % · 40,00 $ US par contrat · 120,00 $ US pour 3 contrats) · R/R 2:1 · ' +
      'Note technique provisoire B−',
  );
  expect(targetResult({ projection, quantity: 0 }, contract)).toContain(
    'R/R 2:1 · Qté proposée 0, calcul sur 1 contrat',
  );
  expect(journalUsdPerPoint({ ...contract, currency: 'EUR' })).toBeUndefined();
  const refused = {
    ready: false,
    reason: 'Cible trop proche.',
    frame: '1m',
    rewardRiskShortfall: {
      best: 1.2,
      required: 2,
      stopDistance: 20,
      targetDistance: 24,
      stopSource: '',
      targetSource: '',
    },
  } as const;
  expect(targetResult({ projection: refused }, contract)).toBe(
    'Cible trop proche. Stop minimal 20 pts · R/R maximal 1,2:1.',
  );
});
