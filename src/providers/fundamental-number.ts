const none = /^(?:none|null|n\/a|na|nan|[—-])?$/i;
const decimal = /^[+-]?(?:\d+(?:[.,]\d+)?|[.,]\d+)(?:e[+-]?\d+)?$/i;

/** The finite number of a provider's field, in English or French notation. */
export function fundamentalNumber(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  if (typeof value !== 'string' || none.test(value.trim())) return undefined;
  const text = value.trim().replace(/[ \u00a0\u202f]/g, '');
  const number = decimal.test(text) ? Number(text.replace(',', '.')) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}
