import { minute } from '../../market-time/time/clock';
import type { ForecastRecord } from './types';

/** A forecast of 10,000 from one minute to ten minutes later; with an error, it has its outcome. */
export function forecastAt(origin: number, error?: number, more?: Partial<ForecastRecord>): ForecastRecord {
  const targetTime = (origin + 10) * minute;
  return {
    id: `at ${origin}`,
    scope: 'live',
    model: 'Modèle',
    modelVersion: '1',
    frame: '1m',
    horizonMinutes: 10,
    originTime: origin * minute,
    targetTime,
    anchor: 10_000,
    predicted: 10_000,
    ...(error !== undefined && { actual: 10_000 + error, observedAt: targetTime }),
    ...more,
  };
}

/** Forecasts that follow each other, with these errors. */
export const withErrors = (errors: readonly number[], more?: Partial<ForecastRecord>): ForecastRecord[] =>
  errors.map((error, index) => forecastAt(index * 10, error, more));
