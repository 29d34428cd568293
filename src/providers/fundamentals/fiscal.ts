import { calendarDay } from '../../market-time/time/clock';
import type { FiledReport } from './record';

/** The first report that ends about a year before another one, in the same known currency. */
export function priorYearReport<Report extends Pick<FiledReport, 'period' | 'currency'>>(
  reports: readonly Report[],
  latest: Pick<FiledReport, 'period' | 'currency'>,
): Report | undefined {
  if (!latest.currency) return undefined;
  return reports.find(({ period, currency }) => {
    const days = (Date.parse(latest.period) - Date.parse(period)) / calendarDay;
    return currency === latest.currency && days >= 330 && days <= 400;
  });
}

/** The share of the revenue that an amount is, as a fraction. */
export function marginOf(amount: number | undefined, revenue: number | undefined): number | undefined {
  return Number.isFinite(amount) && revenue! > 0 ? amount! / revenue! : undefined;
}

/** The growth as a fraction; there is none from a loss or from nothing. */
export function growthOf(value: number | undefined, before: number | undefined): number | undefined {
  return Number.isFinite(value) && before! > 0 ? value! / before! - 1 : undefined;
}
