/*
 * Checks the sizing report from the odds of a trade to the number of contracts an account may
 * take. One long idea with good evidence runs through most of the tests, and a helper replaces
 * single inputs, so a changed grade or quantity comes from that one change. The account tests go
 * on from there: the grade scales the budget, the budget is divided by the risk of a contract, and
 * limits of the account cut the result. Wanted and executable quantity are checked apart, since a
 * size may be shown that must not be traded.
 */
import { expect, test } from 'vitest';
import type { OutcomeCohort } from '../../recognition/archive/types';
import type { TradeIdea } from '../trade/types';
import { objectiveSizingGrade, technicalSizingGrade } from './provisional-grade';
import { assessPositionSizing } from './report';
import { positionSizingSettings } from './settings';
import { evaluateTradeProbability, probabilitySummary } from './trade-probability';
import type { QualityEvidence, SizingAccount, SizingInput, SizingSettings } from './types';

/**
 * Ten points to the stop and twenty to the target, held for 30 minutes.
 */
const idea: TradeIdea = { side: 1, entry: 200, stop: 190, target: 220, durationMs: 1_800_000 };
const contract = { id: '1', name: 'MNQZ5', tickSize: 0.25, tickValue: 0.5 };

/**
 * Every case is entered and ends at the target or the stop, so `target` of `entered` is the hit
 * rate.
 */
function cases(target: number, entered: number): OutcomeCohort {
  const count = { target, stop: entered - target, ambiguous: 0, open: 0, unfilled: 0 };
  return { count, entered, total: entered, duration: { count: 0, resolution: 60_000 } };
}

test('a trade must beat its break-even after costs', () => {
  // Ten times the tick value, 20 dollars a point.
  const large = { ...contract, tickValue: 5 };
  const test = (settings: object, sample = cases(20, 50)) =>
    evaluateTradeProbability(idea, large, sample, settings);
  const explored = test({});
  expect(explored).toMatchObject({ allowed: true, exploratory: false });
  // The cost is in points. Break-even is (10 + 0.5635) / 30 = 0.3521; at 40 % hits the trade is
  // worth 0.4 * 20 - 0.6 * 10 - 0.5635 = 1.4365 points.
  expect([explored.cost, explored.breakEven, explored.conservativePoints]).toEqual(
    [0.5635, 0.3521, 1.4365].map(value => expect.closeTo(value, 4)),
  );
  // Here the threshold lies 0.02 above break-even, which 40 % still passes.
  expect(test({ mode: 'adaptive' })).toMatchObject({ allowed: true, required: expect.closeTo(0.3721, 4) });
  expect(test({ strict: true })).toMatchObject({ allowed: false, exploratory: true });
  // Even 24 hits in 24 cases don't allow a trade, as the sample is too small.
  expect(test({}, cases(24, 24))).toMatchObject({ enough: false, allowed: false });
  // A long trade can't have its target below the entry.
  expect(evaluateTradeProbability({ ...idea, target: 199 }, large, cases(20, 50), {}).valid).toBe(false);
  // Each of the three values is unusable, by range, type or spelling, so the defaults apply.
  expect(test({ minimum: 96, commission: '1', mode: 'Adaptive' }).policy).toEqual(explored.policy);
  // The formatted numbers may hold no-break spaces, which are made plain before comparing.
  expect(probabilitySummary(explored).replace(/\s/g, ' ')).toBe(
    'Seuil choisi 35 % · seuil requis 35 % · équilibre TP/SL après frais 35,2 % · TP avant SL 40 % · borne basse à 95 % 27,6 % (informative) · score conservateur 1,44 pts / contrat · Critère d’avantage historique respecté.',
  );
});

test('settings that can’t be are as by default, with a warning', () => {
  const read = (custom: object) => positionSizingSettings({ mode: 'custom', ...custom });
  // The absent quantity is valid and gives no warning; the one warning is for the percentage.
  expect(read({ riskPercent: 25, requestedQuantity: null })).toMatchObject({
    riskPercent: 0.25,
    warnings: ['Paramètre riskPercent invalide : valeur par défaut conservée.'],
  });
  // Budgets are sorted and repeated ones dropped.
  expect(read({ simulationRiskBudgets: [100, 25, 25] }).simulationRiskBudgets).toEqual([25, 100]);
  // Outside the custom mode a typed value is ignored, without a warning.
  expect(positionSizingSettings({ riskPercent: 1 })).toMatchObject({ riskPercent: 0.25, warnings: [] });
});

/**
 * Says nothing of validation, which alone holds the grade at 89 in the tests below.
 */
const best: QualityEvidence = { trendDirection: 1, momentumDirection: 1, dataQuality: 'complete' };
const continuation = { total: 50, continued: 40, direction: 1 };
/**
 * The input is spread last, so a key given as undefined removes the default instead of keeping it.
 */
const assess = (input: SizingInput = {}) =>
  assessPositionSizing({
    idea,
    contract,
    sample: cases(70, 100),
    quality: best,
    continuation,
    ...input,
  });
const grades = (input: SizingInput) => {
  const { grade, score, riskMultiplier } = assess(input);
  return [grade, score, riskMultiplier];
};

test('a grade is capped by what is missing, and the budget with it', () => {
  const validated = { ...best, validationPassed: true };
  expect(grades({ quality: validated })).toEqual(['A+', 100, 1]);
  // The same evidence without validation: the cap of 89 lowers the budget to 0.9.
  expect(grades({})).toEqual(['A', 89, 0.9]);
  // Limited data counts twice, through the lower grade (0.8) and through a factor of its own
  // (0.65).
  expect(grades({ quality: { ...validated, dataQuality: 'limited' } })).toEqual(['A-', 79, 0.8 * 0.65]);
  expect(grades({ quality: { ...validated, dataQuality: 'stale' } })).toEqual(['B+', 69, 0.65 * 0.65]);
  // Hit rates are high in all three, so it is the number of cases that caps the score.
  expect([60, 30, 20].map(entered => assess({ sample: cases(entered - 5, entered) }).score)).toEqual([
    79, 69, 39,
  ]);
  const against = assess({ quality: { ...validated, trendDirection: -1, reclaim: true } });
  // Two reasons with the same maximum are joined in one cap.
  expect(against.gradeCaps).toMatchObject([
    { maximum: 79, reason: 'Contre-tendance · Réintégration après cassure. Plafond A−.' },
  ]);
  expect(against.riskMultiplier).toBeCloseTo(0.8 * 0.5 * 0.65);

  // With no input at all there is still a report. Of its four caps the lowest is 39, yet the score
  // is 0.
  const empty = assessPositionSizing({});
  expect(empty).toMatchObject({ grade: 'C-', score: 0, riskMultiplier: 0.065 });
  expect(empty.gradeCaps.map(({ maximum }) => maximum)).toEqual([39, 89, 79, 59]);
});

test('the newer cases of an archive check the grade of the older ones, the whole allows the trade', () => {
  // The whole stays at 70 of 130 whatever the two parts hold, so a change of grade comes from the
  // parts.
  const archive = (training: OutcomeCohort, validation: OutcomeCohort) =>
    assess({
      sample: { ...cases(70, 130), fullArchive: true, splitAt: 1, training, validation },
    });
  expect(archive(cases(70, 100), cases(20, 30))).toMatchObject({ grade: 'A+', calibrationCases: 100 });
  expect(archive(cases(70, 100), cases(5, 30))).toMatchObject({ grade: 'A', validationPassed: false });
  // A weak older part, 5 of 40, lowers the grade but doesn't forbid the trade, since permission
  // follows all 130 cases.
  const weakPast = archive(cases(5, 40), cases(30, 90));
  expect(weakPast).toMatchObject({ calibrationCases: 40, probability: { n: 130, allowed: true } });
  expect(weakPast.gradeCaps.map(({ code }) => code)).toContain('historical-edge');
});

test('provisional grades stand in for missing levels and missing outcomes', () => {
  const technical = (trendDirection: number, momentumDirection?: number) =>
    technicalSizingGrade(1, { trendDirection, momentumDirection })?.grade;
  // Full trend, momentum and data points make 25 + 20 + 15 = 60, a B+. The last call leaves
  // momentum unknown and gets no grade.
  expect([technical(1, 1), technical(1, 0), technical(0, -1), technical(-1, -1), technical(1)]).toEqual([
    ...['B+', 'B-', 'C', 'C-', undefined],
  ]);
  const fit = { score: 12.5, detail: '', distant: false, belowRatio: false };
  // Both keys are passed as undefined on purpose, to take away the defaults of the helper. The
  // absent continuation then leaves the total of points too.
  const report = assess({ sample: undefined, continuation: undefined });
  // 25, 20, 12.5 and 15 points of 85.
  expect(objectiveSizingGrade(report, fit, true)).toMatchObject({ rawScore: 85, score: 85, grade: 'A' });
  expect(objectiveSizingGrade(report, fit, false)?.score).toBe(69);
  // Both caps apply, 39 and 69, and the lower one wins.
  expect(objectiveSizingGrade(report, { ...fit, distant: true }, false)?.score).toBe(39);
  // Past outcomes are known here, so the target's fit may not replace them.
  expect(objectiveSizingGrade(assess(), fit, true)).toBeUndefined();
});

/**
 * Everything is known and nothing is held, so each case below spoils one thing.
 */
const real: SizingAccount = {
  key: 'a',
  equity: 50_000,
  cushion: 2000,
  existingQuantity: 0,
  eligible: true,
  availableMargin: 50_000,
  marginPerContract: 2000,
};
/**
 * Returns the row of the single account. The input comes last and may replace the eligibility.
 */
const rowOf = (
  account: Partial<SizingAccount>,
  policy: Partial<SizingSettings> = {},
  input: SizingInput = {},
) =>
  assess({
    accounts: [{ ...real, ...account }],
    eligibility: { allowed: true },
    policy: { ...positionSizingSettings({}), mode: 'custom', ...policy },
    ...input,
  }).rows[0];

test('the reserve of a contract is its stop or its value at risk, costs counted once', () => {
  // The grade allows 90 of 100 dollars.
  const row = rowOf({});
  // The limit of 125 is 0.25 % of 50,000. At 22.27 a contract, 90 dollars would hold four, so the
  // three come from the cap on contracts.
  expect(row).toMatchObject({ accountRiskLimit: 125, baseBudget: 100, quantity: 3, executableQuantity: 3 });
  // Ten points at 2 dollars are 20, and costs add 2.27.
  expect(row.effectiveRiskPerContract).toBeCloseTo(22.27);
  const varRisk = {
    available: true,
    confidence: 0.95,
    horizonMs: idea.durationMs,
    asOf: 1,
    side: 1,
    price: 200,
    dollarsPerPoint: 2,
    contractKey: '["1","MNQZ5",0.25,0.5]',
    n: 100,
    minSamples: 100,
    reason: '',
    method: 'historical-nonoverlapping-nearest-rank',
    costsIncluded: false,
    lossPoints: 20,
    lossPerContract: 40,
    calibrated: false as const,
  };
  // The value at risk of 40 plus the same 2.27 exceeds the stop's 22.27 and takes its place: 90 /
  // 42.27 leaves two contracts.
  expect(rowOf({}, {}, { varRisk, asOf: 1 })).toMatchObject({ quantity: 2, varRiskPerContract: 42.27 });
  // A result for another price, or one made after the sizing, is ignored, and the stop counts
  // again.
  expect(rowOf({}, {}, { varRisk: { ...varRisk, price: 200.25 }, asOf: 1 }).quantity).toBe(3);
  expect(rowOf({}, {}, { varRisk, asOf: 0 }).quantity).toBe(3);
});

test('an account gives no more than what is known to be free', () => {
  // Each entry holds the change of account, the change of policy, the quantity, whether it is
  // conditional, and a part of the text expected among the constraints.
  const outcomes: [Partial<SizingAccount>, Partial<SizingSettings>, number, boolean, string][] = [
    [
      { existingQuantity: 2, existingRisk: 0 },
      {},
      1,
      false,
      'frais et glissement inclus. Réglable jusqu’à 20 %.',
    ],
    [{ existingQuantity: 3, existingRisk: 0 }, {}, 0, false, 'Plafond de contrats atteint'],
    [{ existingQuantity: 1 }, {}, 0, true, 'Risque des positions/ordres existants non vérifié'],
    [{ inventoryComplete: false }, {}, 0, true, 'Exposition existante du compte non vérifiée.'],
    [{ cushion: undefined }, {}, 0, true, 'Solde positif et marge de perte vérifiée requis'],
    [{ cushion: 0 }, {}, 0, false, 'Drawdown disponible nul : quantité 0.'],
    [{ availableMargin: 5000 }, {}, 2, false, 'Plafond de risque choisi par trade : 0.25 % du capital'],
    [{ availableMargin: 0 }, {}, 0, false, 'Marge disponible nulle ou négative'],
    [{ availableMargin: 0, propFirm: true }, {}, 3, false, 'Marge initiale non requise'],
    [{ availableMargin: undefined }, {}, 3, true, 'Quantité conditionnelle'],
    [{}, { manualAvailableDrawdown: 1000 }, 2, false, 'Drawdown disponible saisi appliqué comme plafond'],
    [{ cushion: undefined }, { manualAvailableDrawdown: 2000 }, 3, true, 'Drawdown saisi non vérifié'],
    [{ eligible: false, error: '' }, {}, 0, true, 'Compte non éligible selon les contrôles existants.'],
    [{}, { requestedQuantity: 9 }, 3, false, 'Quantité demandée limitée'],
  ];
  for (const [account, policy, quantity, conditional, text] of outcomes) {
    const row = rowOf(account, policy);
    // A conditional quantity rests on something unverified, so none of it may be executed.
    const executableQuantity = conditional ? 0 : quantity;
    // Account and policy stand on both sides so that a failure can show its case.
    expect({ account, policy, ...row }).toMatchObject({
      account,
      policy,
      quantity,
      conditional,
      executableQuantity,
    });
    expect(row.constraints.join('\n')).toContain(text);
  }
  // A typed drawdown above the account's 2000 has no effect, as it may lower the limit but not
  // raise it.
  expect(rowOf({}, { manualAvailableDrawdown: 2500 }).manualDrawdownUsed).toBe(false);
  expect(rowOf({}, {}, { sample: cases(20, 24) })).toMatchObject({ quantity: 1, executableQuantity: 0 });
  // Eligibility that isn't stated keeps the quantity but blocks execution; a stated refusal makes
  // it 0.
  expect(rowOf({}, {}, { eligibility: {} })).toMatchObject({ quantity: 3, executableQuantity: 0 });
  expect(rowOf({}, {}, { eligibility: { allowed: false } }).quantity).toBe(0);
});

test('without an account, budgets or a typed one are simulated and nothing is executable', () => {
  const empty = assessPositionSizing({});
  expect(empty.scenarios.map(({ label, quantity }) => [label, quantity])).toEqual(
    [25, 50, 100].map(budget => [`Simulation · risque maximal ${budget} USD`, 0]),
  );
  // With 0.9 of 25, 50 and 100 dollars at 22.27 a contract, one and two fit. The last would hold
  // four but stops at the cap of three.
  expect(assess().rows.map(({ quantity }) => quantity)).toEqual([1, 2, 3]);
  const typed = (custom: Partial<SizingSettings>) =>
    assess({ policy: { ...positionSizingSettings({}), mode: 'custom', ...custom } }).rows;
  expect(typed({})[0].constraints.join()).toMatch('Taille du compte requise');
  expect(typed({ accountSize: 50_000 })).toMatchObject([{ quantity: 3, executableQuantity: 0 }]);
  // For a prop firm the size isn't enough: its drawdown must be typed as well.
  const propFirm = typed({ accountSize: 50_000, accountType: 'prop-firm' });
  expect(propFirm[0].constraints.join()).toMatch('Drawdown disponible requis pour simuler');
});
