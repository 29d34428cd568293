import { calendarDay } from '../../../market-time/time/clock';
import { fieldsOf } from '../../../shell/values/records';
import { fundamentalNumber } from '../../fundamental-number';
import type { FiledReport } from '../../fundamentals/record';
import { dayOf, type Fields, present, textOf } from '../answers';

type Kind = 'quarterly' | 'yearly';
type Section = 'Income_Statement' | 'Balance_Sheet' | 'Cash_Flow';

/** An entry with the end of its period. */
export type Dated = Fields & { date: string };

/** A member of a section of statements; a filtered answer names it by its whole path. */
function memberOf(payload: Fields, section: Section, member: string): unknown {
  return (
    fieldsOf(fieldsOf(payload.Financials)[section])[member] ?? payload[`Financials::${section}::${member}`]
  );
}

/** The currency in which a section of statements is written. */
export const currencyOf = (payload: Fields, section: Section): string | undefined =>
  textOf(memberOf(payload, section, 'currency_symbol'));

/** The entries of a section whose date, else whose name, is a real day. */
export function datedEntries(section: unknown): Dated[] {
  return Object.entries(fieldsOf(section)).flatMap(([name, entry]) => {
    const date = dayOf(fieldsOf(entry).date || name);
    return date ? { ...fieldsOf(entry), date } : [];
  });
}

const hasEnded = (day: unknown, now: number) => Date.parse(`${dayOf(day)}T23:59:59Z`) <= now;

const wasFiled = ({ filing_date: filed }: Fields, period: string, now: number) =>
  !filed || (hasEnded(filed, now) && String(filed) >= period);

const endedEntries = (payload: Fields, section: Section, kind: Kind, now: number) =>
  datedEntries(memberOf(payload, section, kind))
    .filter(({ date }) => hasEnded(date, now))
    .sort((a, b) => b.date.localeCompare(a.date));

/** The latest quarterly statement that had been filed by a time. */
export function latestReport(payload: Fields, section: Section, now: number): Dated | undefined {
  return endedEntries(payload, section, 'quarterly', now).find(statement => wasFiled(statement, '', now));
}

/** A company's quarter may end some days before the month in which its result is listed. */
const samePeriod = 7 * calendarDay;

/** The reports that had been filed by a time, the latest first; statements in different currencies are never joined. */
export function reportsFor(payload: Fields, kind: Kind, now: number): FiledReport[] {
  const currency = currencyOf(payload, 'Income_Statement');
  const earnings = datedEntries(fieldsOf(payload.Earnings)[kind === 'yearly' ? 'Annual' : 'History']);

  function matching(section: Section, period: string): Fields {
    const statement = fieldsOf(fieldsOf(memberOf(payload, section, kind))[period]);
    const isSame =
      currency && currencyOf(payload, section) === currency && (statement.date || period) === period;
    return isSame && wasFiled(statement, period, now) ? statement : {};
  }

  function reportOf(income: Dated): FiledReport {
    const period = income.date;
    const balance = matching('Balance_Sheet', period);
    const cash = matching('Cash_Flow', period);
    const distance = ({ date }: Dated) => Math.abs(Date.parse(date) - Date.parse(period));
    const [result] = earnings
      .filter(
        entry =>
          distance(entry) <= samePeriod &&
          (!entry.currency || entry.currency === currency) &&
          (!entry.reportDate || hasEnded(entry.reportDate, now)),
      )
      .sort((a, b) => distance(a) - distance(b));
    const filings = [income, balance, cash].flatMap(statement => dayOf(statement.filing_date) ?? []);
    const spent = fundamentalNumber(cash.capitalExpenditures);
    return present({
      period,
      filingDate: filings.sort().at(-1),
      currency,
      reportDate: dayOf(result?.reportDate),
      source: 'EODHD',
      kind,
      revenue: fundamentalNumber(income.totalRevenue),
      netIncome: fundamentalNumber(income.netIncome),
      operatingIncome: fundamentalNumber(income.operatingIncome),
      grossProfit: fundamentalNumber(income.grossProfit),
      eps: fundamentalNumber(result?.epsActual),
      epsEstimate: fundamentalNumber(result?.epsEstimate),
      assets: fundamentalNumber(balance.totalAssets),
      equity: fundamentalNumber(balance.totalStockholderEquity),
      totalLiabilities: fundamentalNumber(balance.totalLiab),
      currentAssets: fundamentalNumber(balance.totalCurrentAssets),
      currentLiabilities: fundamentalNumber(balance.totalCurrentLiabilities),
      netDebt: fundamentalNumber(balance.netDebt),
      operatingCashFlow: fundamentalNumber(cash.totalCashFromOperatingActivities),
      capitalExpenditure: spent && Math.abs(spent),
    });
  }

  return endedEntries(payload, 'Income_Statement', kind, now)
    .filter(income => wasFiled(income, income.date, now))
    .slice(0, kind === 'yearly' ? 5 : 8)
    .map(reportOf);
}
