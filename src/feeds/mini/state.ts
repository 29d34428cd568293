import type { Bar } from '../../market-time/types';
import { isIntradayStock } from './symbols';
import type { MiniChartEntry, MiniChartFeedOptions, MiniChartQuote } from './types';

/** An entry of the relay's own groups. */
export interface NativeEntry extends MiniChartEntry {
  revision: string;
  /** Its bars are those of the revision, so the relay need not send them again. */
  known: boolean;
  pending: boolean;
  delayed: boolean;
}

/** Where the relay is asked for the older candles of a stock. */
export type ArchiveRung = 'replay' | 'mini' | 'chart' | 'stock-chart';

/** How the reading of a stock's older candles stands. */
export interface StockArchiveRecord {
  source: ArchiveRung;
  /** The end of the next page; 0 for now. */
  before: number;
  due: number;
  error: string;
  entry?: MiniChartEntry;
  /** While pages follow each other: the rows read so far, the end of the first page, and how many were read. */
  paging?: { newer: Bar[]; end: number; pages: number };
}

/** The last join of two entries, so that the same two give the same list again. */
export interface JoinMemo {
  last?: { recent: MiniChartEntry; history: MiniChartEntry; entry: MiniChartEntry };
}

/** All that is known of one symbol in one unit; another unit begins a new record. */
export interface MiniSeries {
  readonly symbol: string;
  readonly minutes: number;
  ib?: NativeEntry;
  /** What the routes of an older relay gave. */
  compatible?: MiniChartEntry;
  compatibilityError?: string;
  archive?: StockArchiveRecord;
  finvizCandles?: MiniChartEntry;
  eodCandles?: MiniChartEntry;
  /** The best of both providers. */
  alternate?: MiniChartEntry;
  liveElite?: MiniChartEntry;
  quote?: MiniChartQuote;
  /** When the providers are asked next; absent before their first answer. */
  due?: number;
  candleError?: string;
  readonly joins: Record<'joined' | 'providers' | 'mixed', JoinMemo>;
}

/** One polling run; it ends when the symbols, their units, the day of a replay or the relay's code change. */
export interface MiniChartLoop {
  readonly signal: AbortSignal;
  /** Symbols that the relay refuses, and until when they are left out. */
  readonly rejected: Map<string, number>;
  readonly readingCandles: Map<string, 'Finviz' | 'EODHD'>;
  /** The relay has been found too old for groups, and whether it still is. */
  legacy: boolean;
  compatibility: boolean;
  /** The relay has no route for history. */
  noArchive: boolean;
  /** The one symbol that may use the relay's chart line, which the main chart needs, too. */
  chartLease?: { symbol: string; started: number };
  readingQuotes: boolean;
  nextQuoteAt: number;
}

/** The link to one relay; a new code begins a new record. */
export interface RelayLink {
  readonly code: string;
  connected: boolean;
  compatibilityConnected: boolean;
  /** Not before these times are the older routes read, the relay updated or started again. */
  compatibilityAt: number;
  upgradeAt: number;
  recoveryAt: number;
  upgradeProblem: string;
}

/** The state of the mini charts' feed. */
export interface MiniFeedState {
  /** In the order of the dock. */
  series: Map<string, MiniSeries>;
  targets: ReadonlyMap<string, number>;
  /** The clock of a replay, and the UTC midnight after it. */
  replayAt?: number;
  replayEnd?: number;
  extendedHours: boolean;
  relay: RelayLink;
  ibProblem: string;
  access?: unknown;
  permitted: boolean;
  /** From when the providers serve what IBKR has not. */
  fallbackFrom: number;
  /** Not before these times is a provider asked again. */
  candleQuotaUntil: number;
  quoteQuotaUntil: number;
  eodQuotaUntil: number;
  eliteRetry: number;
  /** Counts changes of rights: an answer from before the last one is dropped. */
  sourceRevision: number;
  loop?: MiniChartLoop;
}

/** What a poller works with. */
export interface MiniRun extends MiniChartFeedOptions {
  state: MiniFeedState;
  loop: MiniChartLoop;
  notify(): void;
}

/** A link of which nothing is known but its code. */
export const createRelayLink = (code: string): RelayLink => ({
  code,
  connected: false,
  compatibilityConnected: false,
  compatibilityAt: 0,
  upgradeAt: 0,
  recoveryAt: 0,
  upgradeProblem: '',
});

/** The state of a feed that nobody uses yet. */
export const createFeedState = (): MiniFeedState => ({
  series: new Map(),
  targets: new Map(),
  extendedHours: true,
  relay: createRelayLink(''),
  ibProblem: '',
  permitted: false,
  fallbackFrom: 0,
  candleQuotaUntil: 0,
  quoteQuotaUntil: 0,
  eodQuotaUntil: 0,
  eliteRetry: 0,
  sourceRevision: 0,
});

/** A run that has asked nothing yet. */
export const createLoop = (signal: AbortSignal): MiniChartLoop => ({
  signal,
  rejected: new Map(),
  readingCandles: new Map(),
  legacy: false,
  compatibility: false,
  noArchive: false,
  readingQuotes: false,
  nextQuoteAt: 0,
});

/** A symbol without any candles. */
export const createSeries = (symbol: string, minutes: number): MiniSeries => ({
  symbol,
  minutes,
  joins: { joined: {}, providers: {}, mixed: {} },
});

/** Whether the feed serves a replay. */
export const inReplay = (state: MiniFeedState): boolean => state.replayEnd !== undefined;

/** How many candles a card wants. */
export const targetOf = (state: MiniFeedState, { symbol }: MiniSeries, otherwise = 1): number =>
  state.targets.get(symbol) ?? otherwise;

/** Whether a stock is shown in its regular session only. */
export const regularStock = (state: MiniFeedState, series: MiniSeries, width = series.minutes): boolean =>
  !inReplay(state) && !state.extendedHours && isIntradayStock(series.symbol, width);

/** Whether a stock is read with the hours around its regular session. */
export const extendedStock = (state: MiniFeedState, { symbol, minutes }: MiniSeries): boolean =>
  !inReplay(state) && state.extendedHours && isIntradayStock(symbol, minutes);

/** Says how the relay stands, if that is new. */
export function reportIB({ state, notify }: MiniRun, connected: boolean, problem: string): void {
  if (state.relay.connected === connected && state.ibProblem === problem) return;
  state.relay.connected = connected;
  state.ibProblem = problem;
  notify();
}
