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
