import { gradesLabel } from './accessible-label';
import { type ConsensusFacts, consensusVerdict } from './consensus-verdict';
import { scenarioCard } from './scenario-card';
import type { RiskSignal, TradeGradeSummary } from './types';

/** All that a comparison of both scenarios is made from. */
export interface GradesFacts extends ConsensusFacts {
  /** Key of the unit of the setup, and the name of the horizon. */
  frame?: string;
  label?: string;
  riskSignals: readonly RiskSignal[];
}

/** Grades a long and a short side by side, and says which order the journal may propose. It places none. */
export function assessJournalTradeGrades(facts: GradesFacts): TradeGradeSummary {
  const { asOf, frame, label, durationMs, live, riskSignals } = facts;
  const cards = [scenarioCard(1, facts), scenarioCard(-1, facts)];
  const consensus = consensusVerdict(facts, cards);
  return {
    asOf,
    frame,
    label,
    durationMs,
    cards,
    consensus,
    riskSignals: live ? riskSignals : [],
    accessibleLabel: gradesLabel({ label, frame }, cards, consensus),
  };
}
