import { finvizCsvRows } from '../finviz/csv';
import { fundamentalMetrics } from './metrics';
import { parseCompanyOverview } from './overview';
import type { FundamentalsRecord } from './record';

/** The columns of the empty file that the trader can fill in. */
export const fundamentalImportColumns = [
  'Symbol',
  'Currency',
  'Sector',
  'Industry',
  'LatestQuarter',
  ...fundamentalMetrics
    .filter(({ key }) => !['netIncome', 'assets', 'equity'].includes(key))
    .map(({ fields }) => fields[0]),
];

/** The rows of a CSV text with commas or semicolons. */
function csvRows(text: string): string[][] {
  const first = text.split('\n').find(line => line.trim()) ?? '';
  const separator = first.split(';').length > first.split(',').length ? ';' : ',';
  return finvizCsvRows(text, { separator, unclosed: 'CSV invalide : guillemet non fermé.' });
}

function fileRows(text: string): unknown[] {
  if (/^[{[]/.test(text)) {
    const content = JSON.parse(text);
    if (Array.isArray(content)) return content;
    return Array.isArray(content.data) ? content.data : [content];
  }
  const [headers, ...rows] = csvRows(text);
  if (!headers) throw new Error('Fichier vide.');
  return rows.map(cells => Object.fromEntries(headers.map((header, index) => [header, cells[index]])));
}

/** A row with its values under the names of a company overview. */
function overviewOf(row: Record<string, unknown>, symbol: string): Record<string, unknown> {
  const overview: Record<string, unknown> = { ...row, Symbol: symbol };
  for (const name of ['Currency', 'LatestQuarter', 'Sector', 'Industry'])
    overview[name] = row[name] ?? row[name[0].toLowerCase() + name.slice(1)];
  for (const { key, fields } of fundamentalMetrics) overview[fields[0]] = row[fields[0]] ?? row[key];
  return overview;
}

/** Reads the trader's own file, CSV or JSON: one record for each allowed company with a usable row. */
export function parseFundamentalImport(
  content: string,
  allowedSymbols: ReadonlySet<string>,
  now = Date.now(),
): Map<string, FundamentalsRecord> {
  const records = new Map<string, FundamentalsRecord>();
  for (const row of fileRows(content.replace(/^\uFEFF/, '').trim())) {
    if (typeof row !== 'object' || !row || Array.isArray(row)) continue;
    const fields = row as Record<string, unknown>;
    const symbol = String(fields.Symbol ?? fields.symbol ?? '')
      .trim()
      .toUpperCase();
    if (!allowedSymbols.has(symbol)) continue;
    try {
      const overview = overviewOf(fields, symbol);
      records.set(symbol, parseCompanyOverview(overview, symbol, now, 'Import CSV/JSON'));
    } catch {
      // An unusable row leaves what an earlier one told.
    }
  }
  if (!records.size)
    throw new Error(
      'Aucun titre Nasdaq-100 avec ratios valides. Colonnes : Symbol, Currency, MarketCapitalization, PERatio, EPS… Les pourcentages sont des ratios : 0,015 = 1,50 %.',
    );
  return records;
}
