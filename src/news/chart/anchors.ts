import { safeNewsLink } from '../../calendar-macro/calendar/links';
import type { ChartLayout } from '../../chart/types';
import { candleBounds, sessionClock } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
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
  const spans = bars.map(bar => (frame.key === 'tick' ? { start: bar.time, end: (bar.endTime ?? bar.time) + 1 } : candleBounds(frame, bar)));
  const anchors = new Map<string, ChartNewsAnchor>();
  for (const item of candidates) {
    const { time = Number.NaN } = item;
    const title = item.headline || item.title;
    if (!(Number.isFinite(time) && time <= now) || !title || item.withdrawn || item.knownAt! > now || item.updatedAt! > now) continue;
    const dateOnly = Boolean(item.dateOnly) || item.timePrecision === 'day';
    const index = dateOnly ? candleOn(spans, item.articleDate ?? item.date) : candleAt(spans, time);
    if (index < 0) continue;
    const importance = Math.min(100, Math.max(0, newsScore(item)));
    if (importance < minimum || (levels && !levels.includes(chartNewsLevel(importance)))) continue;
    const source = item.provider || item.source || 'Source non fournie';
    const key = `${source}:${item.id || title}:${time}`;
    const tone = item.tone ?? headlineMarketTone(title) ?? 'neutral';
    const link = safeNewsLink(item.link ?? item.url);
    const x = left + (index + 0.5) * spacing;
    anchors.set(key, Object.assign({}, item, { key, index, x, rank: 0, time, dateOnly, title, tone, importance, source, link }));
  }
  const ranked = [...anchors.values()].sort((a, b) => b.importance - a.importance || b.time - a.time);
  for (const [place, anchor] of ranked.entries()) anchor.rank = place + 1;
  return ranked;
}
