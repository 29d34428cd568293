/** An economic figure, already scaled by its suffix. A figure that came as a number has an unspecified unit. */
export interface MacroValue {
  value: number;
  unit: 'percent' | 'count' | 'scalar' | 'unspecified';
}

const figure = /^([+-]?)(\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:[.,]\d+)?|\.\d+)([%KMBT]?)$/i;
const factors: Record<string, number> = { K: 1e3, M: 1e6, B: 1e9, T: 1e12 };

/** Reads a figure as the calendars write it: 0.3%, 2,5 %, 250K, 1,234. */
export function macroValue(input: unknown): MacroValue | undefined {
  if (typeof input === 'number')
    return Number.isFinite(input) ? { value: input, unit: 'unspecified' } : undefined;
  const text = String(input ?? '').replace(/\s/g, '');
  const [, sign, digits, suffix] = figure.exec(text.replace('−', '-')) ?? [];
  if (!digits) return undefined;
  const isGrouped = digits.includes('.') || (suffix !== '%' && /^\d{1,3}(?:,\d{3})+$/.test(digits));
  const number = Number(sign + digits.replaceAll(',', isGrouped ? '' : '.'));
  const value = number * (factors[suffix.toUpperCase()] ?? 1);
  if (!Number.isFinite(value)) return undefined;
  return { value, unit: suffix === '%' ? 'percent' : suffix ? 'count' : 'scalar' };
}
