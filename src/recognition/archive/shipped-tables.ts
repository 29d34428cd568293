import type { HourlyStatisticsRow } from '../../market-time/minute-file/globex-hours';

/** The NQ statistics that come with the program: by unit, then period, then points or per cents. */
export interface NqHistoryTable {
  frames: Readonly<Record<string, Readonly<Record<string, Readonly<Record<string, NqHistoryEntry>>>>>>;
  /** Labels of the periods. */
  periods: Readonly<Record<string, string>>;
  /** First and last dates; both end with the year. */
  from: string;
  to: string;
}

/** What the breakout dashboard and the averages dashboard show of one unit and period. */
export interface NqHistoryEntry {
  /** By follow-up in minutes, then "bull" or "bear". */
  breakout: Readonly<Record<string, Readonly<Record<string, unknown>>>>;
  /** By kind, length and direction. */
  averages: Readonly<Record<string, Readonly<Record<string, Readonly<Record<string, unknown>>>>>>;
}

/** This release ships no statistics: the dashboards offer the trader's own archive. */
export const nqHistory: NqHistoryTable = { frames: {}, periods: {}, from: '', to: '' };

/** Hourly NQ prices by trading date. This release ships none. */
export const nqVolatility: readonly HourlyStatisticsRow[] = [];
