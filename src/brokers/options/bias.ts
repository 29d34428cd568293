import { biasLabel } from '../../journal/adjustments/bias-label';
import { biasFromOutlookScore, outlookBiasScore } from '../../journal/analysis/bias-score';
import type { JournalPlan } from '../../journal/types';
import type { OptionsAnalysis } from './analysis';
import { optionFigure } from './prices';

/** The plan with the grade of a score. The options weaken a side, but never give it to the other. */
function regraded(plan: JournalPlan, score: number): JournalPlan {
  const side = plan.direction!;
  const grade = biasFromOutlookScore(side * Math.abs(score));
  if (grade.direction === side && grade.strength === plan.strength) return plan;
  if (grade.direction) return { ...plan, ...grade, label: biasLabel(grade) };
  const { tp, sl, ...bare } = plan;
  return { ...bare, ...grade, label: 'Biais partagé · prudence' };
}

/** Lets the options move a bias by at most their weight, and by half of it where they speak against it. */
export function applyOptionsBias(plan: JournalPlan, analysis: OptionsAnalysis | undefined): JournalPlan {
  if (!analysis) return plan;
  const { direction, strength, marketConfirmation } = plan;
  const base = outlookBiasScore({ direction, strength });
  const confluence = analysis.direction * (direction ?? 0) < 0 ? 0.5 : 1;
  const change = direction ? (analysis.effectiveWeight / 100) * confluence * (analysis.signal - base) : 0;
  const contribution = change * 100 + 0;
  const points = optionFigure(contribution);
  const item = {
    direction: analysis.direction,
    text: `${analysis.text} · contribution ${change >= 0 ? '+' : ''}${points} pts sur le score`,
    speech: `${analysis.speech} Contribution au score ${points} points.`,
    options: true,
  };
  const others = marketConfirmation?.items.filter(({ options }) => !options) ?? [];
  return {
    ...(change ? regraded(plan, base + change) : plan),
    optionsContext: { ...analysis, contribution },
    optionsScore: direction === undefined ? undefined : base + change,
    marketConfirmation: { direction: 0, ...marketConfirmation, items: [...others, item] },
  };
}
