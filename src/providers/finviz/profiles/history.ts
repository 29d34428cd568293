/*
 * Turns the JSON embedded in a company's page into annual and quarterly rows, oldest first. The
 * payload holds one list per figure, so rowsOf merges the points of one period into one row, keyed
 * by the name that periodOf normalises. Unknown periods and unusable values are skipped one by
 * one.
 */
import { cleanText } from '../events/event';
import type { CompanyProfile, HistoryRow } from './profile';

type Frequency = keyof CompanyProfile['history'];

/** The lists of the page's payload, in its order, with what each counts in. */
const figures = [
  ['eps', 1],
  ['revenue', 1e6],
  ['shares', 1e6],
] as const;

function periodOf(name: string, frequency: Frequency): HistoryRow | undefined {
  if (name === 'TTM' || name === 'MRQ') return { name };
  if (frequency === 'annual') return /^20\d\d$/.test(name) ? { name, year: Number(name) } : undefined;
  // Both "Q3 '25" and "Q3 2025" become T3 2025, so either spelling lands in the same row.
  const [, quarter, digits] = name.match(/^Q([1-4])['’ ,]*(?:20)?(\d\d)$/) ?? [];
  const year = 2000 + Number(digits);
  return quarter ? { name: `T${quarter} ${year}`, year, quarter: Number(quarter) } : undefined;
}

function rowsOf(lists: unknown, frequency: Frequency): HistoryRow[] {
  if (!Array.isArray(lists)) return [];
  const rows = new Map<string, HistoryRow>();
  figures.forEach(([figure, unit], place) => {
    const points = Array.isArray(lists[place]) ? lists[place].slice(-40) : [];
    for (const point of points) {
      const period = periodOf(cleanText(String(point?.name)), frequency);
      if (!period || !Number.isFinite(point.value) || (figure !== 'eps' && point.value < 0)) continue;
      // Spreading the row found so far keeps the figures of earlier lists; without it revenue
      // would erase eps.
      rows.set(period.name, { ...period, ...rows.get(period.name), [figure]: point.value * unit });
    }
  });
  // T4 2025 ranks 20254 and T1 2026 ranks 20261; TTM and MRQ rank 99990 and so come last.
  const rank = ({ year = 9999, quarter = 0 }: HistoryRow) => year * 10 + quarter;
  return [...rows.values()].sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}

/** Reads the financial history that a company's page carries as JSON. */
export function readHistory(page: Document): CompanyProfile['history'] {
  // JSON that cannot be parsed gives two empty lists, and the caller decides whether the page
  // still has enough figures.
  try {
    const { annual, quarterly } = JSON.parse(page.getElementById('fa-init-data-0')?.textContent ?? '');
    return { annual: rowsOf(annual?.values, 'annual'), quarterly: rowsOf(quarterly?.values, 'quarterly') };
  } catch {
    return { annual: [], quarterly: [] };
  }
}
