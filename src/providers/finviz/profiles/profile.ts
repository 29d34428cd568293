import { finvizAddress } from '../address';
import type { FinvizEvent } from '../events/event';

/** The figures of one fiscal year or quarter; the trailing periods TTM and MRQ have no year. */
export interface HistoryRow {
  name: string;
  year?: number;
  quarter?: number;
  eps?: number;
  revenue?: number;
  shares?: number;
}

/** What all analysts say of a company together. */
export interface AnalystSummary {
  consensus?: string;
  target?: number;
  /** Distance of the target from the price, in per cent. */
  upside?: number;
  count?: number;
  distribution?: { buy: number; hold: number; sell: number };
}

/** What the public page of a company told at one moment. Profiles are stored whole, as JSON. */
export interface CompanyProfile {
  schema: 1;
  symbol: string;
  fetchedAt: number;
  source: 'Finviz';
  company: string;
  sector: string;
  industry: string;
  /** Per cents are points. */
  ratios: Record<string, number>;
  values: Record<string, number>;
  /** The dates of earnings and dividend, as the page writes them. */
  facts: Record<string, string>;
  /** Oldest first. */
  history: { annual: HistoryRow[]; quarterly: HistoryRow[] };
  peers: string[];
  analyst: AnalystSummary;
  /** Both newest first. */
  ratings: FinvizEvent[];
  earnings: FinvizEvent[];
}

/** Profiles by symbol. */
export type CompanyProfiles = ReadonlyMap<string, CompanyProfile>;

/** Whether a value has the form of a ticker. */
export const validFinvizSymbol = (symbol: unknown): boolean =>
  /^[A-Z][A-Z\d.-]{0,14}$/.test(String(symbol ?? ''));

/** Where the public page of a company is. */
export const finvizQuoteUrl = (symbol: string): string => finvizAddress('finviz', '/stock', { t: symbol });

/** Whether a stored value is the profile of a company. */
export function isCompanyProfile(value: unknown, symbol: string): value is CompanyProfile {
  const { schema, source, fetchedAt, ratios, values, history, earnings, ...rest } = (value ??
    {}) as CompanyProfile;
  const isDated = Number.isFinite(fetchedAt) && fetchedAt > 0;
  const isWhole = Boolean(ratios && values && history) && Array.isArray(earnings);
  return schema === 1 && rest.symbol === symbol && source === 'Finviz' && isDated && isWhole;
}
