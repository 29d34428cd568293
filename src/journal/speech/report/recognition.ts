import { minute } from '../../../market-time/time/clock';
import { whole } from '../../../shell/formats';
import { audioNumber } from '../../formats';
import { projectionScenarios } from '../../statistics/forecast-cue';
import {
  areSharesComplete,
  fewestAnalogs,
  fewestTargetCases,
  recognitionLabels,
  recognitionTargetTag,
  reweightingMethod,
} from '../../statistics/scenarios';
import type { CueLine, RecognitionCue } from '../../types';

/** One way in which the chart may go on, as the chart recognition counted it. Shares run from 0 to 1. */
export interface RecognizedScenario {
  key: string;
  frequency?: number;
  /** The same, weighted with the journal's bias. */
  jointFrequency?: number;
  /** The mean closing price of its cases, and how many there are. */
  target?: number;
  targetCount?: number;
  count?: number;
}

/** What the chart recognition says of the chart. */
export interface RecognitionSummary extends Partial<RecognitionCue> {
  enabled?: boolean;
  /** French text. */
  status?: string;
  pending?: boolean;
  /** False for the analysis of a file. */
  allowJournal?: boolean;
  /** There are too few cases to count with. */
  illustrative?: boolean;
  sampleSize?: number;
  allScenarios?: readonly RecognizedScenario[];
  scenarios?: readonly RecognizedScenario[];
  jointContext?: { method?: string; direction?: number };
  unit?: string;
}

/** The chart recognition at a time, with the forecast that the chart can draw. */
export interface RecognitionVoiceInput {
  summary?: RecognitionSummary;
  forecast?: RecognitionCue;
  pending?: boolean;
  now?: number;
  frame?: string;
  unit?: string;
}

/** The forecast of the chart in French sentences, or why there is none. */
export interface RecognitionVoiceReport {
  available: boolean;
  text: string;
  /** The prices of the scenarios. */
  lines: readonly CueLine[];
  summary?: RecognitionSummary;
  frame?: string;
  unit?: string;
  signature: string;
}

const scenarioKeys: readonly string[] = ['continuation', 'correction', 'reversal', 'neutral', 'other'];

function soundScenarios({ allScenarios, scenarios = [] }: RecognitionSummary) {
  const known = (allScenarios ?? scenarios).filter(({ key }) => scenarioKeys.includes(key));
  const isSound =
    new Set(known.map(({ key }) => key)).size === known.length &&
    areSharesComplete(known.map(({ frequency }) => frequency));
  return isSound ? known : [];
}

/** Why nothing can be said in figures; nothing when it can. */
function unavailable(
  { summary, pending }: RecognitionVoiceInput,
  unit: string | undefined,
  now: number,
): string | undefined {
  if (!summary) return pending ? pendingText(unit) : 'Aucune prévision active pour le graphique actuel.';
  const { enabled, status, asOf = Number.NaN, horizon = Number.NaN, sampleSize = Number.NaN } = summary;
  if (enabled === false) return status || 'Chart Recognition est désactivé.';
  if (pending || summary.pending) return pendingText(unit, status);
  if (summary.allowJournal === false)
    return 'Cette analyse de fichier ne correspond pas à une prévision actuelle du graphique.';
  const isCurrent = horizon > 0 && asOf <= now && now < asOf + horizon * minute;
  if (!isCurrent) return status || 'Prévision absente ou expirée pour le graphique actuel.';
  if (summary.illustrative || !(Number.isSafeInteger(sampleSize) && sampleSize >= fewestAnalogs)) {
    const cases = Number.isInteger(sampleSize) ? `, ${whole(sampleSize)} cas` : '';
    return `Historique comparable insuffisant${cases}. Aucune probabilité chiffrée.`;
  }
  return soundScenarios(summary).length
    ? undefined
    : 'Répartition des scénarios non vérifiée ; aucune fréquence chiffrée.';
}

const pendingText = (unit: string | undefined, status = '') =>
  `Calcul de la prévision en cours${unit ? ` sur le graphique ${unit}` : ''}. ${status}`.trim();

/** How a scenario is called and where it leads, in a trend of this direction. */
function namedScenario(key: string, direction: number): { label: string; side: number } {
  const scenario = projectionScenarios(direction).find(known => known.key === key);
  return { label: scenario?.label ?? recognitionLabels.neutral, side: scenario?.direction ?? 0 };
}

function targetLine({ key }: RecognizedScenario, label: string, side: number, price: number): CueLine {
  return {
    label: `Chart Recognition · ${label}`,
    tag: recognitionTargetTag(key, side),
    kind: 'recognition-target',
    price,
    color: side > 0 ? '#79e4ba' : side < 0 ? '#ff9eab' : '#c3e2ff',
  };
}

/** Whether the forecast of the chart is still being computed. */
export const isRecognitionPending = (input: RecognitionVoiceInput | undefined): boolean =>
  Boolean(input?.pending || input?.summary?.pending);

/** Tells the forecast of the chart: how often each scenario followed charts like this one. */
export function recognitionVoiceSummary(
  input: RecognitionVoiceInput,
  now = Date.now(),
): RecognitionVoiceReport {
  const { summary } = input;
  const frame = summary?.frame ?? input.frame;
  const unit = summary?.unit ?? input.unit;
  const reason = unavailable(input, unit, now);
  if (!summary || reason !== undefined) {
    const text = `Chart Recognition. ${reason}`;
    return { available: false, text, lines: [], frame, unit, signature: [frame, reason].join(':') };
  }

  const { asOf, horizon, sampleSize, direction = 0, jointContext } = summary;
  const scenarios = soundScenarios(summary);
  const isCombined =
    jointContext?.method === reweightingMethod &&
    areSharesComplete(scenarios.map(({ jointFrequency }) => jointFrequency));
  const lines: CueLine[] = [];
  const sentences = scenarios.map(scenario => {
    const { key, frequency = 0, jointFrequency = 0, target = 0, targetCount, count } = scenario;
    const { label, side } = namedScenario(key, direction);
    const cases = targetCount ?? count ?? 0;
    const parts = [label];
    if (isCombined) parts.push(`estimation combinée ${audioNumber(100 * jointFrequency)} pour cent`);
    parts.push(`fréquence historique ${audioNumber(100 * frequency)} pour cent`);
    if (target > 0 && target < Infinity && Number.isSafeInteger(cases) && cases >= fewestTargetCases) {
      parts.push(`cible moyenne de clôture ${audioNumber(target)}`);
      lines.push(targetLine(scenario, label, side, target));
    }
    return `${parts.join(', ')}.`;
  });
  const combined = isCombined ? ' combiné au biais du Journal du marché' : '';
  const chart = unit ? `, graphique ${unit}` : '';
  return {
    available: true,
    text: [
      `Chart Recognition${combined}${chart}, horizon ${audioNumber(horizon)} minutes, ${whole(sampleSize)} cas historiques comparables.`,
      ...sentences,
      'Ces fréquences historiques ne sont pas des probabilités de gain validées pour le prochain trade.',
    ].join(' '),
    lines,
    summary,
    frame,
    unit,
    signature: JSON.stringify([
      ...[frame, asOf, horizon, sampleSize, direction, isCombined && jointContext?.direction],
      scenarios.map(({ key, frequency, jointFrequency, target }) => [
        ...[key, frequency, isCombined && jointFrequency, target],
      ]),
    ]),
  };
}
