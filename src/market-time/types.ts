/** A stretch of time: `start` belongs to it, `end` does not. */
export interface Span {
  start: number;
  end: number;
}

/** The most frequent trade price of a bar and how often it was traded. */
export interface PriceMode {
  price: number;
  count: number;
  /** Derived from closes, not counted from trades. */
  estimated?: true;
  sampleUnit?: string;
}

/**
 * One candle. Times are ms since the epoch, prices are points. Only `time`, `o`, `h`, `l` and `c` are always
 * there; a producer sets the others where it knows them. `time` never changes once a bar is in a series.
 */
export interface Bar {
  time: number;
  /** End of the bar, exclusive; for a 100-tick bar the time of its latest trade. */
  endTime?: number;
  o: number;
  h: number;
  l: number;
  c: number;
  v?: number;
  /** First time at which the high and the low were traded. */
  hTime?: number;
  lTime?: number;
  /** Start of the minute that holds the high and the low of an aggregated bar. */
  hMinute?: number;
  lMinute?: number;
  /** Trades in a 100-tick bar, constituents in an aggregated one. */
  count?: number;
  firstTime?: number;
  lastTime?: number;
  firstTrade?: number;
  lastTrade?: number;
  /** Sum of price × volume of the trades of a 100-tick bar. */
  tradeValue?: number;
  volumeByPrice?: Map<number, number>;
  /** Volume by price and side of a 100-tick bar. */
  footprint?: FootprintLevels;
  /** Trades per price: the working data of `priceMode`, dropped when a 100-tick bar closes. */
  priceCounts?: Map<number, number>;
  priceMode?: PriceMode;
  /** Start of the observed trading of the live daily bar. */
  observedFrom?: number;
  /** Trading dates of the days that hold the high and the low of a monthly quote. */
  hDate?: number;
  lDate?: number;
  contractCode?: string;
  contractId?: string;
  localSymbol?: string;
  /** The bar does not hold all the trading of its span. */
  partial?: boolean;
  /** The bar's span has not ended. */
  forming?: boolean;
  incomplete?: boolean;
  closed?: boolean;
  /** Made without trades. */
  synthetic?: boolean;
  empty?: boolean;
  /** The first bar of a new contract after a roll. */
  rollover?: boolean;
  isRollover?: boolean;
  contractChanged?: boolean;
  /** Name of the provider, when the bar comes from another one than the chart's feed. */
  fallbackSource?: string;
  /** Comes from a continuous series, not from the dated contract. */
  continuous?: boolean;
  /** A day that the chart borrowed from the NQ archive. */
  rithmicDailyArchive?: boolean;
}

/** A timeframe ("unité"). Which fields are present tells its form. */
export interface Frame {
  key: string;
  label: string;
  /** History unit code: 1 second, 2 minute, 3 hour, 4 day. */
  unit?: number;
  size?: number;
  /** Length of a bar or of a rolling window, in minutes. */
  minutes?: number;
  /** A window that ends now and slides with the clock. */
  rolling?: true;
  /** Trading days in a rolling multi-day window. */
  days?: number;
  week?: true;
  period?: 'fortnight' | 'month' | 'trailing-month';
}

/** One of the 13 named New York sessions; `start` and `end` are minutes of the New York day. */
export interface NamedSession {
  label: string;
  from: string;
  to: string;
  start: number;
  end: number;
}

/** The bars of one unit, as the market maths read them. Feeds and replays add their own fields. */
export interface BarSeries {
  /** Closed bars in rising `time`, one per start time. */
  closed: Bar[];
  /** The forming bar. */
  current?: Bar;
  /** Raised by every writer of the series: caches compare it along with the list's identity. */
  revision: number;
  /** Recent one-minute bars ("1m" only). */
  sessionMinutes?: Bar[];
  /** Older bars for the indicators ("1m" and "1d"). */
  indicatorHistory?: Bar[];
  indicatorHistoryLimit?: number;
  /** Bars older than `closed`, for the chart only. */
  chartArchive?: Bar[];
  /** Trades later than this add their volume to `current`. */
  volumeCutoff?: number;
  /** Time of the newest trade applied to the close of `current`. */
  lastTradeTime?: number;
  /** A second candle that began before the first observed trade. */
  partial?: boolean;
  secondTradeSeen?: boolean;
  /** End of the last second candle that was dropped as partial: later trades of it come too late. */
  droppedUntil?: number;
  incomplete?: boolean;
  fromMinutes?: boolean;
  /** The bars belong to a replay. */
  replay?: boolean;
}

/** A long sliding window for the quote tables, with earlier windows to compare it with. */
export interface RollingQuote {
  /** The window up to now. */
  current: Bar;
  /** Earlier windows of the same length, oldest first. */
  closed: Bar[];
  /** Fewest earlier windows from which ratios are worth showing. */
  baselineMinimum: number;
  /** The history does not reach back to the window's start. */
  partial: boolean;
}

/** A price with the time at which it was seen. */
export interface PriceMark {
  price: number;
  time: number;
}

/** What a price level of the chart stands for; the kind decides its line, its label and its place. */
export type LevelKind =
  | 'extreme'
  | 'fib'
  | 'opening'
  | 'mode'
  | 'poc'
  | 'session-open'
  | 'target-stop'
  | 'last-price'
  | 'replay-order'
  | 'replay-bracket'
  | 'position-entry'
  | 'risk-limit'
  | 'pot-protection'
  | 'journal-limit'
  | 'journal-trade-level'
  | 'forecast'
  | 'cursor'
  | 'vwap'
  | 'average'
  | 'recognition-target';

/** One horizontal price of the live chart. */
export interface ChartLevel {
  label: string;
  /** Short text of the price axis, in place of the label. */
  tag?: string;
  price: number;
  color: string;
  kind: LevelKind;
  dash?: number[];
  /** Price that the scale must hold instead of `price`. */
  scalePrice?: number;
}

/** The volume traded at one price of a candle, by the side that took it. */
export interface FootprintLevel {
  price: number;
  sell: number;
  buy: number;
  unknown: number;
  total: number;
}

/** The traded levels of a candle by tick index (price / tick size, rounded). */
export type FootprintLevels = Map<number, FootprintLevel>;
