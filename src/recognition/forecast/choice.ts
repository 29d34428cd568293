import { currentPotProjection } from '../../journal/statistics/projection/projection';
import { shownProjection } from '../../journal/statistics/projection/projection-plan';
import { isPrimaryRecognition, recognitionLabels } from '../../journal/statistics/scenarios';
import type { CueLine, JournalForecast, VisualCue } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import type { PathCandle } from '../search/types';
import type { ScenarioForecast } from './types';

/** A scenario with candles to draw. */
export interface PlotScenario {
  key: string;
  path: readonly PathCandle[];
  illustrative?: boolean;
}

/** All that may be shown as a forecast in one pass. */
export interface ForecastOffers {
  now: number;
  unitKey: string;
  /** Forecasts are visible, and the chart has candles and follows its live end. */
  allowed: boolean;
  focus?: VisualCue;
  journal?: JournalForecast;
  recognition?: ScenarioForecast;
  /** What the recognition says when it has nothing to draw. */
  summary?: ScenarioForecast;
}

/** What one pass shows of the forecasts. At most one of `pot` and `paths` is drawn. */
export interface ForecastChoice {
  /** The journal's projection, when it is the one drawn. */
  pot?: JournalForecast;
  /** The journal's projection behind the recognition's: only its counted targets are named. */
  potBehind?: JournalForecast;
  paths: PlotScenario[];
  /** The forecast whose targets stand on the price axis. */
  targets?: ScenarioForecast;
  spokenTargets: CueLine[];
  /** What the scenario box shows. */
  presented?: ScenarioForecast;
  /** The journal's projection in words. */
  readout?: JournalForecast;
  isSecondary: boolean;
}

/** The steps of a path that end after now. */
export const stepsAhead = (path: readonly PathCandle[], asOf: number, now: number): PathCandle[] =>
  path.filter(({ offset }) => now < asOf + offset * minute);

/** The scenarios of a forecast that have candles, in the order of their lanes. */
export function recognitionPlotScenarios(forecast: ScenarioForecast | undefined): PlotScenario[] {
  return Object.keys(recognitionLabels).flatMap(key => {
    const { path, illustrative } = forecast?.scenarios?.find(each => each.key === key) ?? {};
    return path?.length ? [{ key, path, illustrative }] : [];
  });
}

/** Whether a spoken step is about the recognition of the unit on screen, and still holds. */
function isRecognitionStep({ focus, unitKey, now }: ForecastOffers): boolean {
  if (focus?.forecastKind !== 'recognition') return false;
  const forecast = focus.recognitionForecast;
  if (!forecast) return focus.frame === unitKey;
  return (
    forecast.frame === unitKey && forecast.asOf <= now && now < forecast.asOf + forecast.horizon * minute
  );
}

function spokenTargetsOf(offers: ForecastOffers): CueLine[] {
  const { focus } = offers;
  if (!focus) return [];
  const isOther = focus.forecastKind === 'recognition' && !isRecognitionStep(offers);
  return [...(isOther ? [] : [focus]), ...(focus.layers ?? [])]
    .flatMap(({ lines = [] }) => lines)
    .filter(({ kind }) => kind === 'recognition-target');
}

const hasPaths = (forecast: JournalForecast | undefined) => Boolean(forecast?.paths?.[0]?.length);

/** A spoken step has the chart to itself; otherwise the recognition comes before the journal's projection. */
function chooseDrawing(offers: ForecastOffers) {
  const { focus, journal, recognition, now } = offers;
  const focused = currentPotProjection(focus?.forecast, now);
  if (focus?.forecastKind === 'pot' && hasPaths(focused))
    return { pot: focused, paths: [], spokenTargets: [] };

  const spokenTargets = spokenTargetsOf(offers);
  const spoken = focus?.recognitionForecast;
  if (isRecognitionStep(offers) && (spoken || spokenTargets.length)) {
    const paths = recognitionPlotScenarios(spoken)
      .map(scenario => ({ ...scenario, path: stepsAhead(scenario.path, spoken!.asOf, now) }))
      .filter(({ path }) => path.length);
    return { paths, targets: spoken, spokenTargets };
  }
  const pot = currentPotProjection(journal, now) ?? focused;
  const paths = recognitionPlotScenarios(recognition);
  if (paths.length) return { paths, targets: recognition, potBehind: pot, spokenTargets: [] };
  return hasPaths(pot) ? { pot, paths, spokenTargets: [] } : { paths, spokenTargets };
}

function choosePresented(offers: ForecastOffers, journal: JournalForecast | undefined) {
  const { focus, recognition, summary } = offers;
  if (!focus?.forecastKind) return recognition ?? summary ?? journal;
  const spoken = isRecognitionStep(offers) ? focus.recognitionForecast : undefined;
  const model = focus.forecastKind === 'pot' ? journal : spoken;
  return model ?? { sourceTitle: focus.title, status: focus.summary?.join(' · ') };
}

/** Chooses once for the canvas, the price axis, the scenario box and the readout, so that they tell the same. */
export function chooseForecast(offers: ForecastOffers): ForecastChoice {
  const { allowed, focus, recognition, now } = offers;
  const journal = shownProjection(focus, offers.journal, now);
  return {
    ...(allowed ? chooseDrawing(offers) : { paths: [], spokenTargets: [] }),
    presented: choosePresented(offers, journal),
    readout: allowed ? journal : undefined,
    isSecondary: !focus?.forecastKind && isPrimaryRecognition(recognition),
  };
}

/** The minutes that the presented forecast looks ahead. */
export function presentedMinutes({ presented }: ForecastChoice): number | undefined {
  return presented?.horizonMs ? presented.horizonMs / minute : presented?.horizon;
}
