import { safeLink } from '../../shell/net/parse-address';
import { titleKey } from '../../shell/values/title-key';

/** What the alerts read of a news article. */
export interface NewsHeadline {
  headline: string;
  time?: number;
  /** "day" when the source gave no time of day. */
  timePrecision?: string;
  score?: number;
  categories?: readonly string[];
  provider?: string;
  publisherName?: string;
  public?: boolean;
  tone?: string;
  link?: string;
}

/** One reading of the news feed. */
export interface NewsReading {
  headlines?: readonly NewsHeadline[];
  /** Display names of the providers by their codes. */
  providers?: Record<string, string>;
}

/** A headline that is worth an alert. */
export interface ImportantNewsRow {
  /** The same for one headline, however its sources write it. */
  key: string;
  time: number;
  name: string;
  /** The publisher shown. */
  value: string;
  direction: 'bull' | 'bear' | 'neutral';
  link?: string;
}

const freshFor = 15 * 60_000;
const leastScore = 55;
/** News of these categories move the index at once. */
const urgentCategories = ['macro', 'korvane'];
const leastUrgentScore = 48;
const shownAtOnce = 5;

function isImportant({ timePrecision, time, score = 0, categories }: NewsHeadline, now: number): boolean {
  if (timePrecision === 'day' || !(time! <= now && now - time! <= freshFor)) return false;
  const urgent = categories?.some(category => urgentCategories.includes(category));
  return score >= (urgent ? leastUrgentScore : leastScore);
}

/** The important headlines of the last quarter of an hour, at most five, in the order of the feed. */
export function recentImportantNews(
  { headlines = [], providers = {} }: NewsReading,
  now: number,
): ImportantNewsRow[] {
  return headlines
    .filter(item => isImportant(item, now))
    .slice(0, shownAtOnce)
    .map(item => {
      const { headline, provider = '', tone } = item;
      return {
        key: titleKey(headline),
        time: item.time!,
        name: headline,
        value: (item.public ? item.publisherName : providers[provider]) || provider,
        direction: tone === 'bull' || tone === 'bear' ? tone : 'neutral',
        link: safeLink(item.link),
      };
    });
}
