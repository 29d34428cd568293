import { createMemo } from '../../chart/chart-input';
import type { BiasEvidence } from '../../journal/adjustments/types';
import type {
  IndexWeights,
  InsiderTransaction,
  NewsArticle,
  RankedArticle,
  SentimentSnapshot,
} from '../types';
import type { NewsHub } from './hub';

/** What the bias weighs of the live news. */
export interface NewsReading {
  headlines: readonly RankedArticle[];
  /** The names of the relay's providers by their codes. */
  providers: Readonly<Record<string, string>>;
  weights: IndexWeights;
  dailySentiment?: SentimentSnapshot;
  insiderRows: readonly InsiderTransaction[];
  corporateEvidence: readonly BiasEvidence[];
}

/** What the desktop knows besides the headlines. */
export interface CorporateNews {
  rows(): readonly InsiderTransaction[];
  evidence(now: number, weights: IndexWeights): readonly BiasEvidence[];
  markers(now: number): readonly NewsArticle[];
  analystEnabled(): boolean;
}

/** What the readers of the news join to the hub's headlines. */
export interface ReadingParts {
  corporate(): CorporateNews | undefined;
  providers(): NewsReading['providers'];
  sentiment(): SentimentSnapshot | undefined;
}

const none: readonly never[] = [];

const switched = (row: RankedArticle, analystBiasEnabled: boolean): RankedArticle =>
  row.analystAction ? { ...row, analystBiasEnabled, tone: analystBiasEnabled ? row.tone : 'neutral' } : row;

/** The news as other features read them; a list stays the same object while it is unchanged. */
export function createNewsReaders(hub: NewsHub, { corporate, providers, sentiment }: ReadingParts) {
  const memo = createMemo();
  const withMarkers = (name: string, rows: readonly NewsArticle[]): readonly NewsArticle[] => {
    const markers = corporate()?.markers(Date.now()) ?? none;
    return memo(name, [rows, markers], () => rows.concat(markers));
  };
  return {
    read(now: number): NewsReading {
      const ranked = hub.rankedForBias(now);
      const weights = hub.weights();
      const analysts = corporate()?.analystEnabled() ?? true;
      return {
        headlines: memo('switched', [ranked, analysts], () => ranked.map(row => switched(row, analysts))),
        providers: providers(),
        weights,
        dailySentiment: sentiment(),
        insiderRows: corporate()?.rows() ?? none,
        corporateEvidence: corporate()?.evidence(now, weights) ?? none,
      };
    },
    /** Every headline, ranked where it is recent, then the markers of the insiders. */
    headlines: () => withMarkers('chart', hub.calendarNews(Date.now())),
    /** The same as the sources gave them, for those who rank by themselves: these have been analysed already. */
    articles: () => withMarkers('plain', hub.merged()),
  };
}
