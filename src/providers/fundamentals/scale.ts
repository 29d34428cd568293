import { fundamentalMetric, type MetricDefinition } from './metrics';
import { fundamentalValue } from './reading';
import type { FundamentalsRecord } from './record';

/** How the values of one metric spread over some companies. */
export interface MetricScale {
  /** Number of comparable values, with the smallest and the largest of them. */
  count: number;
  low?: number;
  high?: number;
  color(value: number | undefined): string;
}

/** The colour of a tile without a value. */
export const unknownColor = '#314054';
/** The colour of a tile whose value is exactly zero. */
export const zeroColor = '#455269';

/** Makes the colours of a metric: signed ones from red to green, the others from dark to light blue. */
export function fundamentalScale(
  records: readonly (FundamentalsRecord | undefined)[],
  metric: string | MetricDefinition,
): MetricScale {
  const values = records
    .flatMap(record => fundamentalValue(record, metric).value ?? [])
    .sort((a, b) => a - b);
  const count = values.length;
  const signed = (typeof metric === 'string' ? fundamentalMetric(metric) : metric)?.signed;
  const magnitudes = values.map(Math.abs).sort((a, b) => a - b);
  // A few giants would leave all others pale.
  const bound = magnitudes[Math.floor((count - 1) * 0.9)] || magnitudes.at(-1) || 1;

  function rank(value: number): number {
    if (count < 2) return 0.5;
    const below = values.filter(one => one < value).length;
    const equal = values.filter(one => one === value).length;
    return (below + (equal - 1) / 2) / (count - 1);
  }

  return {
    count,
    low: values[0],
    high: values.at(-1),
    color(value) {
      if (value === undefined || !Number.isFinite(value)) return unknownColor;
      if (!signed) return `hsl(210 64% ${22 + rank(value) * 24}%)`;
      if (value === 0) return zeroColor;
      const lightness = 23 + Math.min(14, (Math.abs(value) / bound) * 14);
      return value > 0 ? `hsl(153 52% ${lightness}%)` : `hsl(352 61% ${lightness}%)`;
    },
  };
}
