/** One measured figure of a company, in words. */
export interface AnalysisRow {
  label: string;
  value: string;
  /** What the figure rests on. */
  basis: string;
  interpretation: string;
  /** Above 0 it speaks for the company, below 0 against it. */
  direction: number;
  /** The change against the year before. */
  comparison?: string;
  /** The same figure among the peers of the industry and of the sector. */
  peers: { industry?: string; sector?: string };
}

/** The sections of an analysis. */
export type AnalysisGroupKey = 'growth' | 'profit' | 'balance' | 'cash' | 'valuation';

/** A row with its section. */
export interface PlacedRow extends AnalysisRow {
  group: AnalysisGroupKey;
}

/** One fiscal year, as texts. */
export interface PeriodSummary {
  period: string;
  filingDate?: string;
  currency?: string;
  revenue?: string;
  netIncome?: string;
  operatingMargin?: string;
  freeCashFlow?: string;
  eps?: string;
}

/** The written analysis of one company. */
export interface CompanyAnalysisReport {
  symbol: string;
  name: string;
  sector: string;
  industry?: string;
  source?: string;
  asOf?: number;
  conclusion: string;
  /** Always all five. */
  groups: { key: AnalysisGroupKey; title: string; rows: AnalysisRow[] }[];
  strengths: string[];
  watch: string[];
  missing: string[];
  /** Newest first. */
  periods: PeriodSummary[];
}
