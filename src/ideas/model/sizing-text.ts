/*
 * Explains in one French paragraph why an idea got its quantity. `tradeIdeaSizingText` starts with
 * the grade and horizon, then adds the candle and Fibonacci readings, the measured history, the
 * reserve, the budget share and what the account retains. The helpers return lists of sentences
 * that are spread into a single join, so their order is the reading order.
 */
import { entryShare as percent } from '../../journal/formats';
import type { SizingReport, SizingRow } from '../../journal/sizing/types';
import { formatElapsed } from '../../journal/statistics/elapsed';
import { whole } from '../../shell/formats';
import { plural } from '../../shell/french';
import { frameLabel } from './analysis-frames';
import { joinParts, usd } from './formats';
import { validDuration } from './idea';
import type { TradeIdeaSizing } from './types';

/**
 * Matches anywhere in a reason and in either case. It depends on the French wording of those
 * reasons, so rewording them can drop them from the paragraph.
 */
const aboutExtremes = /mèche|nouveau plus haut|nouveau plus bas|ne progresse/i;

/**
 * The two readings are independent: none, one or both may appear, and each ends with a sentence
 * saying that it gives no future probability.
 */
function readings({ candleSequence: candles, fibonacci }: TradeIdeaSizing): string[] {
  const texts: string[] = [];
  if (candles?.available)
    texts.push(
      candles.label ?? '',
      ...candles.reasons.filter(reason => aboutExtremes.test(reason)),
      'Cette lecture des bougies ne fournit ni probabilité future ni signal de vente ou de fermeture.',
    );
  if (fibonacci?.available)
    texts.push(
      fibonacci.label ?? '',
      ...(fibonacci.reasons ?? []),
      'Le contexte Fibonacci décrit un maintien ou un rejet ; il ne fournit pas de probabilité future.',
    );
  return texts;
}

/**
 * Always gives three sentences. Where a measure is missing, its sentence says so instead of
 * showing a number, so a gap can't be read as a zero risk.
 */
function history({ probability, continuation, varRisk }: SizingReport): string[] {
  const { frame, definition = '' } = continuation;
  return [
    Number.isFinite(probability.frequency)
      ? `TP avant SL observé : ${percent(probability.frequency)} sur ${probability.n} entrées comparables pour cette idée, non calibré.`
      : 'TP avant SL : historique insuffisant, non calibré.',
    continuation.available
      ? `Continuation observée : ${percent(continuation.frequency)} sur ${whole(continuation.n)} cas${frame ? `, unité ${frameLabel(frame)}` : ''}. ${definition} Cette mesure est distincte du TP avant SL.`
      : 'Continuation : non calibrée ; aucune probabilité de suivi disponible pour ce scénario.',
    varRisk.available
      ? `VaR historique ${percent(varRisk.confidence)} à ${formatElapsed(varRisk.horizonMs!)}, sur ${varRisk.n} fenêtres complètes sans chevauchement : ${usd(varRisk.lossPerContract)} par contrat avant frais. Ce seuil peut être dépassé ; ce n’est pas la perte maximale.`
      : `VaR indisponible. ${varRisk.reason || 'Historique ou métadonnées insuffisants.'} Le risque au stop reste utilisé ; aucune VaR n’est remplacée par zéro.`,
  ];
}

function retained(row: SizingRow | undefined, quantity: number): (string | false)[] {
  // Without an account row the quantity isn't mentioned at all; the text says that no order can be
  // sent.
  if (!row)
    return ['Aucun compte sélectionné : les budgets de simulation ne permettent pas d’envoyer un ordre.'];
  const { label, conditional, effectiveRiskPerContract: reserve } = row;
  const s = plural(quantity);
  // The added risk is the reserve times the quantity, so 2 contracts at 150 dollars show 300. A
  // reserve of 0 is still shown, since only undefined leaves the sentence out, and at most the
  // first two constraints are quoted.
  return [
    `${label} : ${quantity} contrat${s} retenu${s}${conditional ? ' à titre conditionnel' : ''}, après les plafonds de risque, de contrats et de marge connus.`,
    reserve !== undefined &&
      `Risque supplémentaire estimé : ${usd(quantity * reserve)}, frais et glissement inclus.`,
    ...row.constraints.slice(0, 2),
    conditional && 'Les contrôles du ticket et la vérification finale du courtier restent nécessaires.',
  ];
}

/** Why an idea has its quantity, in a French paragraph. */
export function tradeIdeaSizingText(sizing: TradeIdeaSizing, durationMs: number | undefined): string {
  const { assessment, row, quantity } = sizing;
  // A component that the assessment lacks gives undefined, which goes into the join as an absent
  // part.
  const detailOf = (wanted: string) => assessment.components.find(({ key }) => key === wanted)?.detail;
  // Optional sentences enter as false or undefined when their condition fails. The duration check
  // also covers the non-null assertion beside it: 300,000 ms is described, while 1,500 ms is not a
  // whole number of seconds and is left out.
  return joinParts(' ', [
    `Qualité du setup ${assessment.grade}, ${assessment.score}/100 : appréciation heuristique, pas une probabilité de gain.`,
    validDuration(durationMs) && `Horizon du trade : ${formatElapsed(durationMs!)}.`,
    detailOf('trend'),
    detailOf('momentum'),
    ...readings(sizing),
    ...history(assessment),
    assessment.varRisk.available &&
      row?.effectiveRiskPerContract !== undefined &&
      `Réserve retenue : ${usd(row.effectiveRiskPerContract)} par contrat, maximum du risque au stop et de la VaR, frais et glissement inclus une seule fois.`,
    `Budget modulé à ${percent(assessment.riskMultiplier)} du budget de référence selon la qualité.`,
    ...retained(row, quantity),
  ]);
}
