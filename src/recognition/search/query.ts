import { minute } from '../../market-time/time/clock';
import { fewestCandles, isSoundCandle, mostCandles, shapeAtr } from './shape';
import type { RecognitionQuery } from './types';

/** The minutes of future that a search can study. */
export const forecastHorizons: readonly number[] = [5, 10, 15, 30, 60, 90, 120, 240];

/** Fails, in French, for a query that cannot be searched in candles of so many minutes. */
export function checkQuery(
  { pattern, horizon, asOf, partialMinutes }: RecognitionQuery,
  minutes: number,
): void {
  const isShape = pattern?.length >= fewestCandles && pattern.length <= mostCandles;
  if (!isShape || !forecastHorizons.includes(horizon))
    throw new Error(
      'Sélectionne 12 à 120 bougies et un horizon de 5, 10, 15, 30, 60, 90, 120 ou 240 minutes.',
    );
  const last = pattern[pattern.length - 1];
  const isProgress = Number.isInteger(partialMinutes) && partialMinutes >= 0 && partialMinutes < minutes;
  if (!Number.isFinite(asOf) || asOf < last.time + minute || !isProgress)
    throw new Error('Instantané ou progression de bougie invalide.');
  if (!pattern.every(candle => Number.isFinite(candle.time) && isSoundCandle(candle)))
    throw new Error('Bougies actuelles invalides.');
  if (!(shapeAtr(pattern) > 0 && last.c > 0)) throw new Error('Volatilité invalide.');
}
