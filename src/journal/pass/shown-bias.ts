import type { JournalPlan } from '../types';
import type { JournalPass } from './record';

/** The bias of a pass in the words in which it is shown and said. Whoever computes with it reads the plan. */
export function shownBias({ bias, study }: JournalPass): Pick<JournalPlan, 'label' | 'tone'> {
  const { label, tone } = study?.presentation ?? bias.plan;
  return { label, tone };
}
