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
}
