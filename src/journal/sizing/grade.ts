/*
 * Turns evidence about a trade setup into a score, a grade and a multiplier for the risk budget.
 * `assessQuality` adds up component scores, collects caps for thin history, doubtful data and
 * adverse conditions, and lets the lowest cap limit the sum before the grade is looked up. Some of
 * the same doubts then shrink the multiplier as well. It takes the evidence made by
 * `continuationEvidence` and a calibration evaluated on the setup's own sample, while a separate
 * validation cohort is evaluated here.
 */
import { wilsonInterval } from '../../market-time/indicators/squeeze-risk';
import {
  continuationComponent,
  dataComponent,
  gradeForScore,
  historyComponent,
  knownDirection,
  knownQuality,
  momentumComponent,
  trendComponent,
} from './components';
import { type EnteredCases, evaluateTradeProbability, historicalMinimum } from './trade-probability';
import type {
  ContinuationCounts,
  ContinuationEvidence,
  GradeCap,
  ProbabilityAssessment,
  QualityGrade,
  SizingInput,
} from './types';

const isCount = (value: number | undefined): value is number => Number.isInteger(value) && value! >= 0;

/** How often trends like the present one went on, and whether that was counted for the side of a trade. */
export function continuationEvidence(
  counts: ContinuationCounts | undefined,
  side: number | undefined,
): ContinuationEvidence {
  const { total, continued, frame, definition } = counts ?? {};
  const direction = knownDirection(counts?.direction);
  const common = { calibrated: false, n: isCount(total) ? total : 0, direction, frame, definition } as const;
  // Counts below the minimum, or more continuations than trends, give no frequency. The evidence
  // then still carries `n`, so that the size of the sample can be told.
  const isCounted = isCount(total) && total >= historicalMinimum && isCount(continued) && continued <= total;
  if (!isCounted || !direction)
    return { ...common, available: false, aligned: false, label: 'Continuation : non calibrée' };
  const { low, high } = wilsonInterval(continued, total)!;
  return {
    ...common,
    available: true,
    frequency: continued / total,
    lower: low,
    upper: high,
    aligned: direction === side,
    label: 'Fréquence historique de continuation observée, non calibrée',
  };
}

/** What a setup is graded on. The sample is the one that the calibration was evaluated on. */
export interface GradedSetup extends Pick<SizingInput, 'idea' | 'contract' | 'quality' | 'plan'> {
  sample?: EnteredCases & { validation?: EnteredCases };
}

const leastValidation = 30;

function isValidated({ idea, contract, sample }: GradedSetup, { policy }: ProbabilityAssessment): boolean {
  const cohort = sample?.validation;
  // The negated form also turns away a NaN count; exactly 30 entered cases are enough to go on.
  if (!cohort || !(cohort.entered >= leastValidation)) return false;
  // The cohort is judged under the calibration's own policy and must be favourable by itself.
  const { allowed, favorable } = evaluateTradeProbability(idea, contract, cohort, policy);
  return allowed && favorable;
}

/** The parts of a candle sequence's reasons that speak against following it blindly. */
const cautions = ['mèche', 'nouveau plus haut', 'nouveau plus bas', 'ne progresse'];

function patternReasons({ candleSequence, fibonacci }: NonNullable<SizingInput['quality']>): string[] {
  const reasons: string[] = [];
  if (candleSequence?.available) {
    // Only reasons containing one of the caution words follow the label; the others are left out
    // of the grade's reasons.
    const notes = candleSequence.reasons.filter(reason => cautions.some(word => reason.includes(word)));
    reasons.push([`${candleSequence.label}.`, ...notes].join(' '));
  }
  if (fibonacci?.available) reasons.push([`${fibonacci.label}.`, ...(fibonacci.reasons ?? [])].join(' '));
  return reasons;
}

/** Grades a setup by rules that a trader can follow. The grade is no chance of success. */
export function assessQuality(
  setup: GradedSetup,
  calibration: ProbabilityAssessment,
  continuation: ContinuationEvidence,
): QualityGrade {
  const { quality = {}, plan, sample } = setup;
  const side = setup.idea?.side;
  const trend = knownDirection(quality.trendDirection ?? plan?.direction);
  const momentum = knownDirection(quality.momentumDirection);
  const dataQuality = knownQuality(quality.dataQuality);
  // A trend that isn't known doesn't make a setup a countertrend one; a known one that differs
  // from the side does, even when `quality` doesn't say so.
  const countertrend = quality.countertrend === true || Boolean(trend && trend !== side);
  const reclaim = quality.reclaim === true;
  const uncertain =
    quality.uncertain === true || plan?.regimeConflict === true || plan?.regimeShift?.phase === 'forming';
  const validationPassed = quality.validationPassed === true || isValidated(setup, calibration);
  // The assertion holds only if `enough` was found on this very sample, so such a calibration must
  // not be paired with a setup that has none.
  const cases = calibration.enough ? sample!.entered : 0;
  // Anything but exactly 1 is doubtful, an undefined quality included.
  const hasDoubtfulData = dataQuality !== 1;

  const components = [
    trendComponent(trend, side),
    momentumComponent(momentum, side),
    historyComponent(calibration, cases),
    continuationComponent(continuation),
    dataComponent(dataQuality),
  ];
  const rawScore = Math.round(components.reduce((sum, { score }) => sum + score, 0));

  const gradeCaps: GradeCap[] = [];
  const cap = (maximum: number, reason: string, code?: GradeCap['code']) =>
    gradeCaps.push({ maximum, reason, code });
  // At most one of these three applies: 60 cases cap the score at 79, exactly 100 add no cap. A
  // calibration that isn't valid gets 39 however many cases it has.
  if (!calibration.enough || !calibration.valid)
    cap(39, 'Historique TP/SL insuffisant. Plafond C+.', 'missing-outcomes');
  else if (cases < 50) cap(69, 'Moins de 50 cas comparables. Plafond B+.');
  else if (cases < 100) cap(79, 'Moins de 100 cas comparables. Plafond A−.');
  if (!validationPassed)
    cap(89, 'A+ exige un contrôle historique distinct du calibrage et concluant après frais.', 'validation');
  if (hasDoubtfulData)
    cap(dataQuality === 0 ? 69 : 79, 'Données incomplètes ou non vérifiées. La note dépend de leur qualité.');
  if (!calibration.favorable) cap(59, 'Avantage après frais non confirmé. Plafond B.', 'historical-edge');
  // Several doubts share one cap of 79, but further down each cuts the budget by its own factor.
  const doubts = [
    countertrend && 'Contre-tendance',
    reclaim && 'Réintégration après cassure',
    uncertain && 'Régime incertain',
  ].filter(Boolean);
  if (doubts.length) cap(79, `${doubts.join(' · ')}. Plafond A−.`);

  // The lowest cap wins: a raw 85 with caps of 79 and 59 scores 59. Grade and budget share are
  // both looked up from this capped score, so a cap can cost budget too.
  const score = Math.min(rawScore, ...gradeCaps.map(({ maximum }) => maximum));
  const { grade, budgetShare } = gradeForScore(score);
  // The factors multiply: a countertrend setup with doubtful data keeps 0.5 × 0.65 = 0.325 of the
  // grade's budget share.
  const reductions = [
    countertrend && { factor: 0.5, reason: 'Contre-tendance : budget réduit de 50 %.' },
    reclaim && { factor: 0.65, reason: 'Réintégration après cassure : budget réduit de 35 %.' },
    uncertain && { factor: 0.5, reason: 'Régime incertain : budget réduit de 50 %.' },
    hasDoubtfulData && {
      factor: 0.65,
      reason: 'Données incomplètes/non vérifiées : budget réduit de 35 %.',
    },
  ].filter(reduction => reduction !== false);
  return {
    grade,
    score,
    rawScore,
    gradeCaps,
    reasons: [
      ...components.map(({ detail }) => detail),
      ...patternReasons(quality),
      ...gradeCaps.map(({ reason }) => reason),
      ...reductions.map(({ reason }) => reason),
    ],
    components,
    calibrationCases: cases,
    validationCases: sample?.validation?.entered,
    validationPassed,
    riskMultiplier: reductions.reduce((share, { factor }) => share * factor, budgetShare),
    countertrend,
    reclaim,
    uncertain,
  };
}
