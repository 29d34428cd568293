import { percentile } from '../../../market-time/indicators/next-bar';
import type { ForecastCandidate, ForecastRecord, IssuedBand } from '../types';
import { type AsOf, comparable, errorOf, MIN_SAMPLE, percentError } from './completed';
import { ascending } from './distribution';

/** With an `anchor`, the past errors are taken in per cent and brought to that price. */
export interface BandRequest extends AsOf {
  confidence?: number;
  anchor?: number;
  predicted?: number;
}

/** Where the past errors would put the outcome of a forecast, or why they can't (French). */
export interface ErrorBand {
  ready: boolean;
  n: number;
  confidence: number;
  asOf: number;
  method: string;
  interpretation: string;
  reason?: string;
  lowerResidual?: number;
  upperResidual?: number;
  lower?: number;
  upper?: number;
}

function refusal(
  { confidence = NaN, anchor = 1, predicted = 0 }: BandRequest,
  n: number,
): string | undefined {
  if (!(confidence > 0 && confidence < 1)) return 'Niveau de couverture invalide.';
  if (!(Number.isFinite(anchor) && anchor > 0)) return 'Prix de référence positif requis pour normaliser.';
  if (!Number.isFinite(predicted)) return 'Prévision numérique requise.';
  return n < MIN_SAMPLE ? '30 observations passées complètes minimum.' : undefined;
}

/** The signed quantiles of the errors that were known at a time, laid around a forecast. */
export function empiricalErrorBand(
  records: readonly ForecastRecord[],
  { confidence = 0.95, anchor, predicted, asOf = Date.now() }: BandRequest = {},
): ErrorBand {
  const { rows, reason } = comparable(records, { asOf });
  const inPercent = anchor !== undefined;
  const values = ascending(rows.map(inPercent ? percentError : errorOf));
  const band: ErrorBand = {
    ready: false,
    n: values.length,
    confidence,
    asOf,
    method: 'empirical-signed-quantiles',
    interpretation: 'Intervalle descriptif des résidus passés, non calibré comme probabilité future.',
    reason: reason ?? refusal({ confidence, anchor, predicted }, values.length),
  };
  if (band.reason) return band;
  const tail = (1 - confidence) / 2;
  const [low, high] = [percentile(values, tail), percentile(values, 1 - tail)];
  const [lowerResidual, upperResidual] = [low, high].map(value =>
    inPercent ? (value / 100) * anchor : value,
  );
  const [lower, upper] = [lowerResidual, upperResidual].map(residual => (predicted ?? 0) + residual);
  if (![lower, upper].every(Number.isFinite)) return { ...band, reason: 'Intervalle hors plage numérique.' };
  return {
    ...band,
    ready: true,
    lowerResidual,
    upperResidual,
    ...(predicted !== undefined && { lower, upper }),
  };
}

/** A forecast with the band of the outcomes known at its origin, where there are enough of them. */
export function withBand<Forecast extends ForecastCandidate>(
  forecast: Forecast,
  past: readonly ForecastRecord[],
): Forecast {
  const { anchor, predicted, originTime } = forecast;
  const { lower, upper, confidence, n, method } = empiricalErrorBand(past, {
    anchor,
    predicted,
    asOf: originTime,
  });
  if (lower === undefined || upper === undefined) return forecast;
  const band: IssuedBand = {
    lower,
    upper,
    nominalCoverage: confidence,
    bandIssuedAt: originTime,
    bandCalibrationN: n,
    bandMethod: method,
  };
  return { ...forecast, ...band };
}
