import type { IbkrNewsConnection } from '../sources/relay/connection';
import type { InsiderTransaction, NewsArticle } from '../types';
import type { JournalNewsInput } from './journal-news';

/** How one source of news stands. */
export interface SourceStatus {
  name: string;
  label: string;
  state: string;
  message?: string;
}

/** What the terminal and the journal's tab draw. Its lists stay the same objects while they are unchanged. */
export interface NewsContext
  extends Pick<JournalNewsInput, 'replayHeadlines' | 'economy' | 'providers' | 'weights' | 'replay' | 'now'> {
  newsHeadlines?: readonly NewsArticle[];
  /** What the archive says of itself during a replay. */
  replayNewsStatus?: string;
  insiderRows?: readonly InsiderTransaction[];
  /** How far EODHD has got with the companies of a scope. */
  companyCoverage?: { scope?: string; label: string };
  ibkrNews?: IbkrNewsConnection;
  sourceStatuses?: readonly SourceStatus[];
}

/** What the rows of a context depend on: live they are made anew each minute, in a replay each second. */
export function contextInputs(context: NewsContext): unknown[] {
  const {
    replay,
    now = 0,
    newsHeadlines,
    replayHeadlines,
    economy,
    insiderRows,
    providers,
    weights,
  } = context;
  return [
    replay,
    Math.floor(now / (replay ? 1000 : 60_000)),
    newsHeadlines,
    replayHeadlines,
    economy,
    insiderRows,
    providers,
    weights,
  ];
}

/** The first moment after `now` at which a headline that came early is due. */
export function nextArrival({ newsHeadlines = [] }: NewsContext, now: number): number {
  return newsHeadlines.reduce((first, { time = 0, knownAt = 0, updatedAt = 0 }) => {
    const due = Math.max(time, knownAt, updatedAt);
    return due > now ? Math.min(first, due) : first;
  }, Infinity);
}
