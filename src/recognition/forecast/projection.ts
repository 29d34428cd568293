import { fewestTargetCases } from '../../journal/statistics/scenarios';
import { roundToTick } from '../../market-time/levels/price-grid';
import { averagePath } from '../search/summary';
import type { PathCandle, RecognitionCategory, RecognitionMatch, RecognitionResult } from '../search/types';
import { displayCandles } from './display-candles';
import type { ProjectedScenario, TargetScenario } from './types';

/** The candles that stand for the futures of a result. */
export interface RecognitionProjection {
  scenarios: ProjectedScenario[];
  /** The mean future of all analogs, as it was counted and as it is drawn. */
  path: PathCandle[];
  displayPath: PathCandle[];
  illustrative: boolean;
}

const projections = new WeakMap<RecognitionResult, Omit<RecognitionProjection, 'illustrative'>>();

function projectAll(result: RecognitionResult) {
  const cutoff = Math.min(result.asOf, result.pattern[0]?.time ?? Infinity);
  const observed = result.matches.filter(({ futureEnd }) => futureEnd <= cutoff);
  const shape = (path: PathCandle[], matches: RecognitionMatch[]) =>
    displayCandles(
      path,
      matches.map(({ future }) => future),
      result,
    );
  const scenarios = result.categories.flatMap((category): ProjectedScenario[] => {
    const { key, count, path } = category;
    const matches = observed.filter(match => match.category === key);
    if (result.enough && path.length) return [{ ...category, path: shape(path, matches) }];
    const mean = path.length ? path : averagePath(matches);
    return count && mean.length ? [{ key, count, path: shape(mean, matches), illustrative: true }] : [];
  });
  return { scenarios, path: result.path, displayPath: shape(result.path, observed) };
}

/** The projected candles of the ticked scenarios, made once a result; nothing when there is none to draw. */
export function recognitionProjection(
  result: RecognitionResult | undefined,
  selected: Record<RecognitionCategory, boolean>,
): RecognitionProjection | undefined {
  if (!result) return undefined;
  const all = projections.get(result) ?? projectAll(result);
  projections.set(result, all);
  const scenarios = all.scenarios.filter(({ key }) => selected[key]);
  if (!scenarios.length) return undefined;
  return { ...all, scenarios, illustrative: scenarios.every(({ illustrative }) => illustrative) };
}

/** The scenarios of a result with the mean close of their analogs at the horizon, on the tick grid. */
export function recognitionTargetScenarios(
  { categories, anchor }: Pick<RecognitionResult, 'categories' | 'anchor'>,
  tick = 0.25,
): TargetScenario[] {
  return categories.map(scenario => {
    const { count, change = Number.NaN } = scenario;
    const isKnown = count >= fewestTargetCases && Number.isFinite(change) && anchor > 0;
    return {
      ...scenario,
      target: isKnown ? roundToTick(anchor + change, tick) : undefined,
      targetCount: count,
    };
  });
}
