/*
 * Sums up the errors of one group of comparable forecasts: in points, in percent, against the
 * naive forecast and by how often the issued bands held. errorMetrics selects the rows once and
 * hands the same selection to the parts, so their figures describe one sample. A part can still
 * leave out rows it can't use, so the values of n may differ.
 */
import type { CompletedRecord, ForecastRecord } from '../types';
import { type AsOf, comparable, errorOf, naiveError, percentError } from './completed';
import { distribution, finite, meanInterval, moments } from './distribution';

function hasIssuedBand(row: CompletedRecord): boolean {
  const { lower = NaN, upper = NaN, nominalCoverage = NaN, originTime } = row;
  // A clock that is absent passes, but one that is given must be finite and no later than the
  // origin, or the band could have known the outcome.
  const clocks = [row.bandIssuedAt, row.bandCreatedAt, row.bandAsOf, row.bandCalibrationEnd];
  if (!Number.isFinite(lower + upper) || lower > upper || !(nominalCoverage > 0 && nominalCoverage < 1))
    return false;
  return clocks.every(time => time === undefined || (Number.isFinite(time) && time <= originTime));
}

/** How many outcomes lay within their bands. */
function countCovered(rows: readonly { actual: number; lower?: number; upper?: number }[]) {
  // An outcome on a bound counts as covered. Without rows the share is 0/0, which finite turns
  // into undefined.
  const covered = rows.filter(({ lower, upper, actual }) => lower! <= actual && actual <= upper!).length;
  return { n: rows.length, covered, empirical: finite(covered / rows.length) };
}

/** How often the bands held that were frozen with their forecasts. */
function coverageOf(rows: readonly CompletedRecord[]) {
  const counted = rows.filter(hasIssuedBand);
  const levels = counted.map(row => row.nominalCoverage!);
  return {
    ...countCovered(counted),
    nominalCoverage: moments(levels).meanBias,
    byNominal: [...new Set(levels)]
      .sort((a, b) => a - b)
      .map(nominalCoverage => ({
        nominalCoverage,
        ...countCovered(counted.filter(row => row.nominalCoverage === nominalCoverage)),
      })),
    basis:
      'Intervalles enregistrés avec les prévisions ; couverture passée observée, sans recalcul après réalisation.',
  };
}

function baselineOf(rows: readonly CompletedRecord[]) {
  const anchored = rows.filter(row => Number.isFinite(naiveError(row)));
  const { n, mse, rmse } = moments(anchored.map(naiveError));
  // Taken over the anchored rows only, so that both sides of the skill come from the same
  // forecasts.
  const model = moments(anchored.map(errorOf));
  // Squaring the ratio of the RMSEs works even where an MSE overflowed to undefined. With MSEs of
  // 22.5 and 162.5 the skill is about 0.86; a naive RMSE of 0 gives none.
  const skill = rmse ? finite(1 - (model.rmse! / rmse) ** 2) : undefined;
  return {
    n,
    mse,
    rmse,
    forecastMse: model.mse,
    skill,
    description: 'Prévision naïve : prix à l’origine (anchor).',
  };
}

/** The error statistics of one group. */
export function errorMetrics(records: readonly ForecastRecord[], options?: AsOf) {
  const { rows, ...comparability } = comparable(records, options);
  const errors = rows.map(errorOf);
  const percents = rows.map(percentError);
  return {
    ...distribution(errors),
    normalized: { ...distribution(percents), unit: 'percent', squaredUnit: 'percent-squared' },
    baseline: baselineOf(rows),
    coverage: coverageOf(rows),
    meanBiasCI: meanInterval(errors),
    normalizedMeanBiasCI: meanInterval(percents),
    ...comparability,
    unit: 'points',
    squaredUnit: 'points-squared',
  };
}

/** The error statistics of one group. */
export type ErrorMetrics = ReturnType<typeof errorMetrics>;
