import type { NewsArticle } from '../types';

/** Takes the whole current list of a source. */
export type PublishNews = (items: readonly NewsArticle[]) => void;

/**
 * Gives each list of a source back with the objects of the one before for what hasn't changed, and that very list when
 * nothing has: an article is analysed once for each object.
 */
export function createSteadyList(): (items: readonly NewsArticle[]) => readonly NewsArticle[] {
  let last: readonly NewsArticle[] = [];
  let known = new Map<string, NewsArticle>();
  return items => {
    const next = new Map<string, NewsArticle>();
    const list = items.map(item => {
      const content = JSON.stringify(item);
      const kept = known.get(content) ?? item;
      next.set(content, kept);
      return kept;
    });
    known = next;
    if (list.length !== last.length || list.some((item, place) => item !== last[place])) last = list;
    return last;
  };
}
