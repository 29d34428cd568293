import { fieldsOf } from '../../../shell/values/records';

/** What the trader wants collected. */
export interface EodhdDataSettings {
  enabled: boolean;
  /** Seconds between two readings of the news. */
  interval: number;
  news: boolean;
  sentiments: boolean;
  economy: boolean;
  companyNews: boolean;
  cadenceVersion: 1;
}

const intervals = [1, 5, 10, 30, 60, 120, 300];

/** Makes settings of whatever is given; an interval chosen under other cadence rules doesn't count. */
export function readEodhdSettings(stored: unknown): EodhdDataSettings {
  const { enabled, interval, news, sentiments, economy, companyNews, cadenceVersion } = fieldsOf(stored);
  return {
    enabled: enabled === true,
    interval: intervals.find(known => cadenceVersion === 1 && known === interval) ?? 1,
    news: news !== false,
    sentiments: sentiments !== false,
    economy: economy !== false,
    companyNews: companyNews !== false,
    cadenceVersion: 1,
  };
}
