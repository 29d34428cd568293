/*
 * Turns an agency's raw answer into headlines and merges them into those already held. Both
 * agencies' rows are first brought under the same names, then filtered one by one: a bad row is
 * skipped, while an answer without a list of rows throws. Ids taken back travel beside the new
 * items, so that the merge can remove them from the held list.
 */
import { fieldsOf } from '../../../shell/values/records';
import { offsetTime } from '../../article/times';
import type { NewsArticle } from '../../types';
import { isRecent } from '../recent';
import { type AgencyCode, agencies, agencyEndpoint } from './agencies';

/** One answer of an agency. */
export interface AgencyPage {
  items: NewsArticle[];
  /** The ids of what it took back. */
  removed: string[];
  /** Where AP goes on. */
  next?: string;
}

/**
 * A field may come as a list: ['Fire'] gives 'Fire', an empty list undefined, and a plain value
 * stays as it is.
 */
const first = (value: unknown): unknown => (Array.isArray(value) ? value[0] : value);

/** A row of either agency under the same names. */
function rowOf(code: AgencyCode, element: unknown) {
  const row = fieldsOf(code === 'AP' ? fieldsOf(element).item : element);
  const named =
    code === 'AP'
      ? [
          fieldsOf(row.altids).itemid,
          row.pubstatus,
          row.type,
          row.headline,
          row.versioncreated ?? row.firstcreated,
        ]
      : [row.uno, row.status, row.class, row.title, row.published];
  // The order must match both lists above, as the names are given by position alone.
  const [id, status, kind, title, date, revision] = [...named, row.revision ?? row.version].map(first);
  return { id, status, kind, title, date, revision };
}

/** Reads an agency's answer; fails when it has another shape. */
export function agencyPage(code: AgencyCode, payload: unknown, now: number): AgencyPage {
  const content = fieldsOf(fieldsOf(payload)[code === 'AP' ? 'data' : 'response']);
  const rows = content[code === 'AP' ? 'items' : 'docs'];
  if (!Array.isArray(rows))
    throw new Error(`Réponse ${code} non reconnue : vérifie l’URL de contenu et les droits de ton offre.`);
  const page: AgencyPage = { items: [], removed: [] };
  for (const element of rows.slice(0, 100)) {
    const { id, status, kind, title, date, revision } = rowOf(code, element);
    if (typeof id !== 'string' || !id || id.length > 500) continue;
    // Tested before date and kind, so a withdrawal counts even when its row is too old or has no
    // title.
    if (typeof status === 'string' && /cancel|withdraw|withheld|unusable|kill/i.test(status)) {
      page.removed.push(id);
      continue;
    }
    const time = offsetTime(date);
    // A missing kind passes as text: the default AFP address filters on class:text but does not
    // request the class field.
    if ((kind ?? 'text') !== 'text' || !isRecent(time, now)) continue;
    if (typeof title !== 'string' || !title.trim() || title.length > 2000) continue;
    page.items.push({
      id,
      headline: title.trim(),
      time,
      provider: agencies[code].provider,
      licensed: true,
      public: false,
      sourceKind: 'agency-api',
      ...((typeof revision === 'string' || typeof revision === 'number') && { revision }),
    });
  }
  // The next read sends the key to this address, so it gets the same check as a typed one; a
  // refused address fails the whole page.
  if (code === 'AP' && content.next_page) page.next = agencyEndpoint(code, String(content.next_page));
  return page;
}

/** An agency's headlines after one more answer: the 300 newest of the last 36 hours. */
export function withPage(
  held: readonly NewsArticle[],
  { items, removed }: AgencyPage,
  now: number,
): NewsArticle[] {
  const kept = held.filter(({ id }) => !removed.includes(id));
  // Later entries win in the Map, so a new answer's version of an id replaces the held one. Age is
  // tested again because held items grow old between answers.
  return [...new Map([...kept, ...items].map(item => [item.id, item])).values()]
    .filter(({ time }) => isRecent(time, now))
    .sort((a, b) => b.time! - a.time!)
    .slice(0, 300);
}
