/*
 * Cuts the comparable forecasts at one point, builds an error band from the earlier part and
 * measures how often it holds the outcomes of the later part. The time of the cut is the earliest
 * origin among the later forecasts, and nothing observed after it enters the band. Every refusal
 * returns the same parts as a success, with ready false and a reason.
 */
import type { ForecastRecord } from '../types';
import { empiricalErrorBand } from './band';
import { type AsOf, comparable, MIN_SAMPLE } from './completed';
import { countCovered, coverageOf, errorMetrics } from './metrics';

/** How a holdout is cut. */
export interface HoldoutOptions extends AsOf {
  /**
   * Used only when strictly between 0 and 1, otherwise 0.7: 45 rows are cut after floor(31.5) =
   * 31.
   */
  calibrationFraction?: number;
  minCalibration?: number;
  minValidation?: number;
  confidence?: number;
}

/** Tests on the later forecasts a band that was frozen before the first of them was made. */
export function splitEvaluation(records: readonly ForecastRecord[], options: HoldoutOptions = {}) {
  const { calibrationFraction: share = NaN, minCalibration = NaN, minValidation = NaN } = options;
  const { confidence = 0.95, asOf = Date.now() } = options;
  const { rows, reason } = comparable(records, { asOf });
  const split = Math.floor(rows.length * (share > 0 && share < 1 ? share : 0.7));
  const validation = rows.slice(split);
  // An early row whose outcome came after this time is dropped, not moved to the validation part,
  // so calibrationN can be less than split.
  const calibrationAsOf = Math.min(asOf, ...validation.map(row => row.originTime));
  const calibration = rows.slice(0, split).filter(row => row.observedAt <= calibrationAsOf);
  const parts = {
    calibration,
    validation,
    calibrationN: calibration.length,
    validationN: validation.length,
    asOf,
    calibrationAsOf,
    method: 'chronological-holdout',
    interpretation:
      'Expérience rétrospective séparée des intervalles réellement enregistrés avec les prévisions.',
  };
  const refuse = (why: string) => ({ ...parts, ready: false as const, reason: why });
  // A caller can raise this minimum but not lower it below MIN_SAMPLE.
  const known = Number.isInteger(minCalibration) ? Math.max(MIN_SAMPLE, minCalibration) : MIN_SAMPLE;
  const tested = Number.isInteger(minValidation) ? Math.max(1, minValidation) : 10;
  if (reason) return refuse(reason);
  if (calibration.length < known || validation.length < tested)
    return refuse(
      `Au moins ${known} cas de calibration déjà connus avant le test et ${tested} cas de validation requis.`,
    );
  const band = empiricalErrorBand(calibration, { confidence, asOf: calibrationAsOf });
  // Computed for a price of 1, the residuals are fractions of the anchor: 0.002 is 40 points at 20
  // 000.
  const relative = empiricalErrorBand(calibration, { confidence, anchor: 1, asOf: calibrationAsOf });
  const usable = validation
    .map(({ anchor, predicted, actual }) => {
      // A band without residuals gives NaN bounds, and the filter below drops the row.
      const { lowerResidual = NaN, upperResidual = NaN } = anchor > 0 ? relative : band;
      const scale = anchor > 0 ? anchor : 1;
      return { actual, lower: predicted + lowerResidual * scale, upper: predicted + upperResidual * scale };
    })
    .filter(({ lower, upper }) => Number.isFinite(lower + upper));
  if (usable.length < tested) return refuse('Calibration insuffisante pour évaluer les intervalles du test.');
  return {
    ...parts,
    ready: true as const,
    band,
    calibrationMetrics: errorMetrics(calibration, { asOf: calibrationAsOf }),
    validationMetrics: errorMetrics(validation, { asOf }),
    holdoutCoverage: { ...countCovered(usable), nominalCoverage: confidence },
    issuedCoverage: coverageOf(validation),
  };
}
