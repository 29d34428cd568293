/*
 * Turns a forecast, which may be missing or hold just a status, into the texts and numbers of the
 * scenario box. The full model has a rising and a falling row for each directional key; the
 * compact one picks a single row per key, following the forecast's trend, and adds a heading and a
 * note. Absent data gives placeholders and fallback texts instead of an error. A separate function
 * words the comparison with the journal's forecast. Everything is computed from the arguments,
 * without shared state.
 */
import {
  directionalKeys,
  directionalScenarioLabel,
  isPrimaryRecognition,
  isShare,
  recognitionLabels,
  scenarioDirection,
  withArrow,
} from '../../journal/statistics/scenarios';
import type { JournalForecast } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import { whole } from '../../shell/formats';
import { recognitionReferenceLabel } from '../search/trend';
import { pointsText, shareText } from './formats';
import type { JointContext, ScenarioForecast } from './types';

/** One scenario in one direction; a placeholder has the direction 0. */
export interface ScenarioRow {
  key: (typeof directionalKeys)[number];
  direction: number;
  label: string;
  shortLabel: string;
  target?: number;
  targetValue: string;
  /** The weighted score where there is one, else the frequency. */
  probability?: number;
  /**
   * The plain frequency, also when no weighting took place; unlike `probability` it doesn't pass
   * through `isShare`.
   */
  historicalProbability?: number;
  value: string;
}

/** What the scenario box shows. */
export interface CompactScenarioModel {
  rows: ScenarioRow[];
  source: string;
  fullSource: string;
  note: string;
  jointContext?: JointContext;
}

/**
 * An empty `allScenarios` still wins over `scenarios`, since `??` passes over just null and
 * undefined.
 */
const itemsOf = ({ allScenarios, scenarios = [] }: ScenarioForecast) => allScenarios ?? scenarios;
const isFilled = ({ probability, target }: ScenarioRow) => probability !== undefined || target !== undefined;

/**
 * With an anchor of 100, a target of 95 shows a distance of −5 points and then the target itself.
 * The sign is set by hand, so the distance is formatted without one; a target equal to the anchor
 * gets a plus.
 */
function targetText(target: number | undefined, anchor: number | undefined): string {
  if (target === undefined) return 'Target —';
  if (anchor === undefined) return pointsText(target);
  return `${target < anchor ? '−' : '+'}${pointsText(Math.abs(target - anchor))} pts → ${pointsText(target)}`;
}

/**
 * A direction of 0 matches no item, which is how a placeholder row is made. An item's own
 * direction comes before the one derived from its key and the forecast's trend.
 */
function scenarioRow(forecast: ScenarioForecast, key: ScenarioRow['key'], direction: number): ScenarioRow {
  const item = itemsOf(forecast).find(
    each =>
      direction &&
      each.key === key &&
      (each.direction ?? scenarioDirection(key, forecast.direction)) === direction,
  );
  const share = item?.jointFrequency ?? item?.frequency;
  const probability = isShare(share) ? share : undefined;
  // Zero, negative, NaN and infinite targets all become undefined, so they show as a dash and
  // don't make the row count as filled.
  const target = item?.target && item.target > 0 && item.target < Infinity ? item.target : undefined;
  return {
    key,
    direction,
    target,
    probability,
    label: directionalScenarioLabel(key, direction),
    shortLabel: withArrow(recognitionLabels[key], direction),
    targetValue: targetText(target, forecast.anchor),
    historicalProbability: item?.frequency,
    value: shareText(probability),
  };
}

/** The three scenarios of a forecast, each rising and falling. */
export function forecastScenarioModel(forecast: ScenarioForecast = {}): {
  rows: ScenarioRow[];
  source: string;
} {
  // Rising comes before falling within each key. The compact model relies on this order when there
  // is no trend to choose by.
  return {
    rows: directionalKeys.flatMap(key => [1, -1].map(direction => scenarioRow(forecast, key, direction))),
    source: forecast.sourceTitle ?? forecast.title ?? 'Scénarios du forecast',
  };
}

function heading(forecast: ScenarioForecast | undefined): string {
  if (!forecast) return 'Forecast';
  const { horizon, direction, minutes } = forecast;
  if (!horizon) return 'Projection du biais';
  const trend = direction === 1 ? 'Haussier' : direction === -1 ? 'Baissier' : 'Neutre';
  return `${trend}${minutes ? ` · ${minutes} min` : ''} · Forecast ${horizon} min`;
}

/**
 * The order of the cases matters: a joint context outranks the illustrative mark, and the waiting
 * text appears only if no row has a probability or a target.
 */
function origin(forecast: ScenarioForecast, rows: ScenarioRow[]): string {
  const { jointContext, illustrative, status, sampleSize, horizonMs } = forecast;
  const cases = sampleSize === undefined ? '' : ` · ${whole(sampleSize)} cas`;
  if (jointContext)
    return `${withArrow('Principal : Chart Recognition + biais du Journal', jointContext.direction)}${cases} · scores estimés`;
  if (illustrative) return `Illustratif${cases} · probas n/d`;
  if (status && !rows.some(isFilled)) return 'Calcul en cours ou indisponible — voir Réglages.';
  // The journal's own projection counts all its comparable cases, not the 50 nearest.
  return `${horizonMs === undefined ? 'Fréquences du Top 50' : 'Fréquences historiques'}${cases}`;
}

/**
 * The directional rows leave out the neutral or other share, so the note carries it. After
 * weighting it shows the score first and the frequency in brackets.
 */
function restText(forecast: ScenarioForecast): string {
  const rest = itemsOf(forecast).find(({ key }) => key === 'neutral' || key === 'other');
  if (forecast.illustrative || rest?.frequency === undefined) return '';
  const { frequency, jointFrequency } = rest;
  const history = jointFrequency === undefined ? '' : ` (hist. ${shareText(frequency)})`;
  return `Neutre / autres ${shareText(jointFrequency ?? frequency)}${history}`;
}

function noteOf(forecast: ScenarioForecast | undefined, rows: ScenarioRow[]): string {
  if (!forecast) return 'Choisis l’horizon puis Calculer.';
  const { remaining, partial, trendReference, direction = 0 } = forecast;
  // The filter drops empty strings, false and undefined. `remaining` is compared with undefined so
  // that 0 minutes are still shown.
  const parts = [
    origin(forecast, rows),
    restText(forecast),
    remaining !== undefined && `Reste ${remaining} min`,
    partial && 'Bougie partielle',
    recognitionReferenceLabel({ trendReference, direction }),
  ];
  return parts.filter(Boolean).join(' · ');
}

/** The three scenarios in the directions that the forecast's trend gives them, with a heading and a note. */
export function compactForecastScenarioModel(forecast?: ScenarioForecast): CompactScenarioModel {
  const full = forecastScenarioModel(forecast);
  const rows = directionalKeys.map(key => {
    const side = scenarioDirection(key, forecast?.direction);
    // If the scenario has a side, its row is taken even when empty. Without one, the first filled
    // row is taken, so a rising row wins over a falling one.
    const found = full.rows.find(row => row.key === key && (side ? row.direction === side : isFilled(row)));
    return found ?? scenarioRow({}, key, 0);
  });
  const jointContext = forecast?.jointContext;
  const fullSource = jointContext ? `${full.source}. ${jointContext.detail}` : full.source;
  return { rows, source: heading(forecast), fullSource, note: noteOf(forecast, rows), jointContext };
}

/** Why the percentages of the two forecasts can't be compared with each other; empty unless there are two. */
export function forecastModelComparison(
  recognition: ScenarioForecast | undefined,
  journal: Pick<JournalForecast, 'key' | 'direction' | 'horizonMs'> | undefined,
): string {
  if (!recognition?.horizon || recognition.allowJournal === false || !journal) return '';
  // A search that gave nothing has no percentages, and no unit to compare.
  if (recognition.frame === undefined) return '';
  const { frame, direction, horizon } = recognition;
  // Two forecasts that both lack a trend don't count as going the same way.
  const isSameWay = Boolean(direction) && direction === journal.direction;
  const trends = isSameWay ? 'Même sens de référence' : 'Références de tendance différentes';
  // The journal gives its horizon in milliseconds; converted to minutes, it can be compared with
  // the recognition's `horizon`.
  const minutes = journal.horizonMs / minute;
  return [
    isPrimaryRecognition(recognition) ? 'Prévision/POT secondaire. ' : '',
    frame === journal.key ? trends : 'Unités de référence différentes',
    `. Horizon Chart Recognition : ${horizon} min ; Prévision/POT : ${pointsText(minutes)} min. `,
    horizon === minutes ? 'Échantillons et critères différents' : 'Horizons et échantillons différents',
    ' : pourcentages à comparer séparément.',
  ].join('');
}
