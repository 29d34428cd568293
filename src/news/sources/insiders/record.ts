import { fieldsOf } from '../../../shell/values/records';
import { ndxNewsWeights, newsWeightOf } from '../../nasdaq-scope';
import type { IndexWeights, InsiderTransaction } from '../../types';

/** The switches of the insiders and analysts. */
export const corporateSwitches = ['insider', 'analyst', 'markers', 'auto'] as const;

/** Whose insiders are collected, and where they count. */
export interface CorporateSettings extends Record<(typeof corporateSwitches)[number], boolean> {
  /** A symbol, or "top5". */
  symbol: string;
}

/** What all windows keep of the insiders. */
export interface CorporateRecord {
  settings: CorporateSettings;
  cache: Record<string, { fetchedAt: number; rows: InsiderTransaction[] }>;
}

/** Makes sense of whatever is stored. */
export function corporateRecord(stored: unknown): CorporateRecord {
  const { symbol, insider, analyst, markers, auto } = fieldsOf(fieldsOf(stored).settings);
  const cache: CorporateRecord['cache'] = {};
  for (const [company, entry] of Object.entries(fieldsOf(fieldsOf(stored).cache))) {
    const { fetchedAt, rows } = fieldsOf(entry);
    if (!ndxNewsWeights.has(company) || !Number.isFinite(fetchedAt) || !Array.isArray(rows)) continue;
    const sound = rows.filter(
      row =>
        row?.symbol === company && Number.isFinite(row.firstSeen) && typeof row.transactionDate === 'string',
    );
    cache[company] = { fetchedAt: Number(fetchedAt), rows: sound.slice(0, 1500) };
  }
  return {
    settings: {
      symbol: ndxNewsWeights.has(String(symbol)) ? String(symbol) : 'top5',
      insider: insider !== false,
      analyst: analyst !== false,
      markers: markers !== false,
      auto: auto !== false,
    },
    cache,
  };
}

/** The companies of a choice. */
export function selectedCompanies(symbol: string, weights: IndexWeights): string[] {
  if (symbol !== 'top5') return [symbol];
  return [...ndxNewsWeights.keys()]
    .sort((a, b) => newsWeightOf(b, weights) - newsWeightOf(a, weights))
    .slice(0, 5);
}
