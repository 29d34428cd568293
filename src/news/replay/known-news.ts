import { collectionClocks } from '../../calendar-macro/calendar/collection-clocks';
import { minute } from '../../market-time/time/clock';
import { clockTime, type NewsTiming } from '../article/times';
import { newsScore } from '../ranking/score';
import type { NewsArticle } from '../types';

const refusedBases = [...collectionClocks, 'scheduled', 'estimated'];
const replayed = new WeakMap<NewsArticle, NewsArticle>();

/** Whether an item tells when it was published: a collection, a schedule or an estimate doesn't. */
export function hasReplayPublicationTime(item: NewsTiming): boolean {
  const { time, dateOnly, allDay, timePrecision, timingVerified, timeBasis = '' } = item;
  return (
    Number.isFinite(time) &&
    !dateOnly &&
    !allDay &&
    timePrecision !== 'day' &&
    timingVerified !== false &&
    !refusedBases.includes(timeBasis)
  );
}

/** What all revisions of a headline share. */
export const headlineKey = ({ provider, id, link, headline, time }: NewsArticle): string =>
  `${provider}:${id || link || headline}:${time}`;

/** The stretch of time whose news a replayed chart shows. */
export function replayChartNewsWindow(playhead: number, endExclusive?: number, firstBarTime?: number) {
  const now = Number.isFinite(endExclusive) ? Math.min(playhead, endExclusive! - 1) : playhead;
  const minutes = Number.isFinite(firstBarTime)
    ? Math.max(15, Math.ceil((now - firstBarTime!) / minute))
    : 15;
  return { now, minutes, from: now - minutes * minute };
}

/** A headline counts as known from its publication, not from the day on which it was collected. */
function asReplayed(item: NewsArticle): NewsArticle {
  let row = replayed.get(item);
  if (!row) {
    row = {
      ...item,
      importance: newsScore(item),
      updatedAt: clockTime(item.updatedAt) || undefined,
      knownAt: item.economicRelease ? clockTime(item.knownAt) || undefined : item.time,
    };
    replayed.set(item, row).set(row, row);
  }
  return row;
}

const revisedAt = ({ updatedAt, time }: NewsArticle) => updatedAt ?? time!;

/** The news that were known at a time, each in its latest revision by then. An unchanged row is the same object. */
export function replayNewsAt(
  candidates: readonly NewsArticle[],
  now: number,
  from = -Infinity,
): NewsArticle[] {
  const rows = new Map<string, NewsArticle>();
  for (const item of candidates) {
    if (!(item.time! >= from && item.time! <= now)) continue;
    if (!item.headline || item.withdrawn || !hasReplayPublicationTime(item)) continue;
    const row = asReplayed(item);
    if (row.updatedAt! > now || row.knownAt! > now) continue;
    const key = headlineKey(row);
    const kept = rows.get(key);
    if (!kept || revisedAt(kept) <= revisedAt(row)) rows.set(key, row);
  }
  return [...rows.values()];
}
