import type { HourlyStatisticsRow } from '../../market-time/minute-file/globex-hours';

/** A long history of minutes for the statistics: the trader's own file or the NQ archive. */
export interface StatisticsRecord {
  /** Name of the file. */
  name: string;
  rows: readonly HourlyStatisticsRow[];
  /** Candles in the file. */
  valid: number;
  /** Lines that are no candle. */
  ignored: number;
  /** The file itself, from which the minutes are read again. */
  file: File;
  /** How its time stamps are read: "NY", "UTC" or "EST". */
  zone: string;
  savedAt: number;
  /** It could not be stored and serves this window only. */
  sessionOnly?: boolean;
  /** Only the NQ archive names its source. */
  source?: 'nq';
  /** First and last minute of the NQ archive, in seconds since the epoch. */
  start?: number;
  end?: number;
}
