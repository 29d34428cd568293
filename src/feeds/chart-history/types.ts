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

/** Which candles of a stock Finviz is asked for. */
export interface StockHistoryRequest {
  /** 1, 5, 15, 30 or 60; days by default, and wherever Finviz Elite gives no such unit. */
  minutes?: number;
  count: number;
  /** No candle ends later; with it there are neither extended hours nor a forming candle. */
  historyEnd?: number;
  /** With the forming candle, where Finviz Elite has every minute of it. */
  includeLive?: boolean;
  extended?: boolean;
  /** The access to Finviz Elite; that of the session by default. */
  access?: unknown;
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
  /** Some bars lie outside the regular session. */
  hours?: 'extended';
  /** When the last bar was seen forming, and the minute of that time. */
  verifiedAt?: number;
  liveMinute?: number;
}

/** The providers of a stock's days. One gives nothing where it isn't set up; a failure of the kind "permission" asks for the trader's. */
export type StockDayReaders = Record<
  'finviz' | 'eodhd',
  (symbol: string, request: StockDaysRequest) => Promise<StockChartSeries | undefined>
>;

/** What Finviz or EODHD gave for an intraday unit of a stock that IBKR leaves without bars. */
export interface StockChartFallback extends Partial<Pick<StockChartSeries, 'bars' | 'minutes' | 'source'>> {
  /** The key of the unit that it was read for; its bars may be days all the same. */
  frame: string;
  wanted: number;
  controller: AbortController;
  pending: boolean;
  /** The last bars of Finviz Elite that ended in the forming one. */
  live?: Partial<StockChartSeries>;
  retryAt: number;
}
