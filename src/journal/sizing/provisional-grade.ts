import type { TargetFit } from '../trade/types';
import {
  dataComponent,
  gradeForScore,
  knownDirection,
  momentumComponent,
  trendComponent,
} from './components';
import type { GradeCap, GradeComponent, ProvisionalGrade, QualityEvidence, SizingProbability } from './types';

const scoreOf = (components: readonly GradeComponent[]) =>
  components.reduce((sum, { score }) => sum + score, 0);

/** The grade of a side whose levels are still missing: trend and momentum alone. */
export function technicalSizingGrade(
  side: number,
  evidence: Pick<QualityEvidence, 'trendDirection' | 'momentumDirection'> | undefined,
): ProvisionalGrade | undefined {
  const trend = knownDirection(evidence?.trendDirection);
  const momentum = knownDirection(evidence?.momentumDirection);
  if ((side !== 1 && side !== -1) || trend === undefined || momentum === undefined) return undefined;
  const components = [trendComponent(trend, side), momentumComponent(momentum, side), dataComponent(1)];
  const score = scoreOf(components);
  const reason =
    'Note technique provisoire. Les niveaux et les résultats historiques du scénario restent en attente.';
  return {
    grade: gradeForScore(score).grade,
    score,
    rawScore: score,
    components,
    gradeCaps: [{ maximum: 60, reason }],
  };
}

/** What the grade of a sized trade tells of it. */
export interface GradedReport extends Pick<ProvisionalGrade, 'components' | 'gradeCaps'> {
  probability: Pick<SizingProbability, 'frequency' | 'breakEven'>;
}

/** How well the trader's own target fits. */
export type ObjectiveFit = Pick<TargetFit, 'score' | 'detail' | 'distant' | 'belowRatio'>;

const historyCodes: readonly GradeCap['code'][] = ['missing-outcomes', 'validation', 'historical-edge'];

/**
 * The grade of a trade without past outcomes: the fit of the trader's target stands in for them. `anchored` tells that
 * the entry rests on a confirmed level. It compares cards and changes no quantity.
 */
export function objectiveSizingGrade(
  { components: graded, gradeCaps: caps, probability }: GradedReport,
  fit: ObjectiveFit | undefined,
  anchored: boolean,
): ProvisionalGrade | undefined {
  const lacksOutcomes =
    caps.some(({ code }) => code === 'missing-outcomes') && probability.frequency === undefined;
  if (!fit || !Number.isFinite(fit.score) || !lacksOutcomes || probability.breakEven === undefined)
    return undefined;

  const objective: GradeComponent = {
    key: 'objective',
    label: 'Objectif TP/SL du Journal',
    max: 25,
    available: true,
    score: fit.score,
    detail: fit.detail,
  };
  const components = graded.map(component => (component.key === 'history' ? objective : component));
  const gradeCaps = caps.filter(({ code }) => !historyCodes.includes(code));
  if (fit.distant)
    gradeCaps.push({
      maximum: 39,
      reason: 'TP au-delà du repère de volatilité. Plafond provisoire C+.',
    });
  else if (fit.belowRatio)
    gradeCaps.push({
      maximum: 39,
      reason: 'Ratio après frais inférieur au minimum choisi. Plafond provisoire C+.',
    });
  if (!anchored)
    gradeCaps.push({
      maximum: 69,
      reason: 'Entrée au prix de référence sans niveau technique confirmé. Plafond provisoire B+.',
    });

  const counted = components.filter(({ key, available }) => key !== 'continuation' || available);
  const most = counted.reduce((sum, { max }) => sum + max, 0);
  const rawScore = Math.round((100 * scoreOf(counted)) / most);
  const score = Math.min(rawScore, ...gradeCaps.map(({ maximum }) => maximum));
  return { grade: gradeForScore(score).grade, score, rawScore, components, gradeCaps };
}
