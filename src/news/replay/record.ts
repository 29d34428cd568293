/*
 * Reduces an untyped news item to the fixed fields that a replay needs: text is trimmed and
 * capped, links go through safeNewsLink, update times through clockTime. An item without a
 * headline, a withdrawn one or one without a usable publication time gives undefined. The revision
 * key joins a headline's key with its update time, so two versions of one story stay apart.
 */
import { safeNewsLink } from '../../calendar-macro/calendar/links';
import { fieldsOf } from '../../shell/values/records';
import { clockTime } from '../article/times';
import type { NewsArticle } from '../types';
import { hasReplayPublicationTime, headlineKey } from './known-news';

/**
 * Trims before it caps. A blank or non-string value gives undefined, which lets the callers' ??
 * fall through to a default.
 */
const cut = (value: unknown, length: number) =>
  (typeof value === 'string' && value.trim().slice(0, length)) || undefined;
/**
 * Entries that are not strings go before the cap counts: [1, 'A', 'B'] with a cap of 2 gives ['A',
 * 'B'].
 */
const texts = (value: unknown, most: number) =>
  Array.isArray(value) ? value.filter(text => typeof text === 'string').slice(0, most) : undefined;

/** What tells one revision of a headline from every other. */
export const revisionKey = (row: NewsArticle): string => `${headlineKey(row)}:${row.updatedAt ?? ''}`;

/** What the archive keeps of a live or a stored item; nothing of one that can't be replayed. */
export function replayNewsRecord(value: unknown): NewsArticle | undefined {
  const item = fieldsOf(value);
  const headline = cut(item.headline ?? item.title, 500);
  if (!headline || item.withdrawn || !hasReplayPublicationTime(item)) return undefined;
  // An id can itself be a web address; it then takes the same filter as a link instead of the cut
  // to 220 characters.
  const isAddress = /^https?:\/\//i.test(String(item.id).trim());
  return {
    id: (isAddress ? safeNewsLink(item.id) : cut(item.id, 220)) ?? '',
    headline,
    provider: cut(item.provider ?? item.source, 80) ?? 'Source non fournie',
    public: item.public === true,
    licensed: item.licensed === true,
    publisherName: cut(item.publisherName, 100),
    link: safeNewsLink(item.link ?? item.url),
    time: item.time,
    timePrecision: cut(item.timePrecision, 40),
    timeBasis: cut(item.timeBasis, 40),
    updatedAt: clockTime(item.updatedAt) || undefined,
    knownAt: clockTime(item.knownAt) || undefined,
    economicRelease: item.economicRelease === true,
    symbols: texts(item.symbols, 20),
    categories: texts(item.categories, 10),
    publicCategory: cut(item.publicCategory, 40),
    marketCategory: cut(item.marketCategory, 40),
    sourceKind: cut(item.sourceKind, 40),
    tone: item.tone === 'bull' || item.tone === 'bear' ? item.tone : undefined,
    importance: Number.isFinite(item.importance) ? item.importance : undefined,
  } as NewsArticle;
}
