import { calendarDay as day } from '../../market-time/time/clock';
import type { FundamentalsRecord } from './record';
import { sectorOf, unclassified } from './sector';

/** A source whose records are stored company by company; the journal reads those of the one that the trader chose. */
export type CompanySourceName = 'alpha' | 'sec' | 'eodhd';

/** How the keys of a source's records begin in the local storage area; the company's symbol follows. */
export const companyRecordPrefixes: Readonly<Record<CompanySourceName, string>> = {
  alpha: 'nasdaqCompanyOverviewV1:',
  sec: 'nasdaqSecCompanyV1:',
  eodhd: 'nasdaqEodhdCompanyV1:',
};

/** Where the local storage area holds the trader's choice, as `{ provider }`. */
export const companySourceKey = 'nasdaqFundamentalHeatmapV1';

const hasValues = ({ values }: FundamentalsRecord) => Object.values(values).some(Number.isFinite);

/** Whether a stored value is the record of a company and tells something of it. */
export function isCompanyRecord(value: unknown, symbol: string): value is FundamentalsRecord {
  const record = (value ?? {}) as FundamentalsRecord;
  const isRecord = record.schema === 1 && record.symbol === symbol && Number.isFinite(record.fetchedAt);
  if (!isRecord || typeof record.values !== 'object' || !record.values) return false;
  return hasValues(record) || sectorOf(record) !== unclassified;
}

/** Whether a record needn't be loaded again: filed statements hold for a day, ratios for a week. */
export function isFreshRecord(record: FundamentalsRecord | undefined, now: number): boolean {
  if (!record || !hasValues(record)) return false;
  const hasStatements = record.source === 'SEC EDGAR' || record.source.startsWith('EODHD');
  if (hasStatements && record.analysisFieldsVersion !== 1) return false;
  const age = now - record.fetchedAt;
  return age >= 0 && age < (hasStatements ? day : 7 * day);
}
