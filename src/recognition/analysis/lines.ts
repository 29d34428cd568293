/*
 * Turns one analysis view into the French text of the section. Sentences leave under the name of
 * their place, cards as triples of name, value and note, and the latest errors as rows of cells.
 * Nothing here touches the page: the functions read the view and pass its numbers through the
 * shared formats, where a value with a unit that is not finite becomes the missing mark. The
 * painter looks places up by the keys of `analysisLines`, so these must match the `data-part`
 * names in the markup.
 */
import { MIN_SAMPLE } from '../audit/errors/completed';
import type { ErrorMetrics } from '../audit/errors/metrics';
import type { Stability } from '../audit/errors/windows';
import { count, dateTime, fixed, points, share, signed, withUnit } from './formats';
import type { AnalysisView } from './view';

/**
 * The words describe the error, not the model: a falling RMSE is an improvement. 'insufficient'
 * has no entry because `stabilityLine` answers it before it looks here.
 */
const trends = {
  improving: 'récent en baisse',
  stable: 'approximativement stable',
  deteriorating: 'récent en hausse',
};

/**
 * The span runs from the origin of the first record to the target of the last, so it relies on
 * `records` being in order of time.
 */
function scopeLine({ chosen, measures: { records }, pending }: AnalysisView): string {
  if (!chosen) return 'Les prévisions seront enregistrées avec leur unité et leur horizon.';
  const span = records.length
    ? `${dateTime(records[0].originTime)} → ${dateTime(records.at(-1)!.targetTime)} NY`
    : 'aucune échéance complète';
  return `${chosen.label} · ${span}${pending ? ` · ${count(pending)} en attente` : ''}`;
}

function sampleNote(n: number): string {
  if (!n)
    return 'Aucun résultat inventé : attendre une échéance ou lancer le test de régression de référence.';
  return n < MIN_SAMPLE
    ? 'Échantillon limité : métriques descriptives ; au moins 30 cas sont nécessaires pour estimer la marge.'
    : 'Erreurs observées hors échantillon ; aucune garantie sur les résultats futurs.';
}

function statusLine({ missing, measures }: AnalysisView, notices: readonly string[]): string {
  // The sentence is built even for a count of 0, but then `missing && excluded` yields 0 and the
  // filter drops it, as it drops empty notices.
  const excluded = `${count(missing)} échéance(s) exclue(s) : clôture exacte absente ou en attente de réception. Ces cas restent dans l’historique.`;
  return [...notices, missing && excluded, sampleNote(measures.metrics.n)].filter(Boolean).join(' ');
}

function stabilityLine(stability: Stability): string {
  const { status, window, basis, changePct } = stability;
  // Two windows are compared, so a window of 20 asks for 40 complete cases. Returning here also
  // leaves only the statuses that `trends` has words for.
  if (status === 'insufficient')
    return `Stabilité non déterminée : ${2 * window} cas complets sont nécessaires pour comparer deux fenêtres de ${window}.`;
  // The basis decides which pair of figures is told: raw RMSE in points, or normalised RMSE in per
  // cent. Name, values and unit have to change together.
  const [name, previous, recent] =
    basis === 'points'
      ? ['RMSE', points(stability.previousRmse), points(stability.recentRmse)]
      : [
          'RMSE normalisé',
          withUnit(stability.previousNormalizedRmse, '%'),
          withUnit(stability.recentNormalizedRmse, '%'),
        ];
  return `${name} ${trends[status]} · ${previous} → ${recent} (variation ${withUnit(changePct, '%', signed)}) · deux fenêtres de ${window} cas, seuil heuristique ±20 %.`;
}

function marginLine({ band, reference }: AnalysisView): string {
  // A ready band is not enough: without a reference there is no anchor to express the margin as a
  // share of.
  if (!band.ready || !reference)
    return `Marge non estimée : ${count(band.n)}/30 erreurs antérieures disponibles à l’origine de cette prévision. Les résultats futurs ne sont jamais utilisés pour sa marge.`;
  const { lower, upper, lowerResidual, upperResidual, confidence } = band;
  // The residuals may lie unevenly around zero, so the wider side counts: -12 and 8 give 12
  // points. With an anchor of 20000 that is 0.0006, which `share` shows as 0.06 %.
  const margin = Math.max(Math.abs(lowerResidual!), Math.abs(upperResidual!));
  // `confidence` is a fraction, so 0.95 is multiplied by 100 before it is written without
  // decimals.
  return `Marge empirique maximale : ${points(margin)} (${share(margin / reference.anchor)}). Plage à ${count(confidence * 100)} % : ${fixed(lower)} à ${fixed(upper)} ; erreurs ${fixed(lowerResidual)} à ${fixed(upperResidual)} pts.`;
}

function referenceLine({ reference, asOf }: AnalysisView): string {
  if (!reference) return 'Aucune prévision de prix disponible dans ce groupe.';
  const { predicted, originTime, targetTime } = reference;
  // A forecast whose target is exactly `asOf` already counts as past. In a replay, `asOf` is the
  // replay's time and not the clock's.
  const kind = targetTime > asOf ? 'Prévision en cours' : 'Dernière prévision enregistrée (historique)';
  return `${kind} : ${fixed(predicted)} · origine ${dateTime(originTime)} NY · échéance ${dateTime(targetTime)} NY. La plage affichée est descriptive, sans probabilité future garantie.`;
}

function coverageLine({ n, covered, empirical, byNominal }: ErrorMetrics['coverage']): string {
  // With no band to judge there is no share to tell, so the levels are left out as well.
  if (!n) return 'Couverture constatée : —. Aucune bande évaluable n’a encore été figée avant son résultat.';
  const levels = byNominal.map(
    level =>
      `Niveau ${share(level.nominalCoverage)} : ${count(level.covered)}/${count(level.n)} (${share(level.empirical)})`,
  );
  return `Couverture des bandes figées : ${count(covered)}/${count(n)}, soit ${share(empirical)}. ${levels.join(' · ')}`;
}

function intervalLine({ ready, lower, upper, method }: ErrorMetrics['meanBiasCI']): string {
  return ready
    ? `IC 95 % du biais moyen : [${fixed(lower)} ; ${fixed(upper)}] pts · ${method}. Cet IC concerne la moyenne, pas le prochain prix.`
    : 'IC 95 % du biais moyen : — (au moins 30 cas). Cet intervalle sera distinct de la plage d’erreur d’une prévision.';
}

/** The sentences of the analysis by the name of their place; `notices` lead the status. */
export function analysisLines(view: AnalysisView, notices: readonly string[]): Record<string, string> {
  const { metrics, stability } = view.measures;
  const { sd, median, iqr, mad, q05, q95, min, max } = metrics;
  return {
    scope: scopeLine(view),
    status: statusLine(view, notices),
    stability: stabilityLine(stability),
    margin: marginLine(view),
    reference: referenceLine(view),
    coverage: coverageLine(metrics.coverage),
    dispersion: `Dispersion des erreurs : écart-type ${points(sd)} · médiane ${points(median)} · IQR ${points(iqr)} · MAD ${points(mad)} · P05/P95 ${fixed(q05)} / ${fixed(q95)} pts · extrêmes ${fixed(min)} / ${fixed(max)} pts.`,
    interval: intervalLine(metrics.meanBiasCI),
  };
}

/** Name, value and note of the six cards. */
export function analysisCards({ measures, pending }: AnalysisView): string[][] {
  // Squared errors carry squared units, pts² and %². The bias alone is written with a sign; its
  // note fits the sign used in `latestErrors`, actual minus predicted: 105 after a forecast of 100
  // is an error of plus 5.
  const { rmse, mse, mae, meanBias, n, normalized, baseline } = measures.metrics;
  return [
    ['RMSE', points(rmse), `Normalisé : ${withUnit(normalized.rmse, '%')}`],
    ['MSE / EQM', withUnit(mse, 'pts²'), `Normalisé : ${withUnit(normalized.mse, '%²')}`],
    ['MAE', points(mae), `Normalisé : ${withUnit(normalized.mae, '%')}`],
    ['Biais moyen', withUnit(meanBias, 'pts', signed), 'Positif : le modèle sous-estime le prix'],
    ['Cas évalués', count(n), `${count(pending)} échéance(s) en attente`],
    ['Référence naïve', points(baseline.rmse), `Gain sur MSE naïve : ${share(baseline.skill)}`],
  ];
}

/** The cells of the last ten errors, newest first. */
export const latestErrors = ({ measures }: AnalysisView): string[][] =>
  measures.records
    .slice(-10)
    .reverse()
    .map(({ originTime, targetTime, predicted, actual }) => [
      dateTime(originTime),
      dateTime(targetTime),
      fixed(predicted),
      fixed(actual),
      signed(actual - predicted),
    ]);
