/*
 * Scores the evidence for a setup, criterion by criterion, and turns a score into a grade with its
 * share of the risk budget. Each criterion returns its points, its maximum, a French explanation
 * and whether the evidence was available at all. Unknown evidence earns 0 points and is marked
 * unavailable, which keeps it apart from known evidence that speaks against the setup. The five
 * maxima, 25, 20, 25, 15 and 15, add up to 100.
 */
import { whole } from '../../shell/formats';
import type {
  ContinuationEvidence,
  GradeComponent,
  ProbabilityAssessment,
  ProvisionalGrade,
  QualityEvidence,
} from './types';

/**
 * Must stay in descending order, because the search takes the first threshold that the score
 * reaches: 72 fails 90 and 80 and gets A- with 0.8.
 */
const scale = [
  [90, 'A+', 1],
  [80, 'A', 0.9],
  [70, 'A-', 0.8],
  [60, 'B+', 0.65],
  [50, 'B', 0.5],
  [40, 'B-', 0.4],
  [30, 'C+', 0.3],
  [20, 'C', 0.2],
] as const;

/** The grade of a score, with the share of the risk budget that it allows. */
export function gradeForScore(score: number): Pick<ProvisionalGrade, 'grade'> & { budgetShare: number } {
  // Scores are not rounded, so 89.9 is still an A. Below 20 nothing matches and the fallback
  // applies.
  const [, grade, budgetShare] = scale.find(([least]) => score >= least) ?? [0, 'C-', 0.1];
  return { grade, budgetShare };
}

const clamp = (value: number) => Math.min(1, Math.max(0, value));
/** Few cases count less than many. */
const trustIn = (cases: number, full: number) => Math.min(1, Math.sqrt(cases / full));

/** A direction of the evidence; nothing for any other value. */
export function knownDirection(value: number | undefined): number | undefined {
  return value === -1 || value === 0 || value === 1 ? value : undefined;
}

/**
 * Stale or missing data are a known quality of 0, not an unknown one, so their criterion still
 * counts as available.
 */
const qualityWords = { complete: 1, good: 1, limited: 0.5, stale: 0, missing: 0 } as const;

/** The quality of the data from 0 to 1; nothing when it is unknown. */
export function knownQuality(value: QualityEvidence['dataQuality']): number | undefined {
  // A word outside the table gives undefined and fails both comparisons. Numbers out of range are
  // refused rather than clamped: 1.2 is unknown, not 1.
  const quality = typeof value === 'string' ? qualityWords[value] : value;
  return quality! >= 0 && quality! <= 1 ? quality : undefined;
}

/** Whether the setup goes with the trend. */
export function trendComponent(direction: number | undefined, side: number | undefined): GradeComponent {
  const details = {
    unknown: 'Tendance non renseignée.',
    aligned: 'Sens du setup aligné sur la tendance.',
    neutral: 'Tendance neutre.',
    opposite: 'Setup à contre-tendance.',
  };
  return directionComponent(
    { key: 'trend', label: 'Alignement de tendance', max: 25 },
    8,
    details,
    direction,
    side,
  );
}

/** Whether the setup goes with the momentum. */
export function momentumComponent(direction: number | undefined, side: number | undefined): GradeComponent {
  const details = {
    unknown: 'Momentum non renseigné.',
    aligned: 'Momentum dans le sens du setup.',
    neutral: 'Momentum neutre.',
    opposite: 'Momentum opposé au setup.',
  };
  return directionComponent({ key: 'momentum', label: 'Momentum', max: 20 }, 6, details, direction, side);
}

function directionComponent(
  criterion: Pick<GradeComponent, 'key' | 'label' | 'max'>,
  neutralScore: number,
  details: Readonly<Record<'unknown' | 'aligned' | 'neutral' | 'opposite', string>>,
  direction: number | undefined,
  side: number | undefined,
): GradeComponent {
  const common = { ...criterion, available: direction !== undefined };
  if (direction === undefined) return { ...common, score: 0, detail: details.unknown };
  // Tested before the comparison with the side, so a neutral direction gets its partial score and
  // never the full one.
  if (direction === 0) return { ...common, score: neutralScore, detail: details.neutral };
  return direction === side
    ? { ...common, score: criterion.max, detail: details.aligned }
    : { ...common, score: 0, detail: details.opposite };
}

/** How far past trades beat their break-even. */
export function historyComponent(
  { enough, valid, frequency = 0, breakEven }: ProbabilityAssessment,
  cases: number,
): GradeComponent {
  const common = { key: 'history', label: 'TP avant SL dans les cas historiques', max: 25 } as const;
  if (!enough || !valid)
    return {
      ...common,
      available: false,
      score: 0,
      detail: 'Échantillon TP/SL insuffisant ou setup invalide : non calibré.',
    };
  // Points start 5 percentage points below break-even and are full 25 above it. With a frequency
  // of 0.50, a break-even of 0.40 and 25 cases, the margin gives 0.5 and the trust 0.5, so 6.25
  // points.
  return {
    ...common,
    available: true,
    score: 25 * clamp((frequency - breakEven + 0.05) / 0.3) * trustIn(cases, 100),
    detail: `${whole(cases)} cas ; frais et glissement inclus dans le seuil d'équilibre.`,
  };
}

/** How often such trends went on in the setup's direction. */
export function continuationComponent({
  available,
  aligned,
  frequency = 0,
  n,
}: ContinuationEvidence): GradeComponent {
  const common = { key: 'continuation', label: 'Continuation historique', max: 15, available } as const;
  if (!available)
    return {
      ...common,
      score: 0,
      detail: 'Continuation non calibrée : au moins 25 cas comparables requis.',
    };
  // The evidence exists but concerns the other direction, so it stays available and earns nothing.
  if (!aligned)
    return {
      ...common,
      score: 0,
      detail: 'La continuation mesurée porte sur le sens opposé au setup.',
    };
  // A frequency of 0.5 is worth nothing and 0.75 is worth everything. At 0.6 over 32 cases this is
  // 15 × 0.4 × 0.8 = 4.8 points.
  return {
    ...common,
    score: 15 * clamp((frequency - 0.5) / 0.25) * trustIn(n, 50),
    detail: `${whole(n)} cas dans le sens du setup ; fréquence distincte du TP avant SL.`,
  };
}

/** How complete and fresh the data are. */
export function dataComponent(quality: number | undefined): GradeComponent {
  let detail = 'Qualité/fraîcheur des données non vérifiée.';
  if (quality === 1) detail = 'Qualité des données déclarée complète.';
  else if (quality !== undefined) detail = 'Données partielles ou anciennes : prudence accrue.';
  return {
    key: 'data',
    label: 'Qualité des données',
    max: 15,
    available: quality !== undefined,
    score: 15 * (quality ?? 0),
    detail,
  };
}
