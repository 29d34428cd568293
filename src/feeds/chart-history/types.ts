import type { Bar } from '../../market-time/types';

/** More daily bars than the series holds, as they were last asked for. */
export interface DailyExtension {
  wanted: number;
  pending: boolean;
  /** French text for the trader. */
  error?: string;
  /** Fewer bars came than were wanted. */
  short?: boolean;
  /** Before this time the same is not asked again. */
  retryAt: number;
}

/** The daily bars that a relay feed has beyond its series. */
export interface BrokerDailyHistory {
  /** End of the newest complete day. */
  before: number;
  wanted: number;
  bars: readonly Bar[];
  pending: boolean;
  startedAt: number;
  error?: string;
  short?: boolean;
  /** When everything is read again, and when that is next looked at. */
  refreshAt: number;
  checkAt: number;
}

/** The older bars of one unit that were paged in from a relay feed. */
export interface BrokerArchive {
  bars: readonly Bar[];
  pages: number;
  /** Where the next older page ends. */
  nextBefore?: number;
  /** The provider has nothing older. */
  complete?: boolean;
  pending?: boolean;
  error?: string;
  /** Before this time no page is read unasked. */
  retryAt: number;
}

/** The days of an IBKR stock that Finviz and EODHD gave, each named by its `fallbackSource`. */
export interface StockDailyHistory extends Omit<DailyExtension, 'short'> {
  /** End of the newest complete day. */
  before: number;
  bars: readonly Bar[];
  /** The trader has to allow Finviz first. */
  permission?: boolean;
}

/** Which closed days of a stock a provider is asked for. */
export interface StockDaysRequest {
  count: number;
  /** No day ends later. */
  historyEnd: number;
  signal: AbortSignal;
}

/** The bars of a stock from a provider, oldest first. */
export interface StockChartSeries {
  symbol: string;
  contract: string;
  /** 1440 for days. */
  minutes: number;
  bars: Bar[];
  /** The provider's name, for the trader. */
  source: string;
}

/** The providers of a stock's days. One gives nothing where it isn't set up; a failure of the kind "permission" asks for the trader's. */
export type StockDayReaders = Record<
  'finviz' | 'eodhd',
  (symbol: string, request: StockDaysRequest) => Promise<StockChartSeries | undefined>
>;
