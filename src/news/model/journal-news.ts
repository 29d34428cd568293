import { minute } from '../../market-time/time/clock';
import { compareNewsPublication, isFinvizNews } from '../article/order';
import { clockTime, newsBiasWindow } from '../article/times';
import { newsImportance, newsSourcePriority } from '../ranking/importance';
import { rankIbkrHeadlines } from '../ranking/rank';
import { replayNewsAt } from '../replay/known-news';
import type { IndexWeights, NewsArticle, NewsRating, NewsTone, RankedArticle } from '../types';
import { type EconomicEvent, journalEconomicNews } from './economic-news';
import { judgeRelease } from './judged-release';

/** The rolling windows, in minutes. */
export const journalNewsWindows: Readonly<Record<string, number>> = {
  '4h': 240,
  '2h': 120,
  '1h': 60,
  '30m': 30,
  '15m': 15,
  '5m': 5,
  '1m': 1,
};

/** The minutes of a day: from this window on, items without a time of day are listed. */
export const dayMinutes = 1440;

/** What the news of a window are made of. */
export interface JournalNewsInput {
  headlines?: readonly NewsArticle[];
  replayHeadlines?: readonly NewsArticle[];
  economy?: readonly EconomicEvent[];
  /** The names of the relay's providers by their codes. */
  providers?: Readonly<Record<string, string>>;
  weights?: IndexWeights;
  now?: number;
  days?: number;
  /** A rolling window; it goes before `days`. */
  period?: string;
  replay?: boolean;
}

/** A story as the lists show it. */
export interface JournalNewsRow extends RankedArticle {
  publisher: string;
  rating: NewsRating;
  economic: boolean;
  bucket: NewsTone;
}

/** The news of a window, all and by tone. */
export interface JournalNewsModel extends Record<NewsTone, JournalNewsRow[]> {
  rows: JournalNewsRow[];
  /** The number of publishers. */
  sources: number;
  now: number;
  replay: boolean;
  minutes: number;
  from: number;
}

/** Rows in their three columns, in their order. */
export function byTone<Row extends { bucket: NewsTone }>(rows: readonly Row[]): Record<NewsTone, Row[]> {
  const columns: Record<NewsTone, Row[]> = { bull: [], bear: [], neutral: [] };
  for (const row of rows) columns[row.bucket].push(row);
  return columns;
}

/** The name of who published a row; Finviz only relays. */
export const bylineOf = (row: JournalNewsRow): string =>
  isFinvizNews(row) && row.publisherName && row.publisherName !== 'Finviz'
    ? `${row.publisherName} via Finviz`
    : row.publisher;

/** The first moment at which a row leaves its window; undefined when none has a time. */
export function nextExpiry({
  rows,
  minutes,
}: Pick<JournalNewsModel, 'rows' | 'minutes'>): number | undefined {
  const oldest = rows.reduce((least, { time = Infinity }) => Math.min(least, time), Infinity);
  return Number.isFinite(oldest) ? oldest + minutes * minute + 1 : undefined;
}

/** Headlines without those that `others` tell again, followed by these. */
export function withBetterCopies(
  headlines: readonly NewsArticle[],
  others: readonly NewsArticle[],
): NewsArticle[] {
  const providers = new Map(others.map(({ id, provider }) => [id, provider]));
  return [...headlines.filter(row => row && providers.get(row.id) !== row.provider), ...others];
}

function candidatesOf(input: JournalNewsInput, now: number, minutes: number): NewsArticle[] {
  const { replay, headlines = [], replayHeadlines = [], economy } = input;
  const from = now - minutes * minute;
  const includeDateOnly = minutes >= dayMinutes;
  const all = replay
    ? replayNewsAt(replayHeadlines, now)
    : withBetterCopies(headlines, journalEconomicNews(economy, { now, from, includeDateOnly }));
  return all.filter(({ withdrawn, knownAt, updatedAt, time, timePrecision }) => {
    if (withdrawn || knownAt! > now || updatedAt! > now) return false;
    return Number.isFinite(time) ? time! >= from && time! <= now : includeDateOnly && timePrecision === 'day';
  });
}

const isFxRelease = ({ provider, economicRelease }: NewsArticle) =>
  provider === 'FXMacroData' && economicRelease;

function toneOf(row: RankedArticle, economy: readonly EconomicEvent[], now: number): NewsTone {
  const release =
    row.release ??
    (row.id?.startsWith('fxrelease:')
      ? economy.find(({ canonicalKey }) => canonicalKey && `fxrelease:${canonicalKey}` === row.id)
      : undefined);
  if (!release || clockTime(release.knownAt) > now || clockTime(release.actualKnownAt) > now) return row.tone;
  if (!(now - release.time! <= newsBiasWindow)) return 'neutral';
  return row.releaseTone ?? judgeRelease(release, economy).tone;
}

function publisherOf(row: NewsArticle, providers: JournalNewsInput['providers'] = {}): string {
  const named = Object.hasOwn(providers, row.provider) && providers[row.provider];
  return (
    (isFinvizNews(row) && row.publisherName) ||
    named ||
    row.publisherName ||
    row.provider ||
    'Source non précisée'
  );
}

/** The headlines and the published releases of a window, each story once: the economy first, then by importance. */
export function journalNews(input: JournalNewsInput = {}): JournalNewsModel {
  const { now = Date.now(), days, period = '', replay = false, economy = [], weights, providers } = input;
  const minutes = Object.hasOwn(journalNewsWindows, period)
    ? journalNewsWindows[period]
    : Math.min(30, Math.max(1, days || 1)) * dayMinutes;
  const candidates = candidatesOf(input, now, minutes);
  const supplied = new Map(
    candidates.filter(isFxRelease).map(({ id, importance = 0 }) => [id, Math.min(100, importance)]),
  );
  const rows = rankIbkrHeadlines(candidates, now, weights, { maxAgeHours: minutes / 60 }).map(
    (row): JournalNewsRow => {
      if (isFxRelease(row)) row.importance = Math.max(row.importance, supplied.get(row.id) ?? 0);
      const tone = toneOf(row, economy, now);
      const economic =
        Boolean(row.economicRelease) || row.categories.includes('macro') || row.publicCategory === 'macro';
      return Object.assign(row, {
        tone,
        bucket: tone,
        economic,
        rating: newsImportance(row, weights),
        publisher: publisherOf(row, providers),
      });
    },
  );
  rows.sort(
    (a, b) =>
      newsSourcePriority(b) - newsSourcePriority(a) ||
      b.rating.stars - a.rating.stars ||
      b.importance - a.importance ||
      compareNewsPublication(a, b),
  );
  const sources = new Set(rows.map(({ publisher }) => publisher)).size;
  return { rows, ...byTone(rows), sources, now, replay, minutes, from: now - minutes * minute };
}
