import type { SessionSummary } from '../market-time/candles/session-summaries';
import type { AverageMetrics } from '../market-time/indicators/averages';
import type { NextBarStats } from '../market-time/indicators/next-bar';
import type { IndicatorAlerts } from '../market-time/levels/price-events';
import type { SessionVolume } from '../market-time/levels/session-volume';
import type { TradingHours } from '../market-time/time/equity-bounds';
import type { Bar, BarSeries, PriceMark } from '../market-time/types';
import type { ReplayAlertLog } from './alert-records';
import type {
  BrokerArchive,
  BrokerDailyHistory,
  DailyExtension,
  StockChartFallback,
  StockDailyHistory,
} from './chart-history/types';
import type { ClockReadings, LeastLag } from './market-clock';
import type { MiniSelection } from './mini/selected-history';
import type { DomSessionVolume } from './order-flow/dom-session-volume';
import type { TimeSales } from './order-flow/time-sales';

/** The three sources that can feed the chart. */
export type FeedKey = 'zirivez' | 'ibkr' | 'rithmic';

/** What the trader can do about a relay feed that brings nothing. */
export type FeedAction = 'connect' | 'micro-retry' | 'update-extended';

/** A tradable instrument. One point is worth `tickValue` / `tickSize` dollars. */
export interface Contract {
  id: string;
  name: string;
  description?: string;
  /** "F.US.MNQ" for MNQ, "F.US.ENQ" for NQ. */
  symbolId?: string;
  /** The contract now active for its symbol. */
  activeContract?: boolean;
  /** Points of one tick. */
  tickSize: number;
  /** Dollars of one tick. */
  tickValue: number;
  /** Root of an IBKR micro future, such as MES. */
  microRoot?: string;
  kind?: 'etf' | 'stock';
  secType?: 'FUT' | 'STK';
  exchange?: string;
  primaryExchange?: string;
  currency?: string;
  multiplier?: number;
  conId?: number;
  readOnly?: boolean;
  /** Shown only: it can't be traded from here. */
  chartDataOnly?: boolean;
}

/** One live trade as its feed reports it. */
export interface TradePrint {
  /** ISO 8601 text. */
  timestamp: string;
  price: number;
  volume: number;
  /** 0 buy, 1 sell, anything else unknown. */
  type?: number;
}

/** One live quote as the market hub reports it. */
export interface QuotePrint {
  lastPrice: number;
  timestamp?: string;
  lastUpdated?: string;
}

/** The best quote of one side of the book. */
export interface BestQuote {
  /** Price / tick size, rounded. */
  tick: number;
  size: number;
}

/** The order book of the shown contract: resting size by tick index (price / tick size, rounded). */
export interface MarketDepth {
  bid: Map<number, number>;
  ask: Map<number, number>;
  /** Comes from best-quote levels only, so it lives apart from the two maps. */
  best?: { bid?: BestQuote; ask?: BestQuote };
}

/** One change of the book as the market hub reports it; `type` 6 empties the book. */
export interface DepthLevel {
  type: number;
  price?: number;
  currentVolume?: number;
}

/** An alert raised lately on a unit. */
export interface AlertMark {
  name: string;
  at: number;
}

/** Saved form of the live trades of a session volume profile. */
export interface VolumeSnapshot {
  tickSize: number;
  sessionStart: number;
  firstTrade: number;
  lastTrade: number;
  /** [tick index, volume] of every traded tick. */
  levels: [number, number][];
}

/** A trade kept for a bar that does not hold it yet. */
export interface QueuedTrade {
  time: number;
  price: number;
  volume: number;
}

/** The bars of one unit of a market, with their indicators and what the feed needs to keep them true. */
export interface LiveSeries extends BarSeries {
  lastTradeTime: number;
  /** Alerts of the last 30 s. */
  alerts: AlertMark[];
  /** What was unusual about the forming bar that starts at `time`, when last looked at. */
  logSignals?: IndicatorAlerts & { time: number };
  /** Time of the last successful history load. */
  loadedAt?: number;
  /** Of a unit in seconds: the end of the newest bar that the history has told. */
  answeredUntil?: number;
  /** The last history load failed; `errorStatus` is its HTTP status. */
  error?: boolean;
  errorStatus?: number;
  /** Trades received while a history request is in flight and later than its cutoff. */
  pendingVolume?: { cutoff: number; trades: QueuedTrade[] };
  /** Trades beyond the end of `current`, waiting for the next bar. */
  nextTrades?: QueuedTrade[];
  /** One summary a named session ("1m" only). */
  sessionSummaries?: (SessionSummary | undefined)[];
  /** Bars of the stretch readings ("1d", "5m", "15m"). */
  stretchHistory?: Bar[];
  /** The last request for more days than the series holds ("1d" of VevozudU only). */
  zirivezDailyHistory?: DailyExtension;
  /** What followed the closed bars; counted when first read. */
  nextBarStats?: NextBarStats;
  /** One reading an average definition; null while the series is shorter than the average. */
  smas?: (AverageMetrics | null)[];
  emaMetrics?: (AverageMetrics | null)[];
  /** Perfect alignment of the averages last seen; empty for none, missing before the first look. */
  perfectSmaLabel?: string;
  /** The empty "tick" series made when the real-time feed closed. */
  reset?: boolean;
}

/** The series of a rolling, multi-day or session unit, derived from those of the feed. */
export interface DerivedSeries extends LiveSeries {
  /** The list that the series was computed from, and its newest bar then. */
  history?: Bar[];
  newest?: Bar;
  bucket?: number;
}

/** What live and replay markets share. */
interface MarketBase {
  contract?: Contract;
  /** One series a unit, by frame key, in the order of the frames. */
  series: Map<string, LiveSeries>;
  /** Newest quote or trade. */
  last?: PriceMark & { undated?: true };
  /** The feed delivers live trades. */
  feedReady?: boolean;
  /** Signature of the last logged technical snapshot, by unit. */
  technicalSignals: Map<string, string>;
  /** One series a named session. */
  sessionIndicators: SessionSeries[];
  derived: Map<string, DerivedSeries>;
  /** Recent alerts of the multi-day units. */
  aggregateDayAlerts: Map<string, { alerts: AlertMark[] }>;
  /** Trading intervals of a stock by date ("20260105"), in minutes of the New York day. */
  regularHours?: TradingHours;
  /** Past occurrences of each named session. */
  sessionHistory?: SessionSummary[][];
  sessionArchiveStatus?: 'loading' | 'ready' | 'error';
  sessionArchiveAt?: number;
  /** The trade before this one, for the Fibonacci crossings. */
  fibTrade?: PriceMark;
  aggregateDayLevels?: AggregateDayLevels;
  rollingAlertSamples?: Map<string, RollingAlertSample>;
}

/**
 * Everything known live about the chart's instrument. Each load makes a new record and drops the old one: read it
 * through the panel, never keep it, and compare it with the panel's after every wait.
 */
export interface LiveMarketState extends MarketBase {
  replayTime?: undefined;
  long?: undefined;
  feedProvider: FeedKey;
  /** The mini-chart selection that asked for this chart. */
  miniSelection?: MiniSelection;
  /** Its signal goes with every request made for this state. */
  abort: AbortController;
  timeSales: TimeSales;
  sessionVolume?: DomSessionVolume;
  depth?: MarketDepth;
  /** The order book that a VevozudU trade page shows, by tick. */
  nativeOrderBook?: {
    observedAt: number;
    rows: Map<number, { price: number; bid?: number; ask?: number; volume?: number }>;
  };
  equityExtendedHours?: boolean;
  extendedHours?: TradingHours;

  /** Newest traded or dated quoted price. */
  executionMark?: PriceMark;
  /** Close of the newest history bar. */
  historyQuote?: PriceMark;

  socket?: { close(): void };
  /** Wait before the next real-time reconnection, in ms. */
  retryDelay: number;
  /** Cancels the pending load or reconnection. */
  retryTimer?: () => void;
  /** Cancels the next history refresh. */
  historyTimer?: () => void;
  depthTimer?: ReturnType<typeof setTimeout>;
  volumeSaveTimer?: ReturnType<typeof setTimeout>;

  feedConnected?: boolean;
  feedConnectedAt?: number;
  feedCheckedAt?: number;
  feedDegraded?: boolean;
  /** Since when, on the monotonic clock, the feed answers nothing though its socket looks alive. */
  silentSince?: number;
  /** French text of the feed health indicator and the status line. */
  feedMessage?: string;
  /** What the empty chart's button offers. */
  feedAction?: FeedAction;
  feedTickDenied?: boolean;
  microChartOnly?: boolean;
  /** The newest complete minute of a stock. */
  equityChartMinute?: PriceMark & { delayed?: boolean };
  /** The update of a relay that is too old for the chart: under way, or why it failed. */
  relayUpdate?: { pending: boolean; error?: string };
  /** Daily bars of a relay feed beyond its series. */
  brokerDailyHistory?: BrokerDailyHistory;
  /** Days of an IBKR stock from other providers, where the broker's are too few. */
  finvizDailyHistory?: StockDailyHistory;
  stockChartFallback?: StockChartFallback;
  /** Older bars of the relay feeds, by unit. */
  brokerChartArchives?: Map<string, BrokerArchive>;

  /** What the live trades say of this computer's clock. */
  clockReadings?: ClockReadings;
  /** Outlasts a reconnection: a backlog may follow it. */
  leastLag?: LeastLag;
  /** At least one refresh of every unit is complete. */
  historyLoaded?: boolean;
  refreshingAlertHistory?: boolean;
  /** The last refresh stopped on HTTP 429. */
  historyLimited?: boolean;
  indicatorHistoryLoading?: boolean;
  indicatorHistoryAttempted?: boolean;

  /** Time of the last update of each best quote. */
  bestDepthAt?: { ask?: number; bid?: number };
  domDepthUnavailable?: boolean;
  domDepthMessage?: string;
  domVolumeLoading?: boolean;
  domVolumeFailed?: boolean;
  domVolumeRetryAt?: number;

  /** Recent trades for the volume statistics. */
  volumeTrades?: TradeBuffer;
}

/** What the feeds, tables and chart read of a replay's market; the replay keeps more on it. */
export interface ReplayMarketState extends MarketBase, ReplayAlertLog {
  /** The replay clock; its presence tells a replay from a live market. */
  replayTime: number;
  /** Names the run: it stays when the run is restored. */
  statsId?: string;
  /** It plays files of the trader, which tell the time of a trade exactly. */
  local?: boolean;
  /** Its bars were read from another broker, who may have dropped minutes. */
  relayed?: boolean;
  /** Where the candles of each unit start and end. */
  grids?: ReadonlyMap<string, { bucketTime(time: number): number; endTime(time: number): number }>;
  /** Indicators use only the newest closed bars. */
  long?: boolean;
  sessionVolume?: SessionVolume;
  feedProvider?: undefined;
}

export type MarketState = LiveMarketState | ReplayMarketState;

/** What the feeds read of the panel's shared state; the live market is compared with it after every wait. */
export interface FeedState {
  readonly token?: string;
  market?: LiveMarketState;
  /** Present while a replay runs. */
  readonly replayMarket?: object;
}

/** Takes one trade of a buffer; `type` is 0 for a buy, 1 for a sell and -1 when the side is unknown. */
export type TradeReceiver = (time: number, price: number, volume: number, type: number) => void;

/** A fixed ring of the latest individual trades. */
export interface TradeBuffer {
  add(time: number, price: number, volume: number, type: number | undefined): void;
  /** Hands over every trade held with `start` <= time < `end`, in the order in which they came. */
  read(start: number, end: number, receive: TradeReceiver): void;
  /** Hands over every trade held that was added after the buffer had this version. */
  readSince(version: number, receive: TradeReceiver): void;
  /** Number of trades added so far. */
  readonly version: number;
}

/** The multi-day bars that trades are compared with, and what they were made from. */
export interface AggregateDayLevels {
  current: Bar;
  closed: Bar[];
  h: number;
  l: number;
  bars: Map<string, Bar | undefined>;
}

/** Where a rolling window stood at the last trade. */
export interface RollingAlertSample extends PriceMark {
  minute: number;
  window: Bar;
}

/**
 * Where the feeds send what they notice. The alert log, the rules and the strategy stand behind it, so the feeds run
 * without them.
 */
export interface AlertSink {
  /** Logs and delivers one alert. `type` is the trader's choice that it belongs to, when not its name. */
  record(state: MarketState, scope: string, name: string, value: string, time: number, type?: string): void;
  /** Signals of the bar at `index` of `bars`, which has just closed. */
  closedBar(state: MarketState, scope: string, bars: Bar[], index: number, time: number): void;
  /** RSI, volume and range alerts of the forming bar. */
  indicators(state: MarketState, series: LiveSeries, scope: string, time: number): void;
  /** Fibonacci crossings of every forming bar between the last trade and this one. */
  fibonacci(state: MarketState, price: number, time: number): void;
  /** Composite rules, then the signals of each unit. */
  observeRules(state: MarketState, time: number): void;
  /** The trader chose this alert type for this scope. */
  isEnabled(scope: string, type: string): boolean;
}

/** The technical bias of a named session as the session views show it. */
export interface SessionBias {
  /** Absent while the history is too short. */
  direction?: number;
  bias: string;
  /** How many votes speak for each side. */
  reasoning: string;
  /** The reasons, one a line. */
  details: string;
}

/** The occurrences of one named session as bars, one a date. */
export interface SessionSeries extends DerivedSeries {
  /** New York date of the shown occurrence. */
  date?: string;
  /** The shown occurrence is over and complete: it counts among the closed ones. */
  canClose: boolean;
  inProgress: boolean;
  status: string;
  bias?: SessionBias;
}
