import type { CalendarEvent } from '../calendar-macro/calendar/types';

/** The kind of channel that brought a news item; public feeds have none. */
export type NewsSourceKind =
  | 'ibkr-news'
  | 'agency-api'
  | 'benzinga-direct'
  | 'cnbc-tab'
  | 'finviz-news'
  | 'eodhd-news'
  | 'economic-release'
  | 'insider-declaration';

/** One news item, whatever source it comes from; a field is absent when the source doesn't tell it. Times are in ms. */
export interface NewsArticle {
  /** Unique within its provider. */
  id: string;
  headline: string;
  summary?: string;
  /** A secure web address. */
  link?: string;
  /** Who delivered the item. */
  provider: string;
  /** Who published it, where the provider only relays it. */
  publisherName?: string;
  sourceKind?: NewsSourceKind;
  /** It came through a subscribed service. */
  licensed?: boolean;
  /** It came from a page or feed that everybody may read. */
  public?: boolean;
  publicCategory?: 'macro' | 'europe' | 'asia' | 'korvane';
  /** The section of Finviz that it stood in. */
  finvizCategory?: string;
  /** When it was published; it counts only with another precision than "day". */
  time?: number;
  timePrecision?: 'second' | 'minute' | 'exact' | 'day';
  /** New York date YYYY-MM-DD of an item whose time is not known. */
  articleDate?: string;
  /** What `time` tells. */
  timeBasis?: 'publication' | 'release' | 'date' | 'first-seen';
  /** When the workstation first had the item. */
  knownAt?: number;
  /** When the source last changed it. */
  updatedAt?: number;
  /** The provider took it back. */
  withdrawn?: boolean;
  /** Nasdaq-100 symbols that it is about. */
  symbols?: string[];
  /** The wire's revision number. */
  revision?: string | number;
  /** When the list that held it was read. */
  fetchedAt?: number;
  /** A language tag such as "en-US". */
  language?: string;
  /** The search engine through which it was found. */
  indexedBy?: string;
  /** The archive from which a social post was taken. */
  archivedBy?: string;

  /** Of FXMacroData: the issuing institution, the label shown, and the service's notice. */
  publisher?: string;
  source?: string;
  sourceNotice?: string;
  /** The event stream of FXMacroData is live. */
  sourceRealtime?: boolean;
  category?: string;
  currency?: string;
  country?: string;
  /** A press release of a central bank or a statistics office. */
  officialCommunication?: boolean;
  /** It states a published economic figure. */
  economicRelease?: boolean;
  /** The publication behind it; it counts as verified evidence, so no outside row may bring one. */
  release?: CalendarEvent;
  /** Forecast, previous and actual value as they are shown. */
  releaseValues?: { forecast: string; previous: string; actual: string };
  /** The tone of its result beside that consensus. */
  releaseTone?: NewsTone;
  /** How its importance was set, in French. */
  importanceBasis?: string;

  /** Of EODHD: its tags, and its reading of the text from -1 to 1. */
  tags?: string[];
  sentimentPolarity?: number;

  /** Of an insider's declaration. */
  symbol?: string;
  insiderTransaction?: boolean;
  insiderDirection?: number;
  transactionDate?: string;
  receivedAt?: number;

  /** What the ranking adds; a source may have rated an item before. */
  categories?: NewsTopic[];
  marketCategory?: MarketCategory;
  tone?: NewsTone;
  /** From 0 to 100 of a source, up to 126 of the ranking. */
  importance?: number;
  /** The importance and a bonus for being recent. */
  score?: number;
  analystAction?: AnalystAction;
  /** False when the trader keeps analysts out of the bias. */
  analystBiasEnabled?: boolean;
}

/** An article that went through the ranking. */
export interface RankedArticle extends NewsArticle {
  symbols: string[];
  categories: NewsTopic[];
  marketCategory: MarketCategory;
  tone: NewsTone;
  importance: number;
  score: number;
}

/** Which way a headline reads. */
export type NewsTone = 'bull' | 'bear' | 'neutral';

/** The one market label of an item. */
export type MarketCategory = 'equity' | 'europe' | 'asia' | 'macro' | 'korvane' | 'other';

/** What an item is about. */
export type NewsTopic = MarketCategory | 'earnings' | 'analyst';

/** The weight of each symbol in the Nasdaq-100, in per cent. */
export type IndexWeights = ReadonlyMap<string, number>;

/** What an analyst did with a stock, as a headline tells it. */
export interface AnalystAction {
  action: 'upgrade' | 'downgrade' | 'target' | 'initiation' | 'maintain';
  firm?: string;
  /** The same for one firm, however it is written. */
  firmKey?: string;
  fromRating?: string;
  toRating?: string;
  /** Price targets in dollars. */
  target?: number;
  priorTarget?: number;
  direction: number;
  label: string;
}

/** How much an item matters to the Nasdaq-100; it tells nothing of the direction. */
export interface NewsRating {
  /** From 1 to 5. */
  stars: number;
  /** Five stars, filled or empty. */
  label: string;
  /** French sentences; never empty. */
  reasons: string[];
  estimated: true;
}

/** One declared transaction of an insider. Dates are YYYY-MM-DD. */
export interface InsiderTransaction {
  id: string;
  symbol: string;
  transactionDate: string;
  publicationDate?: string;
  executive: string;
  role: string;
  security: string;
  code: string;
  shares: number;
  price?: number;
  value?: number;
  /** The security is common stock. */
  common: boolean;
  /** 1 for a purchase of common stock, -1 for a sale, else 0. */
  direction: number;
  label: string;
  /** When it was first collected: a declaration has no time of publication. */
  firstSeen: number;
  source: 'Alpha Vantage';
  summary: string;
  link: string;
}

/** The sentiment of one day over the Nasdaq-100, weighted like the index. Scores run from -1 to 1. */
export interface SentimentSnapshot {
  source: 'EODHD';
  basis: 'daily';
  date: string;
  fetchedAt: number;
  entries: { symbol: string; date: string; score: number; count: number; weight: number }[];
  /** The share of the index's weight that the entries cover, from 0 to 1. */
  coverage: number;
  score: number;
  coveredWeight: number;
  observations: number;
  /** The number of symbols of the index. */
  universe: number;
}
