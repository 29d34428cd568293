import { calendarDate } from '../../../market-time/time/wall-time';
import { marginOf, priorYearReport } from '../fiscal';
import type { FiledReport, FundamentalsRecord } from '../record';

/** A fiscal year with the comparable one before it. */
export interface FiscalYear {
  report: FiledReport;
  prior?: FiledReport;
}

/** The five newest annual reports that were filed by a time, each in its latest filing. */
export function annualReports({ reports }: FundamentalsRecord, now: number): FiledReport[] {
  if (!Array.isArray(reports?.annual)) return [];
  return reports.annual
    .filter(({ period, filingDate }) => {
      const end = calendarDate(period)!;
      const filed = filingDate ? calendarDate(filingDate)! : end;
      return end <= filed && filed <= now;
    })
    .sort(
      (a, b) => b.period.localeCompare(a.period) || (b.filingDate ?? '').localeCompare(a.filingDate ?? ''),
    )
    .filter(({ period }, place, sorted) => period !== sorted[place - 1]?.period)
    .slice(0, 5);
}

/** The newest of some annual reports. */
export function latestYear(reports: readonly FiledReport[]): FiscalYear | undefined {
  const [report] = reports;
  return report && { report, prior: priorYearReport(reports, report) };
}

/** The difference of two figures, where both are known. */
export const changeOf = (value?: number, before?: number): number | undefined =>
  Number.isFinite(value) && Number.isFinite(before) ? value! - before! : undefined;

/** What the activity left after its investments. */
export const cashFree = (report?: FiledReport): number | undefined =>
  report && report.capitalExpenditure! >= 0
    ? changeOf(report.operatingCashFlow, report.capitalExpenditure)
    : undefined;

/** The net income over the mean of a balance at two closes. */
export function returnOn(balance: 'equity' | 'assets', { report, prior }: FiscalYear): number | undefined {
  const [last = 0, before = 0] = [report[balance], prior?.[balance]];
  return last > 0 && before > 0 ? marginOf(report.netIncome, (last + before) / 2) : undefined;
}

/** Short-term assets for each dollar of short-term liabilities. */
export const currentRatio = ({
  report: { currentAssets, currentLiabilities },
}: FiscalYear): number | undefined =>
  currentAssets! >= 0 ? marginOf(currentAssets, currentLiabilities) : undefined;

/** Liabilities for each dollar of equity. */
export const leverage = ({ report: { totalLiabilities, equity } }: FiscalYear): number | undefined =>
  totalLiabilities! >= 0 ? marginOf(totalLiabilities, equity) : undefined;
