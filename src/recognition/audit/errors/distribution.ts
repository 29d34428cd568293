import { percentile } from '../../../market-time/indicators/next-bar';
import { MIN_SAMPLE } from './completed';

/** The size of some errors. */
export interface Moments {
  n: number;
  mse?: number;
  rmse?: number;
  mae?: number;
  meanBias?: number;
  sd?: number;
}

/** The size and the spread of some errors. */
export type Distribution = Moments &
  Partial<Record<'median' | 'q05' | 'q25' | 'q75' | 'q95' | 'iqr' | 'mad' | 'min' | 'max', number>>;

/** Where the mean of some values lies, at 95 %. */
export interface MeanInterval {
  ready: boolean;
  lower?: number;
  upper?: number;
  method: string;
}

/** A result, unless it left the range of numbers. */
export const finite = (value: number): number | undefined => (Number.isFinite(value) ? value : undefined);

/** The finite values, rising. */
export const ascending = (values: readonly number[]): Float64Array =>
  new Float64Array(values.filter(Number.isFinite)).sort();

/** The moments of the finite values. The sums are taken over scaled values, so that no square overflows. */
export function moments(all: readonly number[]): Moments {
  const values = all.filter(Number.isFinite);
  const n = values.length;
  if (!n) return { n };
  let scale = 0;
  for (const value of values) scale = Math.max(scale, Math.abs(value));
  scale ||= 1;
  let [sum, sizes, squares, deviations] = [0, 0, 0, 0];
  for (const value of values) {
    sum += value / scale;
    sizes += Math.abs(value / scale);
    squares += (value / scale) ** 2;
  }
  for (const value of values) deviations += (value / scale - sum / n) ** 2;
  const rmse = scale * Math.sqrt(squares / n);
  const sd = finite(scale * Math.sqrt(deviations / (n - 1)));
  return { n, mse: finite(rmse ** 2), rmse, mae: scale * (sizes / n), meanBias: scale * (sum / n), sd };
}

/** The moments and the quantiles of the finite values. */
export function distribution(values: readonly number[]): Distribution {
  const sorted = ascending(values);
  if (!sorted.length) return { n: 0 };
  const [min, q05, q25, median, q75, q95, max] = [0, 0.05, 0.25, 0.5, 0.75, 0.95, 1].map(share =>
    percentile(sorted, share),
  );
  const scale = Math.max(-min, max) || 1;
  const mad = finite(
    scale * percentile(sorted.map(value => Math.abs(value / scale - median / scale)).sort(), 0.5),
  );
  return { ...moments(values), median, q05, q25, q75, q95, iqr: finite(q75 - q25), mad, min, max };
}

/** Student's interval of the mean; its quantile is within a thousandth from thirty values on. */
export function meanInterval(values: readonly number[]): MeanInterval {
  const { n, meanBias, sd } = moments(values);
  const method = 'approximation de Student, erreurs supposées indépendantes';
  if (n < MIN_SAMPLE || meanBias === undefined || sd === undefined) return { ready: false, method };
  const quantile = 1.959964 + 2.37227 / (n - 1) + 2.8225 / (n - 1) ** 2;
  const margin = (quantile * sd) / Math.sqrt(n);
  return { ready: true, lower: meanBias - margin, upper: meanBias + margin, method };
}
