import { clamp } from '../../shell/values/clamp';
import { growthOf, marginOf, priorYearReport } from './fiscal';
import type { FlipEarnings } from './flip/types';
import type { FundamentalsRecord } from './record';

/** How far the trader looks: up to a month, a quarter, or a year. */
export type Horizon = 'short' | 'medium' | 'long';

/** The horizon with the length that the short one has. */
export interface HorizonSettings {
  horizon: Horizon;
  shortDays: number;
}

/** Records by symbol. */
export type RecordsBySymbol = ReadonlyMap<string, FundamentalsRecord>;

/** Whether a value names a horizon. */
export const isHorizon = (value: unknown): value is Horizon =>
  value === 'short' || value === 'medium' || value === 'long';

/** The days that a horizon looks back. */
export function fundamentalHorizonDays(horizon: Horizon, shortDays?: number): number {
  if (horizon === 'short') return clamp(Math.round(shortDays || 30), 1, 30);
  return horizon === 'medium' ? 90 : 365;
}

/** Some readings without those that are no numbers. */
export function finiteValues(values: Record<string, number | undefined>): Record<string, number> {
  return Object.fromEntries(
    Object.entries(values).filter((entry): entry is [string, number] => Number.isFinite(entry[1])),
  );
}

function atLatestReport(record: FundamentalsRecord, isAnnual: boolean): FundamentalsRecord {
  const reports = (isAnnual ? record.reports?.annual : record.reports?.quarterly) ?? [];
  const [report] = reports;
  if (!report)
    return {
      ...record,
      values: {},
      periodLabel: `Rapport ${isAnnual ? 'annuel' : 'trimestriel'} non reçu de cette source`,
    };
  const { eps, revenue, netIncome, assets, equity, period, currency, filingDate } = report;
  const { pe, forwardPE, peg, marketCap, priceSales, priceBook } = record.values;
  const prior = priorYearReport(reports, report);
  return {
    ...record,
    values: finiteValues({
      eps,
      revenue,
      netIncome,
      assets,
      equity,
      pe,
      forwardPE,
      peg,
      marketCap,
      priceSales,
      priceBook,
      profitMargin: marginOf(netIncome, revenue),
      revenueGrowth: growthOf(revenue, prior?.revenue),
      earningsGrowth: growthOf(eps, prior?.eps),
    }),
    valuationEps: record.values.eps,
    currency,
    latestQuarter: isAnnual ? undefined : period,
    periodLabel: `${isAnnual ? 'Exercice annuel' : 'Trimestre'} ${period} · dépôt ${filingDate ?? 'date non fournie'} · ratios de valorisation au relevé courant`,
  };
}

/** The records as a horizon sees them: the longer ones read the last quarter or the last fiscal year. */
export function fundamentalHorizonRecords(records: RecordsBySymbol, horizon: Horizon): RecordsBySymbol {
  if (horizon === 'short') return records;
  return new Map(
    [...records].map(([symbol, record]) => [symbol, atLatestReport(record, horizon === 'long')]),
  );
}

/** The results against their consensus that the records had told by a time. */
export function fundamentalReportedEarnings(
  records: RecordsBySymbol,
  horizon: Horizon,
  now: number,
): FlipEarnings[] {
  return [...records.values()].flatMap(({ symbol, source, fetchedAt, reports, earningsHistory }) => {
    const annual = reports?.annual?.map(({ filingDate, eps, epsEstimate, currency }) => ({
      reportDate: filingDate,
      actual: eps,
      consensus: epsEstimate,
      currency,
    }));
    const rows = (horizon === 'long' ? annual : earningsHistory) ?? [];
    return rows.flatMap(({ reportDate, actual, consensus, currency }) => {
      const noon = Date.parse(`${reportDate}T12:00:00Z`);
      if (!(fetchedAt <= now) || ![noon, actual, consensus].every(Number.isFinite)) return [];
      return {
        symbol,
        actual,
        consensus,
        currency,
        source,
        time: Math.min(noon, fetchedAt),
        knownAt: fetchedAt,
        publicationDate: reportDate,
        timePrecision: 'day',
        timeBasis: 'Date de publication sans heure ; classement par journée',
      };
    });
  });
}

/** The age in days up to which a record counts: a week, a month or a quarter. */
export const ageLimitDays = (days?: number): number => (days === 7 || days === 90 ? days : 30);
