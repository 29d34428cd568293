/** One filed financial report of a company; amounts are in its currency. */
export interface FiledReport {
  /** End of the fiscal period, YYYY-MM-DD. */
  period: string;
  start?: string;
  /** The latest filing among the statements that make it up, YYYY-MM-DD. */
  filingDate?: string;
  /** When the results of the period were announced, YYYY-MM-DD. */
  reportDate?: string;
  currency?: string;
  source: string;
  kind?: 'quarterly' | 'yearly';
  eps?: number;
  epsEstimate?: number;
  revenue?: number;
  netIncome?: number;
  operatingIncome?: number;
  grossProfit?: number;
  assets?: number;
  equity?: number;
  currentAssets?: number;
  currentLiabilities?: number;
  totalLiabilities?: number;
  operatingCashFlow?: number;
  /** Always a magnitude. */
  capitalExpenditure?: number;
  cash?: number;
  netDebt?: number;
}

/** Where a value of a company comes from. */
export interface MetricPeriod {
  basis: 'ttm' | 'annual' | 'instant' | 'quarter';
  /** First and last day of the period, YYYY-MM-DD. */
  start?: string;
  end: string;
  filed: string;
  concept: string;
  taxonomy: string;
  unit: string;
  form: string;
  accession?: string;
  filingTimePrecision: 'day';
  calculation?: string;
  approximate?: true;
  note?: string;
  quarters?: { start?: string; end: string; filed: string; value: number; accession?: string }[];
  previousStart?: string;
  previousEnd?: string;
  previousFiled?: string;
  previousValue?: number;
  components?: string[];
  sourceUnit?: string;
  /** Why the value doesn't count. */
  reason?: string;
}

/** The business of a company as a provider classifies it. */
export interface Classification {
  sector?: string;
  industry?: string;
  sectorSource?: string;
  sectorFetchedAt?: number;
}

/** A published quarterly result beside what analysts had expected. */
export interface ReportedEarnings {
  period: string;
  reportDate: string;
  actual?: number;
  consensus?: number;
  currency?: string;
}

/** A trade of somebody who leads the company. */
export interface InsiderTrade {
  symbol: string;
  publicationDate?: string;
  transactionDate?: string;
  executive?: string;
  code?: string;
  shares?: number;
  price?: number;
  source: string;
  link?: string;
}

/** What one source told of a company at one moment. Records are stored whole, as JSON. */
export interface FundamentalsRecord extends Classification {
  schema: 1;
  symbol: string;
  /** As the trader reads it. */
  source: string;
  fetchedAt: number;
  company?: string;
  /** Of the money and the amounts a share. */
  currency?: string;
  latestQuarter?: string;
  /** Readings by metric; per cents are fractions. */
  values: Record<string, number>;
  /** The period of the values, in words. */
  periodLabel?: string;
  /** Earnings a share of the last twelve months, where `eps` is that of one period. */
  valuationEps?: number;
  reports?: { annual: FiledReport[]; quarterly?: FiledReport[] };
  earningsHistory?: ReportedEarnings[];
  insiders?: InsiderTrade[];
  analystRatings?: Record<string, number>;
  /** A source with statements raises it with its fields: older records of it are stale. */
  analysisFieldsVersion?: number;
  periods?: Record<string, MetricPeriod>;
  fieldPeriods?: Record<string, string>;
  /** Values that were set aside because of their age. */
  staleMetrics?: Record<string, MetricPeriod>;
  limitations?: string;
  cik?: string;
  entityName?: string;
  providerUpdatedDate?: string;
  /** The numbers and facts of Finviz as it gives them: per cents are points. */
  finvizRatios?: Record<string, number>;
  finvizValues?: Record<string, number>;
  finvizDetails?: Record<string, string>;
  /** The record was made from such a report for a replay. */
  historicalReport?: 'annual' | 'quarterly';
}
