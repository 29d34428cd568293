import { decimal } from '../../../shell/formats';
import { finvizQuantity } from '../csv';
import { cleanText, type FinvizEvent } from './event';

/** A number with up to four decimals. */
export const plainNumber = decimal({ maximumFractionDigits: 4 });

/** An amount without sign or letter, such as a dividend or a price target. */
export function plainAmount(text: string | undefined): number | undefined {
  const digits = cleanText(text)
    .replace(/^\$\s*/, '')
    .replaceAll(',', '');
  return /^\d+(?:\.\d+)?$/.test(digits) ? Number(digits) : undefined;
}

const letters: Record<string, string> = { K: ' k', M: ' M', B: ' G', T: ' T' };

/** An amount of earnings with its text for the trader. */
export interface EarningsFigure {
  value: number;
  text: string;
}

/** Reads a figure of earnings such as "-1.5K". */
export function earningsAmount(source: string): EarningsFigure | undefined {
  const text = source.replace('\u2212', '-').replaceAll(',', '');
  const [, sign, digits, letter = ''] =
    text.match(/^\s*([+-]?)\s*\$?\s*(\d+(?:\.\d+)?)\s*([kmbt]?)\s*$/i) ?? [];
  if (!digits) return undefined;
  const value = finvizQuantity(sign + digits + letter)!;
  const shown = plainNumber(Number(sign + digits)) + (letters[letter.toUpperCase()] ?? '');
  return { value: letter ? Math.round(value) : value, text: `${shown} $ US` };
}

/** The figures of a publication, by their fields, with what they are called. */
const earningsFields = {
  epsActual: 'BPA publié',
  epsEstimate: 'BPA estimé',
  revenueActual: 'revenus publiés',
  revenueEstimate: 'revenus estimés',
} as const;

/** One figure of a publication. */
export type EarningsField = keyof typeof earningsFields;

/** The figures that could be read, with a summary of them. */
export function earningsFacts(
  read: (field: EarningsField) => EarningsFigure | undefined,
): Partial<FinvizEvent> {
  const facts: Partial<FinvizEvent> = {};
  const parts: string[] = [];
  for (const [field, label] of Object.entries(earningsFields) as [EarningsField, string][]) {
    const figure = read(field);
    if (!figure) continue;
    facts[field] = figure.value;
    parts.push(`${label} ${figure.text}`);
  }
  return parts.length ? { ...facts, currency: 'USD', details: parts.join(' · ') } : {};
}

/** What a table tells of a dividend. */
export function dividendFacts(amount = '', special = ''): Partial<FinvizEvent> {
  const facts: Partial<FinvizEvent> = {};
  const ordinary = plainAmount(amount);
  const extra = plainAmount(special);
  if (ordinary !== undefined) facts.amount = ordinary;
  if (extra) facts.specialAmount = extra;
  if (cleanText(amount).startsWith('$')) facts.currency = 'USD';
  return facts;
}
