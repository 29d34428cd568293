import type { WeighedNews } from '../../../journal/adjustments/types';
import type { NasdaqRow } from '../../../market-time/nasdaq-roster';
import type { NewsBiasInputs } from '../../../news/evidence/gather';
import type { Horizon, RecordsBySymbol } from '../horizon';

/** A kind of evidence that is read company by company. */
export type CompanyBlock = 'fundamentals' | 'earnings' | 'analysts' | 'news';
/** A kind of evidence; the reports count once for the whole index. */
export type FlipBlock = CompanyBlock | 'reports';

/** What the trader has set. */
export interface FlipSettings {
  weights?: Partial<Record<FlipBlock, number>>;
  /** The points on 100 from which a score has a direction. */
  threshold?: number;
  horizon?: Horizon;
  shortDays?: number;
  /** Counts without a horizon only. */
  windowHours?: number;
  maxAgeDays?: number;
}

/** The published earnings a share of a company beside their consensus. */
export interface FlipEarnings {
  symbol: string;
  time?: number | null;
  knownAt?: number | string | null;
  actual?: number | null;
  consensus?: number | null;
  currency?: string;
  source?: string;
  publicationDate?: string;
  timePrecision?: string;
  timeBasis?: string;
}

/** All that is known at `now`: in a replay its dated records and its archived news. */
export interface FlipInput extends Omit<NewsBiasInputs, 'earnings' | 'config'> {
  now: number;
  replay?: boolean;
  records?: RecordsBySymbol;
  earnings?: readonly FlipEarnings[];
  settings?: FlipSettings;
  universe?: readonly NasdaqRow[];
}

/** One argument: a measure of the company's record, or an event. */
export interface FlipReason {
  /** The name of the measure, or the title of the event. */
  label: string;
  /** From -1 to 1; that of an event has faded. */
  signal: number;
  time: number;
  source?: string;
  /** Of a measure: its share of the block, and its figures in words. */
  weight?: number;
  detail?: string;
  /** Of a result. */
  publicationDate?: string;
  timeBasis?: string;
}

/** What one block says of one company. */
export interface FlipEvidence {
  /** From -1 to 1. */
  signal: number;
  /** From 0 to 1. */
  coverage: number;
  reasons: FlipReason[];
  /** Of the fundamentals: their record, or why it says nothing. */
  source?: string;
  asOf?: number;
  latestQuarter?: string;
  missing?: string;
}

/** Which way a score leans. */
export interface Leaning {
  /** Points from -100 to 100. */
  score: number;
  /** The share of the weighted evidence that is present, from 0 to 1. */
  coverage: number;
  direction: number;
  label: string;
}

/** One company in the score. */
export interface FlipCompanyRow extends Leaning {
  symbol: string;
  name: string;
  sector: string;
  /** In the index, in per cent. */
  weight: number;
  /** Its share of the total weight. */
  exposure: number;
  /** The points that it adds to the score of the index. */
  contribution: number;
  evidence: Record<CompanyBlock, FlipEvidence>;
  /** A weighted block says something of it. */
  available: boolean;
}

/** One block in the score. */
export interface FlipComponent {
  key: FlipBlock;
  label: string;
  /** In per cent. */
  weight: number;
  score: number;
  coverage: number;
  items: number;
}

/** Which way the fundamental context of the Nasdaq-100 leans: a reading, not a probability. */
export interface FundamentalFlipModel extends Leaning {
  /** How the weight of all arguments is shared, in per cent. */
  buckets: Record<'bull' | 'bear' | 'neutral' | 'missing', number>;
  /** The largest contribution first. */
  companies: FlipCompanyRow[];
  components: FlipComponent[];
  reports: readonly WeighedNews[];
  threshold: number;
  maxAgeDays: number;
  replay: boolean;
  asOf: number;
  eventHalfLifeDays: number;
  status: string;
}
