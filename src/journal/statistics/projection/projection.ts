import type { JournalForecast } from '../../types';
import { minimumPotCases } from '../comparable-windows';

/** The projection while its time runs. */
export function currentPotProjection(
  forecast: JournalForecast | undefined,
  time: number,
): JournalForecast | undefined {
  if (!forecast) return undefined;
  const { asOf, horizonMs } = forecast;
  return horizonMs > 0 && asOf <= time && time < asOf + horizonMs ? forecast : undefined;
}

/** The touch chances of a projection that rest on enough cases. */
export function validPotTargets(
  forecast: JournalForecast | undefined,
): { price: number; total: number; probability: number }[] {
  return (forecast?.touchProbabilities ?? []).flatMap(({ price, total, probability }) =>
    price > 0 && price < Infinity && probability! >= 0 && probability! <= 1 && total >= minimumPotCases
      ? [{ price, total, probability: probability! }]
      : [],
  );
}
