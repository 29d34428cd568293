import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { earningsDate } from '../../providers/finviz/events/moments';
import {
  type FinvizUnit,
  finvizFundamentalMetrics,
  finvizFundamentalTextFields,
} from '../../providers/finviz/metrics';
import { type FinvizScreenerSnapshot, isScreenerSnapshot } from '../../providers/finviz/screener';
import type { MetricDefinition } from '../../providers/fundamentals/metrics';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import { decimal, missing } from '../../shell/formats';
import { earningTimeLabel } from '../earnings/rows';

/** The Finviz figures of a company in groups, as the trader reads them. */
export interface FinvizIssuerView
  extends Pick<
    FundamentalsRecord,
    'symbol' | 'company' | 'source' | 'fetchedAt' | 'currency' | 'sector' | 'industry'
  > {
  groups: { label: string; fields: { key: string; label: string; text: string }[] }[];
}

const aliases: Record<string, string> = {
  ps: 'priceSales',
  pb: 'priceBook',
  salesGrowthQuarter: 'revenueGrowth',
  epsGrowthQuarter: 'earningsGrowth',
};
/** The name under which a Finviz metric stands among the values of a record. */
const heatmapKey = (key: string) => aliases[key] ?? key;

/** By what the Finviz figures can colour the map: the metrics by their key, with the group of each. */
export const finvizHeatmapMetrics: ReadonlyMap<string, MetricDefinition & { group: string }> = new Map(
  finvizFundamentalMetrics.map(metric => {
    const key = heatmapKey(metric.key);
    return [key, { ...metric, key, reported: true }];
  }),
);

const metricsByKey = new Map(finvizFundamentalMetrics.map(metric => [metric.key, metric]));
const roster = new Set(ndxConstituents.map(([symbol]) => symbol));

/** The known and finite numbers of a row. */
function numbersOf(values: Record<string, number> = {}): Record<string, number> {
  const known = Object.entries(values).filter(
    ([key, value]) => metricsByKey.has(key) && Number.isFinite(value),
  );
  return Object.fromEntries(known);
}

const textOf = (value: unknown, length: number) =>
  (typeof value === 'string' && value.trim().slice(0, length)) || undefined;

/** Makes the records of the Nasdaq-100 from a screener export. The first row of a company counts. */
export function nasdaqFinvizFundamentals(snapshot: FinvizScreenerSnapshot | undefined) {
  const records = new Map<string, FundamentalsRecord>();
  if (!isScreenerSnapshot(snapshot)) return records;
  const { fetchedAt, via, rows } = snapshot;
  const source = via === 'csv' ? 'Finviz · export CSV' : 'Finviz Elite · Screener';
  for (const row of rows) {
    const { symbol } = row;
    if (!roster.has(symbol) || records.has(symbol)) continue;
    const finvizRatios = numbersOf(row.ratios);
    const finvizValues = numbersOf(row.values);
    const texts = finvizFundamentalTextFields.flatMap(({ key }) => {
      const text = textOf(row.details?.[key], 160);
      return text ? [[key, text]] : [];
    });
    const sector = textOf(row.sector, 100);
    const numbers = Object.entries({ ...finvizValues, ...finvizRatios });
    if (!numbers.length && !texts.length && !sector) continue;
    const values = numbers.map(([key, value]) => [
      heatmapKey(key),
      metricsByKey.get(key)!.unit === 'percent' ? value / 100 : value,
    ]);
    records.set(symbol, {
      schema: 1,
      symbol,
      company: textOf(row.company, 160),
      source,
      fetchedAt,
      currency: /^[A-Z]{3}$/.test(row.currency ?? '') ? row.currency : 'USD',
      values: Object.fromEntries(values),
      finvizRatios,
      finvizValues,
      finvizDetails: Object.fromEntries(texts),
      ...(sector && {
        sector,
        industry: textOf(row.industry, 120),
        sectorSource: source,
        sectorFetchedAt: fetchedAt,
      }),
    });
  }
  return records;
}

const suffixes: Partial<Record<FinvizUnit, string>> = { percent: ' %', multiple: '×' };
const bare = decimal({ maximumFractionDigits: 6 });
const currencies = new Map<string, (value: number) => string>();

/** Writes a number as Finviz gives it; per cents are points. */
export function formatFinvizReading(value: number | undefined, unit: FinvizUnit, currency = 'USD'): string {
  if (value === undefined || !Number.isFinite(value)) return missing;
  if (unit !== 'money' && unit !== 'perShare') return bare(value) + (suffixes[unit] ?? '');
  const key = unit + currency;
  let format = currencies.get(key);
  if (!format) {
    const notation = unit === 'money' ? 'compact' : 'standard';
    format = decimal({ style: 'currency', currency, notation, maximumFractionDigits: 6 });
    currencies.set(key, format);
  }
  return format(value);
}

const dateFields = new Set(['earningsDate', 'dividendExDate', 'ipoDate']);

/** Finviz writes the month before the day: 5/4/2026 is the fourth of May, and the trader would read April. */
function factText(key: string, text: string, fetchedAt: number): string {
  const moment = dateFields.has(key) ? earningsDate(text, fetchedAt) : undefined;
  if (!moment) return text;
  return (moment.time ?? moment.timing) ? `${moment.date} · ${earningTimeLabel(moment)}` : moment.date;
}

/** Everything that Finviz tells of a company; what it doesn't tell is there with a dash. */
export function nasdaqFinvizIssuer(record: FundamentalsRecord | undefined): FinvizIssuerView | undefined {
  if (!record) return undefined;
  const { symbol, company, source, fetchedAt, currency, sector, industry } = record;
  const groups = new Map<string, FinvizIssuerView['groups'][number]>();
  const add = (group: string, key: string, label: string, text: string) => {
    const found = groups.get(group) ?? { label: group, fields: [] };
    found.fields.push({ key, label, text });
    groups.set(group, found);
  };
  for (const { key, label, unit, group } of finvizFundamentalMetrics) {
    const value = record.finvizRatios?.[key] ?? record.finvizValues?.[key];
    add(group, key, label, formatFinvizReading(value, unit, currency));
  }
  for (const { key, label, group } of finvizFundamentalTextFields)
    add(group, key, label, factText(key, record.finvizDetails?.[key] ?? missing, fetchedAt));
  return { symbol, company, source, fetchedAt, currency, sector, industry, groups: [...groups.values()] };
}
