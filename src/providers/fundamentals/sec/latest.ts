import { calendarDay } from '../../../market-time/time/clock';
import type { MetricPeriod } from '../record';
import {
  daysOf,
  type FactQuery,
  type FactRow,
  factRows,
  fieldRows,
  isAboutYear,
  isQuarter,
  isYear,
  type StatementField,
} from './facts';

/** A value with the filings that it comes from. */
export interface FiledValue {
  value: number;
  period: MetricPeriod;
}

function periodOf(
  row: FactRow,
  basis: MetricPeriod['basis'],
  more: Partial<MetricPeriod> = {},
): MetricPeriod {
  const { start, end, filed, concept, taxonomy, unit, form, accession } = row;
  return {
    basis,
    ...(start && { start }),
    end,
    filed,
    concept,
    taxonomy,
    unit,
    form,
    ...(accession && { accession }),
    filingTimePrecision: 'day',
    ...more,
  };
}

/** The last four quarters that follow one another without a gap. */
export function quarterChain(rows: readonly FactRow[]): FactRow[] | undefined {
  // Of two quarters with one end the shorter one stands for it.
  const byEnd = new Map(rows.filter(isQuarter).map(row => [row.endTime, row]));
  for (const last of [...byEnd.values()].reverse()) {
    const chain = [last];
    while (chain.length < 4) {
      const previous = byEnd.get(chain[0].startTime - calendarDay);
      if (!previous) break;
      chain.unshift(previous);
    }
    const isWhole = chain.length === 4;
    if (isWhole && isAboutYear(daysOf({ startTime: chain[0].startTime, endTime: last.endTime })))
      return chain;
  }
  return undefined;
}

/** The value of the last year under one name: of four quarters, or of a fiscal year that is as new. */
export function flowCandidate(rows: readonly FactRow[], isPerShare: boolean): FiledValue | undefined {
  const year = rows.findLast(isYear);
  const chain = quarterChain(rows);
  const chainEnd = chain?.at(-1)?.endTime ?? 0;
  const isNewer = !year || chainEnd > year.endTime || (chainEnd === year.endTime && !isPerShare);
  if (!chain || !isNewer)
    return (
      year && { value: year.value, period: periodOf(year, 'annual', { calculation: 'reported_annual' }) }
    );
  const filedLast = chain.reduce((last, row) => (row.filed >= last.filed ? row : last));
  return {
    value: chain.reduce((sum, { value }) => sum + value, 0),
    period: periodOf(filedLast, 'ttm', {
      start: chain[0].start,
      end: chain[3].end,
      calculation: isPerShare ? 'sum_reported_quarterly_eps' : 'sum_four_reported_quarters',
      ...(isPerShare && {
        approximate: true,
        note: 'Somme de BPA trimestriels publiés arrondis ; dénominateurs dilués variables.',
      }),
      quarters: chain.map(({ start, end, filed, value, accession }) => ({
        start,
        end,
        filed,
        value,
        accession,
      })),
    }),
  };
}

/** The newest of some values; of equally new ones the first. */
function newest(values: readonly (FiledValue | undefined)[]): FiledValue | undefined {
  return values.reduce(
    (best, one) => (one && (!best || one.period.end > best.period.end) ? one : best),
    undefined,
  );
}

/** What a company earned, sold or spent in its last year. */
export function latestFlow(file: unknown, field: StatementField, asOf: number): FiledValue | undefined {
  const found = newest(fieldRows(file, field, { asOf }).map(rows => flowCandidate(rows, field === 'eps')));
  return field === 'revenue' && found && found.value < 0 ? undefined : found;
}

/** What a company had at its last balance. */
export function latestBalance(
  file: unknown,
  field: 'assets' | 'equity',
  asOf: number,
): FiledValue | undefined {
  const last = fieldRows(file, field, { asOf, instant: true }).flatMap(rows => rows.at(-1) ?? []);
  const [row] = last.sort(
    (a, b) => b.endTime - a.endTime || (a.filed < b.filed ? 1 : -Number(a.filed > b.filed)),
  );
  return row && (field === 'equity' || row.value >= 0)
    ? { value: row.value, period: periodOf(row, 'instant') }
    : undefined;
}

/** The number of a company's shares. */
export function latestShares(file: unknown, asOf: number): FiledValue | undefined {
  const query: FactQuery = { asOf, instant: true };
  const names = [
    { taxonomy: 'dei', concept: 'EntityCommonStockSharesOutstanding' },
    { taxonomy: 'us-gaap', concept: 'CommonStockSharesOutstanding' },
  ];
  const last = names.map(name => {
    const row = factRows(file, { ...name, unit: 'shares' }, query).findLast(({ value }) => value > 0);
    return row && { value: row.value, period: periodOf(row, 'instant') };
  });
  return newest(last);
}

/** How the last quarter compares with the same one a year before, as a fraction. */
export function quarterlyGrowth(
  file: unknown,
  field: 'revenue' | 'netIncome',
  asOf: number,
): FiledValue | undefined {
  let quarters: FactRow[] = [];
  for (const rows of fieldRows(file, field, { asOf })) {
    const found = rows.filter(isQuarter);
    if ((found.at(-1)?.endTime ?? 0) > (quarters.at(-1)?.endTime ?? 0)) quarters = found;
  }
  const current = quarters.at(-1);
  if (!current) return undefined;
  const distance = (row: FactRow) => (current.endTime - row.endTime) / calendarDay;
  const [previous] = quarters
    .filter(row => isAboutYear(distance(row)) && Math.abs(daysOf(row) - daysOf(current)) <= 8)
    .sort((a, b) => Math.abs(distance(a) - 365.25) - Math.abs(distance(b) - 365.25));
  if (!previous || previous.value <= 0) return undefined;
  return {
    value: current.value / previous.value - 1,
    period: periodOf(current, 'quarter', {
      unit: 'ratio',
      sourceUnit: current.unit,
      calculation: 'same_quarter_prior_year_growth',
      previousStart: previous.start,
      previousEnd: previous.end,
      previousFiled: previous.filed,
      previousValue: previous.value,
    }),
  };
}
