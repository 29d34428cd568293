import type { FiledReport } from '../record';
import { annualForms, type FactRow, fieldRows, isQuarter, isYear } from './facts';

const flows = [
  'revenue',
  'netIncome',
  'operatingIncome',
  'eps',
  'operatingCashFlow',
  'capitalExpenditure',
] as const;
const balances = [
  'assets',
  'equity',
  'currentAssets',
  'currentLiabilities',
  'totalLiabilities',
  'cash',
] as const;

type Figures = Map<string, FactRow>;

/** The last reports of a company as they were known at a time, the newest first. */
export function filedReports(file: unknown, asOf: number, kind: 'annual' | 'quarterly'): FiledReport[] {
  const isAnnual = kind === 'annual';
  const query = { asOf, ...(isAnnual && { forms: annualForms }) };
  const fits = isAnnual ? isYear : isQuarter;
  const keep = (figures: Figures, field: string, row: FactRow) => {
    if (!figures.has(field)) figures.set(field, row);
  };

  /** The periods that end on a date, by their start. */
  const ends = new Map<string, Map<string, Figures>>();
  for (const field of flows)
    for (const row of fieldRows(file, field, query).flat()) {
      if (!fits(row) || (field === 'revenue' && row.value < 0)) continue;
      const starts = ends.get(row.end) ?? new Map<string, Figures>();
      const figures = starts.get(row.start!) ?? new Map();
      keep(figures, field, row);
      ends.set(row.end, starts.set(row.start!, figures));
    }
  const held = new Map<string, Figures>([...ends.keys()].map(end => [end, new Map()]));
  for (const field of balances)
    for (const row of fieldRows(file, field, { ...query, instant: true }).flat()) {
      const figures = held.get(row.end);
      if (figures && (field === 'equity' || row.value >= 0)) keep(figures, field, row);
    }

  const newest = [...ends.keys()].sort().reverse();
  return newest.slice(0, isAnnual ? 5 : 8).map(period => {
    const fullest = [...ends.get(period)!.values()].reduce((best, one) =>
      one.size > best.size ? one : best,
    );
    const figures = [...fullest, ...held.get(period)!];
    const rows = figures.map(([, row]) => row);
    const amounts = figures.map(([field, { value }]) => [
      field,
      field === 'capitalExpenditure' ? Math.abs(value) : value,
    ]);
    return {
      start: rows[0].start,
      period,
      currency: 'USD',
      source: 'SEC EDGAR',
      ...Object.fromEntries(amounts),
      filingDate: rows
        .map(({ filed }) => filed)
        .sort()
        .at(-1),
    };
  });
}
