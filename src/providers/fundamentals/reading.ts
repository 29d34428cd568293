/*
 * Decides whether a company's figure can be compared with others, and writes figures as French
 * text. A reading holds either a value or the reason for its absence, so callers can show why a
 * figure is missing. Formatting makes no such check: it writes any finite number it is given.
 */
import { decimal, missing } from '../../shell/formats';
import { fundamentalMetric, type MetricDefinition } from './metrics';
import type { FundamentalsRecord } from './record';

/** A value that can be compared between companies, or the reason why there is none. */
export type MetricReading = { value: number; reason?: undefined } | { value?: undefined; reason: string };

/**
 * A definition passed as an object needs no entry in the shared metric list.
 */
const definitionOf = (metric: string | MetricDefinition) =>
  typeof metric === 'string' ? fundamentalMetric(metric) : metric;

/** Reads a metric of a company. */
export function fundamentalValue(
  record: FundamentalsRecord | undefined,
  metric: string | MetricDefinition,
): MetricReading {
  const definition = definitionOf(metric);
  const value = definition && record?.values[definition.key];
  if (!definition || !record || !Number.isFinite(value)) return { reason: 'Valeur non fournie' };
  const { key, unit, signed, reported } = definition;
  // Horizon records replace eps with that of one report and keep the earlier figure in
  // valuationEps, so the P/E is judged by the latter.
  const { currency, valuationEps = record.values.eps } = record;
  if ((unit === 'money' || unit === 'perShare') && currency !== 'USD')
    return {
      reason: currency ? `Devise ${currency} : non comparable sur l’échelle USD` : 'Devise non fournie',
    };
  // Skips the sign checks below, but not the currency check above.
  if (reported) return { value: value! };
  if (unit === 'multiple' && value! <= 0) return { reason: 'N/S · ratio nul ou négatif non significatif' };
  // An absent EPS doesn't block the P/E, as undefined <= 0 is false.
  if (key === 'pe' && valuationEps <= 0) return { reason: 'N/S · BPA TTM nul ou négatif' };
  if (!signed && value! < 0) return { reason: 'Valeur négative non comparable' };
  return { value: value! };
}

const twoDecimals = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

const sizes: [size: number, letter: string][] = [
  [1e12, 'T'],
  [1e9, 'G'],
  [1e6, 'M'],
  [1e3, 'k'],
];

function short(value: number): string {
  // The absolute value lets losses shorten as well: -2.5e9 becomes -2,50 G. Below 1000 no letter
  // is added.
  const [size, letter] = sizes.find(([least]) => Math.abs(value) >= least) ?? [1, ''];
  return letter ? `${twoDecimals(value / size)} ${letter}` : twoDecimals(value);
}

/** Writes a value of a metric. */
export function formatFundamental(metric: string | MetricDefinition, value: number | undefined): string {
  if (value === undefined || !Number.isFinite(value)) return missing;
  const unit = definitionOf(metric)?.unit;
  // Percentages are stored as ratios, so 0.015 reads 1,50 %.
  if (unit === 'percent') return `${twoDecimals(value * 100)} %`;
  if (unit === 'money') return `${short(value)}$ US`;
  if (unit === 'perShare') return `${twoDecimals(value)} $ US`;
  if (unit === 'multiple') return `${twoDecimals(value)}×`;
  // An unknown metric has no unit and ends here as a plain number.
  return unit === 'count' ? short(value) : twoDecimals(value);
}
