import { clamp } from '../../shell/values/clamp';
import { fieldsOf } from '../../shell/values/records';

/** Where the local area keeps the trader's choices. */
export const optionsSettingsKey = 'optionsAnalysisSettings';

/** Which chain is read, and how much it may weigh on the bias. */
export interface OptionsSettings {
  symbol: 'NQ' | 'MNQ';
  /** YYYYMM; empty for the next contract. */
  futureMonth: string;
  /** YYYYMMDD; empty for the next expiry. */
  expiry: string;
  strikes: number;
  enabled: boolean;
  /** The most that the options weigh, in per cent. */
  weight: number;
  /** The put/call ratio that says nothing. */
  baseline: number;
}

/** Whether a value is a month written 20YYMM. */
export const isMonth = (value: unknown): value is string =>
  typeof value === 'string' && /^20\d{4}$/.test(value);

/** Whether a value is a date written 20YYMMDD. */
export const isExpiry = (value: unknown): value is string =>
  typeof value === 'string' && /^20\d{6}$/.test(value);

/** An expiry written YYYY-MM-DD. */
export const expiryDate = (expiry: string): string => expiry.replace(/^(\d{4})(\d\d)/, '$1-$2-');

/** Sound settings out of stored or typed ones. */
export function readOptionsSettings(value: unknown): OptionsSettings {
  const { symbol, futureMonth, expiry, strikes, enabled, weight, baseline } = fieldsOf(value);
  const isKnown = symbol === 'NQ' || symbol === 'MNQ';
  return {
    symbol: isKnown ? symbol : 'NQ',
    futureMonth: isKnown && isMonth(futureMonth) ? futureMonth : '',
    expiry: isKnown && isExpiry(expiry) ? expiry : '',
    strikes: [3, 5, 9, 15].find(count => count === Number(strikes)) ?? 9,
    enabled: enabled !== false,
    weight: Number.isFinite(weight) ? clamp(weight as number, 0, 10) : 3,
    baseline: Number.isFinite(baseline) && baseline ? clamp(baseline as number, 0.1, 5) : 1,
  };
}

/** The settings after the trader's change: a month belongs to its symbol, an expiry to its month. */
export function changeOptionsSettings(before: OptionsSettings, typed: object): OptionsSettings {
  const next = readOptionsSettings(typed);
  if (next.symbol !== before.symbol) return { ...next, futureMonth: '', expiry: '' };
  return next.futureMonth === before.futureMonth ? next : { ...next, expiry: '' };
}
