import type { MarketConfirmation } from '../../journal/adjustments/types';
import type { JournalPlan } from '../../journal/types';
import type { CorrelationSummary } from '../correlation/summary';
import type { LeadersReading } from './leaders-reading';

const grades = ['weak', 'normal', 'strong'] as const;
const gradeNames = { weak: 'faible', normal: 'modéré', strong: 'fort' };

/** The plan with another strength, named after it. */
function graded(plan: JournalPlan, strength: (typeof grades)[number]): JournalPlan {
  const [tone, side] = plan.direction! > 0 ? ['bull', 'haussier'] : ['bear', 'baissier'];
  const general = plan.recap ? 'Biais général ' : '';
  return {
    ...plan,
    strength,
    tone: `${tone}-${strength}`,
    label: `${general}${side} ${gradeNames[strength]}`,
  };
}

/**
 * Lets the other markets and the heaviest companies judge a bias: against it, it loses a grade; both for it, it gains
 * one. Its side and its levels stay.
 */
export function applyMarketConfirmation(
  plan: JournalPlan,
  correlation: CorrelationSummary | undefined,
  nasdaq: LeadersReading | undefined,
): JournalPlan {
  const items = [correlation, nasdaq].filter(reading => reading !== undefined);
  if (!items.length) return plan;
  const direction = Math.sign(items.reduce((sum, item) => sum + item.direction, 0));
  const opposed = direction !== 0 && plan.direction === -direction;
  const confirms = direction !== 0 && plan.direction === direction;
  const isUnanimous = items.length === 2 && items.every(item => item.direction === plan.direction);

  const grade = grades.indexOf(plan.strength!);
  const step = opposed ? -1 : confirms && isUnanimous ? 1 : 0;
  const next = grades[grade + step];
  const marketConfirmation: MarketConfirmation = { direction, items, opposed, confirms };
  const judged = grade >= 0 && step && next ? graded(plan, next) : plan;
  return { ...judged, marketConfirmation };
}
