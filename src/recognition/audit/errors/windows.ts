/*
 * Follows how the errors of comparable forecasts develop, as a rolling series and as a verdict on
 * the last two windows. Both functions take their rows from comparable and rely on their order,
 * since windows are cut by position and not by time. forecastStability measures both windows in
 * one unit and leaves the verdict to change.
 */
import type { CompletedRecord, ForecastRecord } from '../types';
import { type AsOf, comparable, errorOf, MAX_RECORDS, naiveError, percentError } from './completed';
import { finite, moments } from './distribution';

/** The recent errors against those before them. */
export interface Stability {
  ready: boolean;
  previousN: number;
  window: number;
  status: 'insufficient' | 'improving' | 'stable' | 'deteriorating';
  interpretation: string;
  /**
   * Also set on a ready result when the ratio is undefined.
   */
  reason?: string;
  recentRmse?: number;
  previousRmse?: number;
  recentNormalizedRmse?: number;
  previousNormalizedRmse?: number;
  basis?: 'normalized-percent' | 'points';
  ratio?: number;
  changePct?: number;
}

const thresholdPct = 20;

/**
 * A size that is not a positive integer, such as 0 or 2.5, becomes 20.
 */
const windowSize = (asked: number, most: number) =>
  Number.isInteger(asked) && asked > 0 ? Math.min(asked, most) : 20;

/** Each error with the window that ends in it. Windows are summed afresh: a huge old error would swallow small ones. */
export function rollingErrorSeries(records: readonly ForecastRecord[], window = 20, options?: AsOf) {
  const { rows } = comparable(records, options);
  const size = windowSize(window, MAX_RECORDS);
  const columns = [errorOf, naiveError, percentError].map(read => rows.map(read));
  return rows.map(({ id, originTime, targetTime, observedAt }, index) => {
    // The first windows are shorter: with a size of 20, index 0 has one row and index 24 has rows
    // 5 to 24. moments skips values that are not finite, so baselineN and normalizedN can be below
    // windowN.
    const [own, naive, percent] = columns.map(values =>
      moments(values.slice(Math.max(0, index + 1 - size), index + 1)),
    );
    return {
      id,
      originTime,
      targetTime,
      observedAt,
      error: columns[0][index],
      normalizedError: finite(columns[2][index]),
      windowN: own.n,
      rmse: own.rmse,
      mae: own.mae,
      meanBias: own.meanBias,
      baselineN: naive.n,
      baselineRmse: naive.rmse,
      normalizedN: percent.n,
      normalizedRmse: percent.rmse,
    };
  });
}

function change(
  previous: number,
  recent: number,
): Pick<Stability, 'status' | 'ratio' | 'changePct' | 'reason'> {
  // The test for equality comes first because 0/0 would be NaN; two windows without error are
  // stable. A rise from 0 to 1 gives Infinity, hence no ratio.
  const ratio = recent === previous ? 1 : finite(recent / previous);
  if (ratio === undefined) {
    const reason = 'RMSE de référence nul ou ratio hors plage numérique ; ratio non défini.';
    return { status: recent > previous ? 'deteriorating' : 'improving', reason };
  }
  const changePct = (ratio - 1) * 100;
  // A ratio of 1.2 comes out a hair under 20 %.
  const isStable = Math.abs(changePct) < thresholdPct - 1e-9;
  return { ratio, changePct, status: isStable ? 'stable' : ratio > 1 ? 'deteriorating' : 'improving' };
}

/** Compares the RMSE of the last window with that of the one before. */
export function forecastStability(
  records: readonly ForecastRecord[],
  { window: asked = 20, asOf }: AsOf & { window?: number } = {},
): Stability {
  const { rows, reason } = comparable(records, { asOf });
  // A larger size is cut to half the maximum, so that both windows together take no more than
  // MAX_RECORDS rows.
  const window = windowSize(asked, MAX_RECORDS / 2);
  const parts = [rows.slice(-2 * window, -window), rows.slice(-window)];
  const known = {
    previousN: parts[0].length,
    window,
    interpretation:
      'Heuristique : variation de RMSE de ±20 % entre deux fenêtres comparables. Ce seuil n’est pas un test de fiabilité.',
  };
  // The earlier part fills up last: three rows with a window of 2 leave it one row, so its length
  // alone decides.
  if (known.previousN < window) {
    const tooFew = `Deux fenêtres de ${window} observations complètes requises.`;
    return { ...known, ready: false, status: 'insufficient', reason: reason ?? tooFew };
  }
  const measure = (read: (row: CompletedRecord) => number) => parts.map(part => moments(part.map(read)));
  const [points, percents] = [measure(errorOf), measure(percentError)];
  // One percentage that is not finite in either window puts both on points, so that no ratio mixes
  // units.
  const inPercent = percents.every(({ n }) => n === window);
  const [previous, recent] = inPercent ? percents : points;
  return {
    ...known,
    ready: true,
    previousRmse: points[0].rmse,
    recentRmse: points[1].rmse,
    previousNormalizedRmse: percents[0].rmse,
    recentNormalizedRmse: percents[1].rmse,
    basis: inPercent ? 'normalized-percent' : 'points',
    ...change(previous.rmse!, recent.rmse!),
  };
}
