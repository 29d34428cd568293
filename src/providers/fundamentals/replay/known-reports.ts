import { calendarDay, inNewYork } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import { growthOf, marginOf, priorYearReport } from '../fiscal';
import { finiteValues, type Horizon } from '../horizon';
import type { FiledReport, FundamentalsRecord } from '../record';

/** A report with the time from which everybody could know it. */
export type KnownReport = FiledReport & { published: number };

/** The reports that were public at a time, the latest period first. */
export interface KnownReports {
  annual: KnownReport[];
  quarterly: KnownReport[];
}

/** The reports of a company that were loaded for one replayed day. */
export interface HistoricalArchiveEntry {
  symbol: string;
  source: string;
  historicalArchive: true;
  reports: KnownReports;
}

type Material = FundamentalsRecord | HistoricalArchiveEntry;

const fiscalFields = [
  ...['eps', 'revenue', 'netIncome', 'operatingIncome', 'grossProfit', 'assets', 'equity'],
  ...['currentAssets', 'currentLiabilities', 'totalLiabilities', 'operatingCashFlow', 'capitalExpenditure'],
];

const amountsOf = (report: FiledReport) =>
  finiteValues(Object.fromEntries(Object.entries(report).filter(([field]) => fiscalFields.includes(field))));

/** From when something of a date counts as public: midnight in New York after it, since its hour isn't known. */
export function filingKnownAt(date: string | undefined): number | undefined {
  const day = calendarDate(date ?? '');
  return day === undefined ? undefined : inNewYork(day + calendarDay, 0);
}

function knownReport(report: FiledReport, now: number): KnownReport[] {
  const { period, filingDate, reportDate, source, currency } = report;
  const [filed, release] = [filingDate, reportDate].map(filingKnownAt);
  if (filed === undefined || calendarDate(period) === undefined || period > filingDate!) return [];
  const published = Math.max(filed, release ?? filed);
  if (published > now) return [];
  const amounts = amountsOf(report);
  // EODHD's earnings a share are those of the release, which may follow the filing.
  if (source === 'EODHD' && release === undefined) delete amounts.eps;
  return [{ ...amounts, period, filingDate, source, currency, ...(reportDate && { reportDate }), published }];
}

/** What of a company's reports was public at a time. */
export function reportsKnownAt(reports: FundamentalsRecord['reports'], now: number): KnownReports {
  const known = (list: readonly FiledReport[] = []) =>
    list
      .flatMap(report => knownReport(report, now))
      .sort((a, b) => b.period.localeCompare(a.period) || b.published - a.published);
  return { annual: known(reports?.annual), quarterly: known(reports?.quarterly) };
}

/** A record made of the latest report that was public; reports hold no price, so it has no market ratio. */
function archivedRecord(record: Material, horizon: Horizon, now: number): FundamentalsRecord | undefined {
  const reports = reportsKnownAt(record.reports, now);
  const isAnnual = horizon === 'long' || (horizon === 'short' && !reports.quarterly.length);
  const kind = isAnnual ? 'annual' : 'quarterly';
  const [latest] = reports[kind];
  const amounts = latest ? amountsOf(latest) : {};
  if (!Object.keys(amounts).length) return undefined;
  const prior = priorYearReport(reports[kind], latest);
  const growth = finiteValues({
    revenueGrowth: growthOf(latest.revenue, prior?.revenue),
    earningsGrowth: growthOf(latest.eps, prior?.eps) ?? growthOf(latest.netIncome, prior?.netIncome),
  });
  const margins = finiteValues({
    profitMargin: marginOf(latest.netIncome, latest.revenue),
    operatingMargin: marginOf(latest.operatingIncome, latest.revenue),
  });
  return {
    schema: 1,
    symbol: record.symbol,
    source: latest.source || record.source,
    currency: latest.currency,
    historicalReport: kind,
    reports,
    values: { ...amounts, ...margins, ...growth },
    ...(!isAnnual && { latestQuarter: latest.period }),
    fetchedAt: Math.max(latest.published, Object.keys(growth).length ? prior!.published : 0),
    periodLabel: `${isAnnual ? 'Rapport annuel' : 'Rapport trimestriel'} ${latest.period} · dépôt ${latest.filingDate}`,
  };
}

/** The latest record of each company that could be known at a replayed time; on equal times the later map wins. */
export function replayFundamentalRecords(
  maps: readonly ReadonlyMap<string, Material>[],
  horizon: Horizon,
  now: number,
  maxAgeDays = 30,
): Map<string, FundamentalsRecord> {
  const isSafe = (record: Material): record is FundamentalsRecord =>
    horizon === 'short' &&
    !('historicalArchive' in record) &&
    record.fetchedAt <= now &&
    now - record.fetchedAt <= maxAgeDays * calendarDay;
  const chosen = new Map<string, FundamentalsRecord>();
  for (const map of maps)
    for (const [symbol, record] of map) {
      const candidate = isSafe(record)
        ? { ...record, reports: reportsKnownAt(record.reports, now) }
        : archivedRecord(record, horizon, now);
      if (candidate && candidate.fetchedAt >= (chosen.get(symbol)?.fetchedAt ?? -Infinity))
        chosen.set(symbol, candidate);
    }
  return chosen;
}
