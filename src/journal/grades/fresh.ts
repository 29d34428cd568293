import { ungraded } from './scale';
import type { ScenarioCard, TradeGradeSummary } from './types';

/** Longest age in ms of grades that may still be acted on. */
const gradesLife = 15_000;

/** Whether grades are of now; none from the future are. */
export const areGradesFresh = ({ asOf }: Pick<TradeGradeSummary, 'asOf'>, now: number): boolean =>
  asOf <= now && now - asOf <= gradesLife;

function staleCard(card: ScenarioCard): ScenarioCard {
  const { side, name, sampleSize, durationMs, entryBlocked, entryBlockCode } = card;
  return {
    side,
    name,
    sampleSize,
    durationMs,
    entryBlocked,
    entryBlockCode,
    grade: ungraded,
    available: false,
    highRisk: false,
    status: 'Analyse à actualiser',
    message: 'La dernière analyse de scénario est périmée.',
  };
}

/** The grades while they are fresh; older ones without anything that could be acted on. */
export function currentJournalTradeGrades(
  summary: TradeGradeSummary | undefined,
  now: number,
): TradeGradeSummary | undefined {
  if (!summary || !(summary.asOf <= now)) return undefined;
  if (areGradesFresh(summary, now)) return summary;
  const { asOf, frame, label, durationMs, cards } = summary;
  return {
    asOf,
    frame,
    label,
    durationMs,
    cards: cards.map(staleCard),
    consensus: {
      label: 'INDISPONIBLE',
      highRisk: false,
      context: 'Analyse à actualiser',
      timeframes: [],
      confluenceBlocked: false,
    },
    riskSignals: [],
    accessibleLabel: 'Notes Long et Short indisponibles : données du Journal à actualiser.',
  };
}
