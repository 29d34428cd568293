/*
 * Weights the frequencies of a forecast's scenarios by how far each agrees with the journal's
 * direction, then scales the results so that they sum to 1. Two gates come first, one for the bias
 * and one for the forecast; if either fails, the caller gets back the very object it passed.
 * Otherwise it gets a copy with the scores, a context that describes the bias and a longer status.
 * Nothing is kept between calls.
 */
import type { RecognitionBias } from '../../journal/pass/recognition-bias';
import {
  areSharesComplete,
  fewestAnalogs,
  reweightingMethod,
  scenarioDirection,
} from '../../journal/statistics/scenarios';
import { minute } from '../../market-time/time/clock';
import type { JointContext, ScenarioForecast } from './types';

/**
 * Milliseconds, so a bias counts for 15 seconds after its `asOf`.
 */
const biasLifetime = 15_000;
/** The most that a bias could multiply a frequency by. */
const fullWeight = 1.5;
const weak = { level: 0.33, word: 'faible' };
const strengths: Partial<Record<string, typeof weak>> = {
  normal: { level: 0.58, word: 'modéré' },
  strong: { level: 0.83, word: 'fort' },
};

const strengthOf = ({ strength = '' }: RecognitionBias) => strengths[strength] ?? weak;
/**
 * A bias dated after `now` is refused as well as an old one, and so is a direction of 0.
 */
const isFresh = ({ direction, asOf }: RecognitionBias, now: number) =>
  Math.abs(direction) === 1 && asOf <= now && now - asOf <= biasLifetime;

/**
 * The defaults make a missing field fail its check: a NaN `asOf`, for one, makes the comparison
 * with `now` false.
 */
function canWeigh(forecast: ScenarioForecast, now: number): boolean {
  const { direction = 0, horizon = 0, sampleSize = 0, asOf = Number.NaN, allScenarios: all = [] } = forecast;
  if (forecast.illustrative || forecast.allowJournal === false) return false;
  if (Math.abs(direction) !== 1 || sampleSize < fewestAnalogs) return false;
  if (!(horizon > 0 && asOf <= now && now <= asOf + horizon * minute)) return false;
  // Scores are looked up by key afterwards, so a duplicate key would hand one scenario the score
  // of another.
  const isDistinct = all.length >= 2 && new Set(all.map(({ key }) => key)).size === all.length;
  return isDistinct && areSharesComplete(all.map(({ frequency }) => frequency));
}

function jointContextOf(journal: RecognitionBias, reference: number | undefined): JointContext {
  const { direction, asOf, strength, horizonLabel, newsAdjusted } = journal;
  const label = [`Journal ${direction > 0 ? 'haussier' : 'baissier'}`, horizonLabel]
    .filter(Boolean)
    .join(' · ');
  const detail =
    `${label} (${strengthOf(journal).word})${newsAdjusted ? ' · nouvelles intégrées' : ''}. ` +
    'Score croisé estimé : fréquences des analogues pondérées par la concordance directionnelle. ' +
    'Influence bornée, sans nouveaux cas ni validation d’un gain de précision. ' +
    'Les fréquences historiques et les targets restent inchangés.';
  const conflict = direction !== reference;
  return { direction, conflict, label, detail, asOf, strength, method: reweightingMethod, calibrated: false };
}

/** Adds scores weighted with the journal's fresh bias beside a forecast's frequencies, which stay as they are. */
export function combineRecognitionJournal<Forecast extends ScenarioForecast | undefined>(
  forecast: Forecast,
  journal: RecognitionBias | undefined,
  now: number,
): Forecast {
  if (!forecast || !journal || !isFresh(journal, now) || !canWeigh(forecast, now)) return forecast;
  const weighted = (forecast.allScenarios ?? []).map(scenario => {
    const alignment = scenarioDirection(scenario.key, (forecast.direction ?? 0) * journal.direction);
    // A strong bias gives 1.5 ** 0.83 ≈ 1.40 for alignment 1, 0.71 for -1 and 1 for 0. Frequencies
    // of 0.5, 0.3 and 0.2 with these alignments weigh 0.70, 0.21 and 0.20, and end as about 0.63,
    // 0.19 and 0.18.
    const weight = (scenario.frequency ?? 0) * fullWeight ** (strengthOf(journal).level * alignment);
    return { scenario, alignment, weight };
  });
  const total = weighted.reduce((sum, { weight }) => sum + weight, 0);
  const allScenarios = weighted.map(({ scenario, alignment, weight }) => ({
    ...scenario,
    historicalFrequency: scenario.frequency,
    jointFrequency: weight / total,
    journalAlignment: alignment,
  }));
  // `map` makes a new array, so the sort leaves the forecast's own order alone. A scenario with no
  // counterpart in `allScenarios` gets no score and sorts as 0.
  const scenarios = forecast.scenarios
    ?.map(scenario => ({
      ...scenario,
      historicalFrequency: scenario.frequency,
      jointFrequency: allScenarios.find(({ key }) => key === scenario.key)?.jointFrequency,
    }))
    .sort((a, b) => (b.jointFrequency ?? 0) - (a.jointFrequency ?? 0));
  const jointContext = jointContextOf(journal, forecast.direction);
  const status = [forecast.status, jointContext.detail].filter(Boolean).join(' ');
  return { ...forecast, allScenarios, scenarios, jointContext, status };
}
