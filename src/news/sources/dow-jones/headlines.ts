/*
 * Reads news articles out of a JSON answer whose shape is known only from the mapping. One path
 * leads to the list of results, and the others are followed inside each result; one without a
 * usable title or a recent time is dropped. A filled list of which nothing is left fails, so that
 * a wrong mapping is noticed.
 */
import { fieldsOf } from '../../../shell/values/records';
import { offsetTime } from '../../article/times';
import type { NewsArticle } from '../../types';
import { isRecent } from '../recent';
import { articleHosts, hostedLink } from '../sites';
import type { DowJonesMapping } from './search';

/**
 * An empty path gives the value itself: with an empty `rows`, the answer may be a bare list.
 */
const valueAt = (value: unknown, path: string): unknown =>
  path ? path.split('.').reduce((found, name) => fieldsOf(found)[name], value) : value;

function articleOf(result: unknown, mapping: DowJonesMapping, now: number): NewsArticle | undefined {
  const title = valueAt(result, mapping.title);
  const time = offsetTime(valueAt(result, mapping.date));
  if (typeof title !== 'string' || !title.trim() || title.length > 1000 || !isRecent(time, now))
    return undefined;
  const given = valueAt(result, mapping.id);
  // Without an id, time and title make one that is the same at the next reading.
  const id = typeof given === 'string' || typeof given === 'number' ? String(given) : `${time}:${title}`;
  if (id.length > 1000) return undefined;
  const link = hostedLink(valueAt(result, mapping.link), host => articleHosts.dowJones.includes(host));
  const provider = 'Dow Jones Newswires';
  return { id, headline: title.trim(), time, provider, licensed: true, public: false, ...(link && { link }) };
}

/** The recent headlines of an answer; fails when the mapping doesn't fit it. */
export function dowJonesHeadlines(payload: unknown, mapping: DowJonesMapping, now: number): NewsArticle[] {
  const results = valueAt(payload, mapping.rows);
  if (!Array.isArray(results))
    throw new Error(
      'Le chemin de la liste ne correspond pas à la réponse. Vérifie le mapping avec l’exemple fourni par Dow Jones.',
    );
  const items = results.slice(0, 200).flatMap(result => articleOf(result, mapping, now) ?? []);
  if (results.length && !items.length)
    throw new Error(
      'Réponse reçue, mais aucun titre récent n’a pu être lu. Vérifie les chemins du titre et de la date ISO dans le mapping.',
    );
  // Of results with the same id the last wins, in the place of the first; the cut to 100 comes
  // after.
  return [...new Map(items.map(item => [item.id, item])).values()].slice(0, 100);
}
