import type { CalendarNewsRecord } from '../../calendar-macro/calendar/markets/news-archive';
import type { NewsReading } from '../../news/hub/reading';
import type { EodhdNewsState } from '../../news/hub/source-statuses';
import type { CompanyScope } from '../../news/model/company-scope';
import type { NewsContext } from '../../news/model/context';
import type { NewsDayLoader } from '../../news/replay/past-days';
import type { ReplayNewsView } from '../../news/replay/replay-news';
import type { IndexWeights, NewsArticle, SentimentSnapshot } from '../../news/types';

declare module '../panel' {
  interface Panel {
    /** Absent in a detached table. */
    news?: News;
    /** `news.sourcesChanged` tells of its changes. */
    eodhdNews?: EodhdNews;
  }
}

/** What the news read of the EODHD service. */
export interface EodhdNews {
  read(): readonly NewsArticle[];
  readSentiment(): SentimentSnapshot | undefined;
  readCompanyCoverage(): NewsContext['companyCoverage'];
  refresh(): unknown;
  replayDay: NewsDayLoader;
  open(): void;
  state(): EodhdNewsState;
}

/** What the news give to the other features of a window. A list stays the same object while it is unchanged. */
export interface News {
  /** What the bias weighs of the live news. */
  read(now: number): NewsReading;
  /** Every live headline, ranked where it is recent, then the markers of the insiders. */
  headlines(): readonly NewsArticle[];
  weights(): IndexWeights;
  /** What a list of the last minutes shows: live, or at the clock of the replay. */
  context(minutes: number): NewsContext;
  /** What was known at a time of a replay of the minutes before it; `active` lets missing days be loaded. */
  readReplay(now: number, minutes: number, active: boolean, scope?: 'chart'): ReplayNewsView;
  replayHeadlines(now: number, minutes?: number): readonly NewsArticle[];
  /** The headlines of the feeds for the agenda; `marketCalendar.refresh` tells it of news. */
  agendaNews: { read(): readonly CalendarNewsRecord[]; load(): unknown };
  /** Whose company news the open news views want from a provider, with the weights that they use. */
  companyNewsScope(provider: 'finviz' | 'eodhd'): (CompanyScope & { weights: IndexWeights }) | undefined;
  /** Something on screen lives on live news. */
  isWanted(): boolean;
  /** Asks all sources now, and never fails; a replay tries its missing days again. */
  refresh(): Promise<unknown>;
  /** Shows all headlines of one source. */
  showSource(source: string): void;
  /** The headlines or the state of a source that another feature keeps have changed. */
  sourcesChanged(): void;
}
