/*
 * Turns the search results in the state into what the chart draws, what the sidebar tells and what
 * the spoken journal may say. Each path first asks `stillValid` whether a result fits the asked
 * chart, unit and time. The spoken report builds on the scenario summary, and where that has no
 * figures for the chart it explains why and may start a search itself. A result from a file is
 * kept apart from the chart's own, which goes first while it holds.
 */
import { fewestAnalogs } from '../../journal/statistics/scenarios';
import { minute } from '../../market-time/time/clock';
import { stepsAhead } from '../forecast/choice';
import { recognitionProjection, recognitionTargetScenarios } from '../forecast/projection';
import type {
  FullSummary,
  RecognitionForecast,
  RecognitionReport,
  RecognitionSummary,
  ShortSummary,
} from '../forecast/types';
import type { Comparison } from './comparison';
import { type Asked, type Found, type RecognitionState, stillValid } from './state';

const pending = { pending: true, status: 'Comparaison historique du graphique en cours.' } as const;
const withoutCandles = { status: 'Le graphique actuel doit recevoir des bougies avant la comparaison.' };

function reading({ result, frame }: Found, tickSize: number | undefined) {
  const { minutes, trendReference, direction, anchor, asOf, horizon, n: sampleSize } = result;
  const allScenarios = recognitionTargetScenarios(result, tickSize);
  return { frame, minutes, trendReference, direction, anchor, asOf, horizon, sampleSize, allScenarios };
}

/** What is still to come of the chart's result. */
export function chartProjection(state: RecognitionState, asked: Asked): RecognitionForecast | undefined {
  // With a file as the source, `current` belongs to the file, so the chart draws from `live`
  // instead.
  const found = stillValid(state, state.source === 'file' ? state.live : state.current, asked);
  const projection = recognitionProjection(found?.result, state.settings);
  if (!found || !projection) return undefined;
  const { asOf, horizon, minutes, partialMinutes } = found.result;
  // Steps that are already past are cut from each path, and a scenario with none left is dropped.
  const scenarios = projection.scenarios
    .map(scenario => ({ ...scenario, path: stepsAhead(scenario.path, asOf, asked.now) }))
    .filter(({ path }) => path.length);
  if (!scenarios.length) return undefined;
  // With a horizon of 10 minutes, 3.5 minutes after `asOf`, `remaining` is ceil(-3.5 + 10) = 7.
  // The same horizon on 15-minute candles sets `partial`, because 10 is not a multiple of 15.
  return {
    ...reading(found, asked.market?.contract?.tickSize),
    scenarios,
    sourceTitle: `Chart Recognition · ${minutes} min · horizon ${horizon} min`,
    illustrative: projection.illustrative,
    meanPath: stepsAhead(projection.path, asOf, asked.now),
    remaining: Math.max(0, Math.ceil((asOf - asked.now) / minute + horizon)),
    partial: partialMinutes > 0 || horizon % minutes !== 0,
    isProvisional: found.isProvisional,
  };
}

function fullStatus({ result }: Found, isDrawn: boolean): string {
  if (!isDrawn) return 'Bougies du forecast masquées : coche Dessiner dans Chart Recognition.';
  return result.enough
    ? 'Fréquences des analogues retenus; targets conditionnels à chaque scénario.'
    : `Historique comparable insuffisant (${result.n}/${fewestAnalogs} cas). Pas de pourcentage calibré.`;
}

/** The frequencies and targets of the valid result, else how the last attempt went. */
export function scenarioSummary(state: RecognitionState, asked: Asked): RecognitionSummary | undefined {
  const { enabled, source, settings, imported, current } = state;
  if (!enabled) return undefined;
  const { horizon } = settings;
  const sourceTitle = `Chart Recognition · forecast ${horizon} min`;
  const full = (found: Found): FullSummary => ({
    ...reading(found, asked.market?.contract?.tickSize),
    sourceTitle,
    unit: `${found.result.minutes} min`,
    allowJournal: true,
    illustrative: !found.result.enough,
  });
  const isFile = source === 'file';
  // A chart result that still holds is preferred to the file's, and goes out with `allowJournal`
  // true.
  const behindFile = isFile && stillValid(state, state.live, asked);
  if (behindFile) return full(behindFile);
  const found = stillValid(state, current, asked);
  if (found) {
    const name = isFile ? `Fichier ${imported?.name}` : 'Chart Recognition';
    return {
      ...full(found),
      allowJournal: !isFile,
      sourceTitle: `${name} · ${found.result.minutes} min · forecast ${horizon} min`,
      status: fullStatus(found, settings.draw),
    };
  }
  // Comes before the check of `attempted`, since an awaited search has not begun and would
  // otherwise yield nothing.
  if (state.isAwaited) return { horizon, sourceTitle, status: pending.status };
  if (!state.attempted) return undefined;
  // A result is held but no longer fits, so its closing words would mislead. Without one, the
  // status tells of the running, failed or cancelled search.
  const status = current ? 'Forecast expiré ou unité changée : clique sur Calculer.' : state.status;
  return { horizon, sourceTitle, status };
}

/** Why the voice has no figures of the chart; starts the search that would give some. */
function missingSummary(state: RecognitionState, asked: Asked, comparison: Comparison): ShortSummary {
  const { view, ready, search, settings } = state;
  // The captured view must be the very market object and unit asked about, or its shape would
  // answer for another chart.
  if (!view || view.state !== asked.market || view.unitKey !== asked.frame) return withoutCandles;
  if (!ready || search) return pending;
  const { snapshot, refusal } = comparison.shape();
  if (!snapshot) return { status: refusal };
  // The order matters: further down `searchOnce` would start a search without the candle that is
  // still awaited.
  if (!state.attempted && comparison.awaitsCandle(snapshot)) return pending;
  // Written as a negation so that a `now` that is not a number is refused too.
  if (!(asked.now >= snapshot.asOf)) return withoutCandles;
  // With `asOf` at 10:00 and a horizon of 10 minutes, a search is refused from 10:10 on, as
  // nothing of its forecast would lie ahead.
  if (asked.now >= snapshot.asOf + settings.horizon * minute)
    return { status: 'Les dernières bougies du graphique sont trop anciennes pour une prévision actuelle.' };
  // This question has an effect: it can start the search, whose figures a later call then finds.
  if (comparison.searchOnce(snapshot)) return pending;
  return { status: state.status || 'Aucun résultat de comparaison disponible pour cet instantané.' };
}

/** What the spoken journal may say of the recognition. */
export function audioSummary(
  state: RecognitionState,
  asked: Asked,
  comparison: Comparison,
): RecognitionReport {
  const { now, frame } = asked;
  const report = { now, frame, unit: state.view?.unit?.label ?? '? min' };
  if (!state.enabled)
    return { ...report, summary: { enabled: false, status: 'Chart Recognition est désactivé.' } };
  const summary = scenarioSummary(state, asked);
  // Only a full summary carries `asOf`; the short ones have just a status and go on to the cases
  // below.
  if (summary && 'asOf' in summary) {
    // Figures from a file or from too few analogues are not passed on as a forecast.
    const forecast =
      summary.allowJournal && !summary.illustrative ? chartProjection(state, asked) : undefined;
    return { ...report, summary, forecast: forecast?.illustrative ? undefined : forecast };
  }
  // Returns before `missingSummary`, which would examine the chart and perhaps start a search
  // although the file is the source.
  if (state.source === 'file') return { ...report, summary: summary ?? { allowJournal: false } };
  return { ...report, summary: missingSummary(state, asked, comparison) };
}
