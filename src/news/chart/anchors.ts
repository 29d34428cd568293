import { safeNewsLink } from '../../calendar-macro/calendar/links';
import type { ChartLayout } from '../../chart/types';
import { candleBounds, sessionClock } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import { titleKey } from '../../shell/values/title-key';
import { headlineMarketTone } from '../article/tone';
import { newsScore } from '../ranking/score';
import type { NewsArticle, NewsTone } from '../types';
import { type ChartNewsLevel, chartNewsLevel } from './settings';

/** An article, or anything else that is marked like one. */
export interface NewsCandidate extends Partial<NewsArticle> {
  title?: string;
  details?: string;
  dateOnly?: boolean;
  date?: string;
  url?: string;
}

/** A news item on its candle. */
export interface ChartNewsAnchor extends NewsCandidate {
  key: string;
  /** The place of its candle among the bars on screen. */
  index: number;
  x: number;
  /** 1 for the most important one of the view. */
  rank: number;
  time: number;
  dateOnly: boolean;
  title: string;
  tone: NewsTone;
  importance: number;
  source: string;
}

/** What anchoring reads of a drawing. */
export type NewsLayout = Pick<ChartLayout, 'bars' | 'frame' | 'left' | 'spacing'>;

/** The square of a candle with news: that of the first one would stick out of the chart. */
const markSize = 24;

type Facts = Omit<ChartNewsAnchor, 'index' | 'x' | 'rank'> & { story: string };

const known = new WeakMap<NewsCandidate, Facts>();

const isDateOnly = ({ dateOnly, timePrecision }: NewsCandidate) =>
  Boolean(dateOnly) || timePrecision === 'day';

/** What doesn't depend on the view is worked out once for an item. */
function factsOf(item: NewsCandidate): Facts {
  let facts = known.get(item);
  if (facts) return facts;
  const title = (item.headline || item.title)!;
  const source = item.provider || item.source || 'Source non fournie';
  const key = `${source}:${item.id || title}:${item.time}`;
  facts = {
    key,
    title,
    source,
    time: item.time!,
    dateOnly: isDateOnly(item),
    // Two trades of one insider have the same title, and so have posts without a text.
    story: item.timeBasis === 'first-seen' || source.endsWith('Truth Social') ? key : titleKey(title),
    tone: item.tone ?? headlineMarketTone(title) ?? 'neutral',
    importance: Math.min(100, Math.max(0, newsScore(item))),
    link: safeNewsLink(item.link ?? item.url),
  };
  known.set(item, facts);
  return facts;
}

/** The first place at which a test holds that keeps holding from there on. */
function firstWhere(spans: readonly Span[], holds: (span: Span) => boolean): number {
  let [low, high] = [0, spans.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(spans[middle])) high = middle;
    else low = middle + 1;
  }
  return low;
}

function candleAt(spans: readonly Span[], time: number): number {
  const index = firstWhere(spans, ({ end }) => end > time);
  return spans[index]?.start <= time ? index : -1;
}

function candleOn(spans: readonly Span[], date = ''): number {
  const index = firstWhere(spans, ({ end }) => sessionClock(end - 1).date >= date);
  return spans[index] && sessionClock(spans[index].start).date <= date ? index : -1;
}

/** The news that were known at a time on the candles of a drawing, the most important first. */
export function newsChartAnchors(
  { bars, frame, left, spacing }: NewsLayout,
  candidates: readonly NewsCandidate[],
  now: number,
  minimum = 0,
  levels?: readonly ChartNewsLevel[],
): ChartNewsAnchor[] {
  if (!bars.length || !frame || !(spacing > 0)) return [];
  const spans = bars.map(bar =>
    frame.key === 'tick' ? { start: bar.time, end: (bar.endTime ?? bar.time) + 1 } : candleBounds(frame, bar),
  );
  const stories = new Map<string, { item: NewsCandidate; index: number; facts: Facts }>();
  for (const item of candidates) {
    const { time = Number.NaN } = item;
    if (!(Number.isFinite(time) && time <= now) || !(item.headline || item.title)) continue;
    if (item.withdrawn || item.knownAt! > now || item.updatedAt! > now) continue;
    const index = isDateOnly(item) ? candleOn(spans, item.articleDate ?? item.date) : candleAt(spans, time);
    if (index < 0) continue;
    const facts = factsOf(item);
    // Ten sources that tell one story on a candle are one news item; its ranked copy knows its tone and its companies.
    const story = `${index}:${facts.story}`;
    if (stories.get(story)?.item.score === undefined) stories.set(story, { item, index, facts });
  }
  const ranked = [...stories.values()]
    .filter(
      ({ facts: { importance } }) =>
        importance >= minimum && (levels?.includes(chartNewsLevel(importance)) ?? true),
    )
    .map(({ item, index, facts }) =>
      Object.assign({}, item, facts, {
        index,
        x: Math.max(markSize / 2, left + (index + 0.5) * spacing),
        rank: 0,
      }),
    )
    .sort((a, b) => b.importance - a.importance || b.time - a.time);
  for (const [place, anchor] of ranked.entries()) anchor.rank = place + 1;
  return ranked;
}
