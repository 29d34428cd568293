import { calendarDay } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import { ServiceError } from '../../../shell/net/service-error';
import type { Classification, FundamentalsRecord, MetricPeriod } from '../record';
import { cikValue, cleanText, member } from './facts';
import { type FiledValue, latestBalance, latestFlow, latestShares, quarterlyGrowth } from './latest';
import { filedReports } from './reports';

/** How the filed facts of a company are turned into a record. */
export interface SecReading {
  symbol: string;
  /** Only what had been filed by this time counts; now by default. */
  now?: number;
  profile?: Classification;
  /** The quarterly reports, too. */
  quarterly?: boolean;
}

const oldestPeriod = 550 * calendarDay;
const keyMetrics = ['eps', 'revenue', 'shares', 'profitMargin', 'revenueGrowth', 'earningsGrowth'];
const dated = ['eps', 'revenue', 'netIncome', 'operatingIncome', 'assets', 'equity'];

/** What a company keeps of its sales; only of one and the same period. */
function margin(
  name: 'netIncome' | 'operatingIncome',
  part: FiledValue | undefined,
  revenue: FiledValue | undefined,
): FiledValue | undefined {
  if (!part || !revenue || revenue.value <= 0) return undefined;
  const { start, end } = revenue.period;
  if (part.period.start !== start || part.period.end !== end) return undefined;
  const components = [name, 'revenue'];
  return {
    value: part.value / revenue.value,
    period: {
      ...revenue.period,
      unit: 'ratio',
      sourceUnit: 'USD',
      calculation: components.join('/'),
      components,
    },
  };
}

function describePeriods({ eps, revenue }: Record<string, MetricPeriod | undefined>): string {
  const describe = (label: string, period: MetricPeriod | undefined) =>
    period
      ? [
          `${label} : ${period.basis === 'ttm' ? '4 trimestres' : 'exercice annuel publié'} ${period.start} → ${period.end}`,
        ]
      : [];
  return [...describe('BPA dilué', eps), ...describe('Chiffre d’affaires', revenue)].join(' · ');
}

/** Turns the facts that a company has filed with the SEC into its record. */
export function normalizeSECRecord(
  file: unknown,
  { symbol: asked, now = Date.now(), profile, quarterly = false }: SecReading,
): FundamentalsRecord {
  const symbol = String(asked).trim().toUpperCase();
  const cik = cikValue(member(file, 'cik'));
  const facts = member(file, 'facts');
  if (
    !/^[A-Z\d][A-Z\d.-]{0,14}$/.test(symbol) ||
    !Number.isFinite(now) ||
    !cik ||
    typeof facts !== 'object' ||
    !facts
  )
    throw new ServiceError('invalid', 'Données Company Facts SEC absentes, invalides ou symbole manquant.');

  const revenue = latestFlow(file, 'revenue', now);
  const netIncome = latestFlow(file, 'netIncome', now);
  const operatingIncome = latestFlow(file, 'operatingIncome', now);
  const found: Record<string, FiledValue | undefined> = {
    eps: latestFlow(file, 'eps', now),
    revenue,
    netIncome,
    operatingIncome,
    assets: latestBalance(file, 'assets', now),
    equity: latestBalance(file, 'equity', now),
    shares: latestShares(file, now),
    profitMargin: margin('netIncome', netIncome, revenue),
    operatingMargin: margin('operatingIncome', operatingIncome, revenue),
    revenueGrowth: quarterlyGrowth(file, 'revenue', now),
    earningsGrowth: quarterlyGrowth(file, 'netIncome', now),
  };

  const values: Record<string, number> = {};
  const periods: Record<string, MetricPeriod> = {};
  const staleMetrics: Record<string, MetricPeriod> = {};
  for (const [key, one] of Object.entries(found)) {
    if (!one) continue;
    if (now - calendarDate(one.period.end)! > oldestPeriod) {
      const reason = 'Période comptable de plus de 550 jours : exclue du biais.';
      staleMetrics[key] = { ...one.period, reason };
      continue;
    }
    values[key] = one.value;
    periods[key] = one.period;
  }
  if (!keyMetrics.some(key => key in values))
    throw new ServiceError(
      'invalid',
      'SEC : aucun fondamental US GAAP/USD compatible pour ce titre (balises ou données absentes).',
    );

  const sector = cleanText(profile?.sector);
  return {
    schema: 1,
    analysisFieldsVersion: 1,
    symbol,
    currency: 'USD',
    cik,
    entityName: cleanText(member(file, 'entityName')),
    source: 'SEC EDGAR',
    fetchedAt: now,
    latestQuarter: dated
      .flatMap(key => periods[key]?.end ?? [])
      .sort()
      .at(-1),
    values,
    periods,
    periodLabel: describePeriods(periods),
    ...(Object.keys(staleMetrics).length && { staleMetrics }),
    reports: {
      annual: filedReports(file, now, 'annual'),
      ...(quarterly && { quarterly: filedReports(file, now, 'quarterly') }),
    },
    limitations:
      'Comptes déposés, pas de cours ni de consensus. Dates de dépôt précises au jour. Les balises spécifiques/IFRS non prises en charge restent absentes.',
    ...(sector && {
      sector,
      industry: cleanText(profile?.industry),
      sectorSource: cleanText(profile?.sectorSource) ?? 'Classification fournie',
      sectorFetchedAt: profile?.sectorFetchedAt ?? now,
    }),
  };
}
