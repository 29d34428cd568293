import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { minute } from '../../market-time/time/clock';
import { titleKey } from '../../shell/values/title-key';
import { isKnownPublication, type NewsTiming } from '../article/times';
import type { EarningsResult } from '../evidence/earnings';
import { type JudgedRelease, judgeRelease } from '../model/judged-release';
import { surpriseTone } from '../model/surprise-tone';
import { newsImportance, newsSourcePriority } from '../ranking/importance';
import { newsScore, starScore } from '../ranking/score';
import type { IndexWeights, NewsArticle, NewsRating, NewsTone } from '../types';
import { type ChartNewsLevel, chartNewsLevel } from './settings';

/** How long a news item counts as fresh. */
export const liveNewsLifetime = 15 * minute;

/** What is known of a headline, a release or a result before it is rated. */
interface Candidate
  extends Partial<NewsArticle>,
    Partial<Pick<CalendarEvent, 'actual' | 'forecast' | 'previous' | 'unit'>> {
  kind: 'news' | 'macro' | 'earnings';
  title?: string;
  details?: string;
  consensus?: number;
}

/** A fresh headline, release or result, with every field that its source gave. */
export interface LiveNewsRow extends Omit<Candidate, 'importance'> {
  /** Changes with each revision. */
  key: string;
  time: number;
  title: string;
  source: string;
  tone: NewsTone;
  importance: NewsRating;
  /** How the tone was estimated, in French. */
  directionReason: string;
}

/** What the fresh news are chosen from. */
export interface LiveNewsInput {
  headlines?: readonly NewsArticle[];
  economy?: readonly CalendarEvent[];
  earnings?: readonly EarningsResult[];
  weights?: IndexWeights;
  providers?: Readonly<Record<string, string>>;
  now?: number;
  /** The least that the stars of a row must be worth, from 0 to 100. */
  minimum?: number;
  levels?: readonly ChartNewsLevel[];
  dismissed?: ReadonlySet<string>;
}

/** What a row stands for, and its tone, which is worked out only for one that is shown. */
interface Found {
  item: Candidate;
  judge(): Pick<JudgedRelease, 'tone'> & Partial<JudgedRelease>;
}

/** Whether a headline only repeats a publication of the calendar, which is rated against its consensus. */
const repeats = ({ economicRelease, headline, time }: NewsArticle, economy: readonly CalendarEvent[]) =>
  economy.some(
    ({ currency, title, time: published }) =>
      titleKey(headline) === titleKey(title) ||
      (economicRelease === true && published === time && headline.startsWith(`${currency} · ${title} : `)),
  );

function freshItems(
  { headlines = [], economy = [], earnings = [], weights }: LiveNewsInput,
  now: number,
): Found[] {
  const isFresh = (row: NewsTiming) => now - row.time! < liveNewsLifetime && isKnownPublication(row, now, []);
  const published = economy.filter(
    event => isFresh(event) && !['', '—'].includes(String(event.actual ?? '').trim()),
  );
  const news = headlines
    .filter(row => isFresh(row) && row.marketCategory !== 'other' && !repeats(row, published))
    .map(
      (row): Found => ({
        item: { ...row, kind: 'news' },
        judge: () => ({ tone: row.releaseTone ?? row.tone ?? 'neutral' }),
      }),
    );
  const releases = published.map(event => ({
    item: { ...event, kind: 'macro', categories: ['macro'] } as Candidate,
    judge: () => judgeRelease(event, economy),
  }));
  const results = earnings
    .filter(result => isFresh(result) && Number.isFinite(result.actual) && Number.isFinite(result.consensus))
    .map(result => {
      const { symbol, actual, consensus } = result;
      const title = `${symbol} · BPA ${actual} contre ${consensus} attendu`;
      return {
        item: {
          ...result,
          kind: 'earnings',
          title,
          symbols: [symbol],
          categories: ['earnings'],
        } as Candidate,
        judge: () => ({ tone: surpriseTone({ earnings: [result], weights }, now) }),
      };
    });
  return [...news, ...releases, ...results];
}

function reasonOf({ kind, releaseTone }: Candidate, tone: NewsTone): string {
  if (kind === 'news' && !releaseTone)
    return 'Sens estimé à partir de la manchette ; une réaction opposée du marché reste possible.';
  return tone === 'neutral'
    ? 'Impact directionnel indéterminé : consensus ou relation avec le Nasdaq-100 insuffisant.'
    : 'Sens estimé selon la surprise par rapport au consensus ; le contexte peut modifier la réaction.';
}

const revisedAt = ({ updatedAt, time }: LiveNewsRow) => updatedAt ?? time;

/** The news of the last quarter of an hour, each story once: the economy first, then the latest. */
export function liveChartNews(input: LiveNewsInput = {}): LiveNewsRow[] {
  const { now = Date.now(), weights, providers = {}, minimum = 0, levels, dismissed } = input;
  const stories = new Map<string, LiveNewsRow>();
  for (const found of freshItems(input, now)) {
    const { item } = found;
    const title = (item.headline ?? item.title ?? '').trim();
    const importance = newsImportance(item, weights);
    if (!title || starScore(importance) < minimum) continue;
    if (levels && !levels.includes(chartNewsLevel(newsScore(item, importance)))) continue;
    const origin = item.provider || item.source;
    // Two countries publish figures of one name at one moment.
    const country = item.kind === 'macro' ? `${item.currency} ` : '';
    const name = item.id || item.headline || item.title;
    const key = `${origin}:${country}${name}:${item.time}:${item.updatedAt ?? ''}`;
    if (dismissed?.has(key)) continue;
    const { tone, values = item.releaseValues } = found.judge();
    const source = providers[item.provider ?? ''] || item.publisherName || origin || 'Source non fournie';
    const row = {
      ...item,
      key,
      time: item.time!,
      title,
      source,
      tone,
      importance,
      releaseValues: values,
      directionReason: reasonOf(item, tone),
    };
    const story = titleKey(country + title);
    const kept = stories.get(story);
    if (!kept || (newsSourcePriority(row) - newsSourcePriority(kept) || revisedAt(row) - revisedAt(kept)) > 0)
      stories.set(story, row);
  }
  return [...stories.values()].sort(
    (a, b) =>
      newsSourcePriority(b) - newsSourcePriority(a) ||
      b.time - a.time ||
      b.importance.stars - a.importance.stars,
  );
}
