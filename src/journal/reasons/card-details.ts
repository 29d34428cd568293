/*
 * Puts the figures behind a scenario card into words, as a one-line summary with a longer text to
 * unfold. One function explains the grade, the other the position size or what is still awaited.
 * Both return undefined when there is nothing to tell.
 */
import { decimal } from '../../shell/formats';
import { audioNumber } from '../formats';
import { shownSetupGrade } from '../grades/scale';
import type { ScenarioCard } from '../grades/types';

/** A foldable explanation: its line, and the lines behind it. */
export interface CardDetails {
  summary: string;
  text: string;
}

const share = decimal({ style: 'percent', maximumFractionDigits: 1 });

/**
 * False, undefined and empty parts vanish, so callers can write a condition in place of a line.
 */
const lines = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join('\n');

/** How often the target came first, against what the trade needs. */
function historyText({ historyDetail, gradeDetails }: ScenarioCard): string | undefined {
  const { frequency, entryRequired, required, breakEven } = gradeDetails?.probability ?? {};
  const threshold = entryRequired ?? required;
  if (historyDetail) return historyDetail;
  // The tests are against undefined, so a frequency of 0 is still told, while one missing figure
  // drops the whole sentence.
  if (frequency === undefined || threshold === undefined || breakEven === undefined) return undefined;
  return `TP avant SL ${share(frequency)} · seuil d’entrée ${share(threshold)} · équilibre après frais ${share(breakEven)}.`;
}

/** What the grade of a scenario is made of; nothing while it has none. */
export function scoreDetails(card: ScenarioCard | undefined): CardDetails | undefined {
  const { score, gradeDetails, grade, technicalOnly } = card ?? {};
  if (!card || score === undefined || !gradeDetails?.components.length) return undefined;
  const { rawScore, components, caps, validationCases, validationPassed } = gradeDetails;
  const name = technicalOnly ? 'Note technique provisoire' : 'Note du scénario';
  const verdict = validationPassed ? 'concluant' : 'critères non atteints';
  // The caps run from the lowest maximum up, so 40 comes before 70, and `toSorted` leaves the
  // card's own list as it is. A validation with 0 cases is still mentioned.
  return {
    summary: `${name} ${shownSetupGrade(grade)} · ${audioNumber(score)} / 100`,
    text: lines([
      Number.isFinite(rawScore) && `Score avant plafonds ${audioNumber(rawScore)} / 100`,
      ...components.map(
        ({ label, score: points, max, detail }) =>
          `${label} · ${audioNumber(points)} / ${audioNumber(max)}. ${detail}`,
      ),
      ...caps.toSorted((a, b) => a.maximum - b.maximum).map(({ reason }) => reason),
      historyText(card),
      validationCases !== undefined &&
        `Contrôle historique séparé · ${audioNumber(validationCases)} cas · ${verdict}.`,
    ]),
  };
}

/** How many contracts a scenario would have and why, or what it waits for. */
export function sizingDetails(card: ScenarioCard | undefined): CardDetails | undefined {
  if (!card) return undefined;
  const { quantity, rewardRiskNote, available, message, technicalRisk, entryIssue, status } = card;
  const reason = available ? undefined : [message, technicalRisk?.reason].filter(Boolean).join(' ');
  // An empty quantity detail falls back to the reason, which is set just for an unavailable card.
  // An available card with neither note nor detail therefore yields no details at all.
  const text = lines([rewardRiskNote, quantity?.detail || reason]);
  if (!text) return undefined;
  // An issue with the entry takes the place of the quantity's own reason.
  const summary = quantity
    ? [quantity.text, entryIssue ?? quantity.reason].filter(Boolean).join(' · ')
    : (status ?? '');
  return { summary, text };
}
