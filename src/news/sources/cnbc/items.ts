/*
 * Turns rows of unknown shape into CNBC articles and merges them into a capped cache. Each article
 * is built anew from checked fields, so nothing else in a row gets through. The merge checks the
 * cached articles again, which lets old ones drop out as time passes.
 */
import { fieldsOf } from '../../../shell/values/records';
import type { NewsArticle } from '../../types';
import { isRecent } from '../recent';
import { articleHosts, hostedLink } from '../sites';

function itemOf(row: unknown, now: number): NewsArticle | undefined {
  const { headline, time, link: given, timePrecision } = fieldsOf(row);
  if (typeof headline !== 'string' || headline.length < 18 || headline.length > 500) return undefined;
  // Without query and fragment an article has one address, which is also its id. A path
  // `/2026/03/06/title.html?x=1` loses `?x=1` and gives the article date 2026-03-06.
  const link = hostedLink(String(given).replace(/[?#].*/s, ''), host => articleHosts.cnbc.includes(host));
  const date = link && /^\/(\d{4})\/(\d\d)\/(\d\d)\/.+\.html$/.exec(new URL(link).pathname);
  if (!link || !date || !isRecent(time, now)) return undefined;
  return {
    id: link,
    link,
    headline,
    time,
    provider: 'CNBC',
    public: true,
    sourceKind: 'cnbc-tab',
    timePrecision: timePrecision === 'exact' ? 'exact' : 'day',
    articleDate: date.slice(1).join('-'),
  };
}

/** The recent articles among what a tab or the storage gave: neither is trusted. */
export const sanitizeCnbcHeadlines = (rows: unknown, now: number): NewsArticle[] =>
  Array.isArray(rows) ? rows.slice(0, 100).flatMap(row => itemOf(row, now) ?? []) : [];

/** The cache after one more read: the 100 articles that were added last. */
export function withCnbcItems(
  cache: readonly NewsArticle[],
  items: readonly NewsArticle[],
  now: number,
): NewsArticle[] {
  const all = [...sanitizeCnbcHeadlines(cache, now), ...items];
  // A Map keeps a repeated key at its first place but with its last value, so a new reading
  // updates an article without moving it. With 100 cached and 3 new ids, the first 3 are cut.
  return [...new Map(all.map(item => [item.id, item])).values()].slice(-100);
}
