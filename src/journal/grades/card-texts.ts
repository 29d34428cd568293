import { missing, whole } from '../../shell/formats';
import { audioNumber } from '../formats';
import { highRiskSetupGrade, shownSetupGrade } from './scale';
import type { ScenarioCard, TradeConsensus, TradeGradeSummary } from './types';

/** How the journal's forecast looks: a ground, the fill of a unit's cell, and the text on both. */
export interface CardTone {
  ground: string;
  cell: string;
  text: string;
}

const tones = new Map<number | undefined, CardTone>([
  [1, { ground: '#204635', cell: '#266044', text: '#b0f1d2' }],
  [-1, { ground: '#532c35', cell: '#793c47', text: '#ffd3da' }],
  [0, { ground: '#3a3f47', cell: '#474c54', text: '#e5ecf4' }],
  [undefined, { ground: '#612830', cell: '#293443', text: '#bacadc' }],
]);

/** The colours of a direction; one that isn't known has its own. */
export const directionTone = (direction: number | undefined): CardTone =>
  tones.get(direction) ?? tones.get(undefined)!;

/** A text with its colour. */
export interface ColoredText {
  text: string;
  color: string;
}

const amber = '#efca8e';
const quiet = '#b4c2d4';

/** The line under the title: what was analysed, and how long a trade may last. */
export function periodLine({ label, frame, durationMs }: TradeGradeSummary): string {
  const unit = label ?? frame ?? 'Unité courante';
  return durationMs === undefined ? unit : `${unit} · Trade ${durationMs / 60_000} min max`;
}

/** The verdict as the card words it. */
export interface ConsensusTexts {
  /** The side of the bias may be entered: its scenario is highlighted. */
  isOpen: boolean;
  ground: string;
  title: ColoredText;
  context: ColoredText;
  order?: ColoredText;
}

function orderColor({ waitLabel, technicalRisk, order, direction }: TradeConsensus): string {
  if (!waitLabel && technicalRisk?.allowed === false) return amber;
  if (!order) return quiet;
  return direction === 1 ? '#79e4ba' : '#ff9eab';
}

/** Words the verdict. Without an order the trader waits, whatever the bias. */
export function consensusTexts(consensus: TradeConsensus): ConsensusTexts {
  const { direction, label, grade, highRisk, context, order, orderLabel, waitLabel } = consensus;
  const hasSide = direction === 1 || direction === -1;
  const isOpen = hasSide && label !== 'ATTENDRE' && !consensus.confluenceBlocked && order !== undefined;
  const isUnknown = !hasSide && direction !== 0 && label !== 'ATTENDRE';
  const isRisky = isOpen && highRisk;
  let verdict = isUnknown ? 'INDISPONIBLE' : 'ATTENDRE';
  if (isOpen) verdict = [label, shownSetupGrade(grade)].filter(text => text !== missing).join(' ');
  let color = '#f0f1f3';
  if (isUnknown) color = '#ffd6db';
  else if (isRisky) color = '#ffb2bf';
  const line = waitLabel ?? orderLabel;
  return {
    isOpen,
    ground: directionTone(isUnknown ? undefined : (direction ?? 0)).ground,
    title: { text: `Consensus · ${verdict}`, color },
    context: { text: isRisky ? 'À haut risque' : context, color },
    order: line === undefined ? undefined : { text: line, color: orderColor(consensus) },
  };
}

/** Whether a card warns of its trade by colour. */
export const isRiskyCard = ({ waitLabel, technicalOnly, grade }: ScenarioCard): boolean =>
  !waitLabel && !technicalOnly && highRiskSetupGrade(grade);

/** What holds a scenario back, or warns of it. */
export function statusLine(card: ScenarioCard): ColoredText | undefined {
  const { riskFilterLabel, waitLabel, rewardRiskShortfall: shortfall } = card;
  const held = riskFilterLabel ?? waitLabel;
  if (held) return { text: held, color: amber };
  if (shortfall) {
    const [best, required] = [shortfall.best, shortfall.required].map(audioNumber);
    return { text: `R/R ${best} · min. ${required}`, color: amber };
  }
  if (isRiskyCard(card)) return { text: 'TRADE À HAUT RISQUE', color: '#ffb2bf' };
  if (!card.available) return { text: card.status, color: '#91a8c0' };
  const note = card.entryIssue ?? card.quantity.reason ?? card.rewardRiskNote;
  return note ? { text: note, color: amber } : undefined;
}

/** Short forms of the reasons why there is no duration. */
const durationReasons: readonly (readonly [RegExp, string])[] = [
  [/en cours/, 'Durée : calcul…'],
  [/Historique insuffisant/, 'Durée : historique insuffisant'],
  [/Aucune durée/, 'Durée : aucun avantage établi'],
  [/actualiser|modifié/, 'Durée : actualisation…'],
];

/** How long the trade is best held, or why that isn't told. */
export function durationLine(card: ScenarioCard): string {
  const { idealDuration, entryIssue } = card;
  if (idealDuration?.available) return `Est. historique · ${idealDuration.minutes} min`;
  if (entryIssue || isRiskyCard(card)) return 'Durée non proposée';
  const reason = idealDuration?.reason ?? '';
  return durationReasons.find(([pattern]) => pattern.test(reason))?.[1] ?? 'Durée non estimée';
}

/** How many past trades the grade rests on. */
export function caseLine(card: ScenarioCard): string {
  if (card.technicalOnly) return `Note technique · ${card.noteUnits}`;
  if (!card.available) return 'Non évalué';
  const { objective, historyReady, durationMs, sampleSize } = card;
  if (objective) return objective.distant ? 'TP éloigné · provisoire' : 'Note technique provisoire';
  if (!historyReady) return `TP/SL insuffisant (${sampleSize} cas)`;
  return `${durationMs > 0 ? `${durationMs / 60_000} min · ` : ''}${whole(sampleSize)} cas TP/SL`;
}
