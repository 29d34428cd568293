/*
 * Turns the graded cards and the consensus into one French text. Each card becomes a single
 * sentence whose parts are joined by ' · '; the verdict follows, then the directions of the units.
 * `joinSentences` closes every sentence at the end, so the functions before it can return plain
 * fragments.
 */
import { whole } from '../../shell/formats';
import { audioNumber } from '../formats';
import { consensusDirectionText } from '../panel/consensus-units';
import { shownSetupGrade } from './scale';
import type { ScenarioCard, TradeConsensus, TradeGradeSummary } from './types';

/**
 * An estimate that isn't available gives its reason instead. A card without any estimate gives
 * undefined, which `cardText` drops.
 */
function durationText({ idealDuration }: ScenarioCard): string | undefined {
  if (!idealDuration?.available) return idealDuration?.reason;
  const { minutes, n, method } = idealDuration;
  return `Durée historique estimée ${minutes} minutes, ${whole(n)} cas. ${method}`;
}

function cardText(card: ScenarioCard): string {
  const { name, grade, technicalOnly, waitLabel, riskFilterLabel, highRisk, entryIssue } = card;
  const parts = [
    `${name} ${shownSetupGrade(grade)}`,
    technicalOnly && 'Note technique provisoire',
    card.objective && 'Note provisoire',
    card.tradeType,
    waitLabel ?? (highRisk && 'Trade à haut risque'),
    riskFilterLabel ?? entryIssue,
    card.historyDetail,
    card.rewardRiskNote,
  ];
  if (!card.available) parts.push(card.message);
  else {
    const [entry, stop, target] = [card.entry, card.stop, card.target].map(audioNumber);
    parts.push(
      `Entrée ${entry}, SL ${stop}, TP ${target}`,
      card.objective?.detail,
      card.quantity.text,
      card.quantity.detail,
      durationText(card),
    );
  }
  // Conditions that don't hold leave `false` or undefined among the parts; the filter keeps these
  // and empty texts out of the sentence.
  return parts.filter(Boolean).join(' · ');
}

/** Texts as sentences, each with one full stop. */
export const joinSentences = (texts: readonly string[]): string =>
  texts.map(text => (text.endsWith('.') ? text : `${text}.`)).join(' ');

/** Both scenarios and the verdict in French sentences, for those who don't see the cards. */
export function gradesLabel(
  { label, frame }: Pick<TradeGradeSummary, 'label' | 'frame'>,
  cards: readonly ScenarioCard[],
  { direction, label: verdict, order, orderLabel, waitLabel, timeframes }: TradeConsensus,
): string {
  // A side without an order is read as waiting, whatever its label says: LONG with no order
  // becomes "Consensus Attendre". INDISPONIBLE without a direction keeps its own word.
  const waits = verdict === 'ATTENDRE' || (direction !== undefined && !order);
  const ending = waitLabel ?? orderLabel;
  const units = timeframes.map(unit => `${unit.label} ${consensusDirectionText(unit.direction)}`);
  const sentences = [
    `Notes du Journal ${label ?? frame ?? ''}`,
    ...cards.map(cardText),
    `Consensus ${waits ? 'Attendre' : verdict}${ending ? ` · ${ending}` : ''}`,
  ];
  // Without this check an empty list would add a sentence made of a lone full stop.
  if (units.length) sentences.push(units.join(' · '));
  return joinSentences(sentences);
}
