import { ServiceError } from '../../shell/net/service-error';
import { csvRows } from '../../shell/values/csv';

/** A column header or a label without its case and signs: "P/E" gives "pe". */
export function headerKey(text: string): string {
  return text.toLowerCase().replace(/[^a-z\d]/g, '');
}

/** The rows of a CSV text as trimmed fields, without the empty rows. */
export function finvizCsvRows(
  text: string,
  { separator = ',', unclosed = 'Export CSV Finviz incomplet.' } = {},
): string[][] {
  const rows = csvRows(text, separator);
  if (!rows) throw new ServiceError('invalid', unclosed);
  return rows;
}

/** The header keys and the data rows of an export whose rows are as long as its header; `count` has all rows. */
export function finvizTable(csv: string): {
  headers: string[];
  keys: string[];
  rows: string[][];
  count: number;
} {
  const [headers = [], ...rows] = finvizCsvRows(csv.replace(/^\uFEFF/, ''));
  return {
    headers,
    keys: headers.map(headerKey),
    rows: rows.filter(row => row.length === headers.length),
    count: rows.length,
  };
}

/** Whether an answer is a page, such as a sign-in page in place of an export. */
export function isPage(text: string): boolean {
  return /^\s*</.test(text);
}

const quantity = /^\$?([+\-\u2212]?)(\d{1,3}(?:,\d{3})+|\d+)(\.\d+)?([kmbt]?)$/i;
const multiples: Record<string, number> = { k: 1e3, m: 1e6, b: 1e9, t: 1e12 };

/** The number of a text such as "2.5B"; `bareMultiplier` tells what one without a letter counts in. */
export function finvizQuantity(value: string, { bareMultiplier = 1 } = {}): number | undefined {
  const [, sign, digits, decimals = '', letter] = value.trim().match(quantity) ?? [];
  if (!digits) return undefined;
  const size = Number(digits.replaceAll(',', '') + decimals);
  const number =
    (sign && sign !== '+' ? -size : size) * (letter ? multiples[letter.toLowerCase()] : bareMultiplier);
  return Number.isFinite(number) ? number : undefined;
}
