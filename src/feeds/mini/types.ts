import type { Bar } from '../../market-time/types';
import type { StockChartSeries, StockDayReaders, StockHistoryRequest } from '../chart-history/types';

/** A last price that comes beside the candles. */
export interface MiniChartQuote {
  price: number;
  source: string;
  receivedAt: number;
  /** When it was traded, where the source tells. */
  observedAt?: number;
}

/** The candles of one symbol in one unit, with where they come from. */
export interface MiniChartEntry {
  symbol: string;
  /** The unit; 1440 for days, which are stamped at noon UTC of their date. */
  minutes: number;
  contract: string;
  /** In rising time; the same list for as long as nothing changed. */
  bars: Bar[];
  /** One of `miniSources`, or two of them joined. */
  source: string;
  /** Absent for the regular session. */
  hours?: 'extended';
  quote?: MiniChartQuote;
  error?: string;
  /** How the search for older candles goes. */
  historyStatus?: string;
  /** Why TWS delays the data. */
  delayCode?: number;
  tickSize?: number;
  /** The last that IBKR gave before its connection was lost. */
  stale?: boolean;
  /** When Finviz Elite vouched for the forming candle, and the minute of that time. */
  verifiedAt?: number;
  liveMinute?: number;
}

/** What a card shows: an entry, or without candles only what is known of them. */
export type MiniChartReading = Partial<MiniChartEntry>;

/** What keeps the cards from being complete. */
export interface MiniChartFeedStatus {
  connected: boolean;
  /** The public Finviz site may be read. */
  permitted: boolean;
  ibProblem: string;
  needsFallback: boolean;
  finvizProblem: string;
}

/** The candles and prices of the mini charts. */
export interface MiniChartFeed {
  /** Names the symbols with their units and wanted candles; `time` is the clock of a replay. No symbols stop the feed. */
  use(
    next: ReadonlyMap<string, number>,
    time?: number,
    counts?: ReadonlyMap<string, number>,
    options?: { extendedHours?: boolean },
  ): void;
  read(symbol: string): MiniChartReading | undefined;
  status(): MiniChartFeedStatus;
  /** Only a click may lead here. */
  authorizeFinviz(): Promise<void>;
  dispose(): void;
}

/** Last prices by symbol. */
export type PriceReader = (symbols: readonly string[], signal: AbortSignal) => Promise<Map<string, number>>;

/** The providers to fall back on. */
export interface MiniChartProviders {
  /** Where the session area keeps the access to Finviz Elite, and the local one the key of EODHD. */
  accessKey: string;
  eodhdKey: string;
  /** Whether the public Finviz site may be read, and the question for it. */
  isPermitted(): Promise<boolean>;
  askPermission(): Promise<boolean>;
  /** The candles of a micro future. */
  candle(
    symbol: string,
    minutes: number,
    request: { signal: AbortSignal; replayEnd?: number },
  ): Promise<StockChartSeries>;
  stockHistory(symbol: string, request: StockHistoryRequest): Promise<StockChartSeries>;
  eodHistory: StockDayReaders['eodhd'];
  futures: PriceReader;
  stocks: PriceReader;
  eliteStocks(access: unknown, symbols: readonly string[], signal: AbortSignal): Promise<Map<string, number>>;
}

/** What the feed works with. */
export interface MiniChartFeedOptions {
  /** Without it no relay is ever asked or started. */
  useIB: boolean;
  providers: MiniChartProviders;
  updateIbkrRelay?(code: string): Promise<unknown>;
  startIbkrRelay?(options: { force: boolean }): Promise<unknown>;
}
