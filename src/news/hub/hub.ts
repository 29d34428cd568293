import { createMemo } from '../../chart/chart-input';
import { minute } from '../../market-time/time/clock';
import { isFinvizNews } from '../article/order';
import { isSameList } from '../model/same-list';
import { ndxNewsWeights } from '../nasdaq-scope';
import { rankIbkrHeadlines } from '../ranking/rank';
import { desktopSources } from '../sources/desktop';
import type { IndexWeights, NewsArticle, RankedArticle } from '../types';

/** One of the lists that the hub joins; the extra ones are kept by other features. */
export type HubSource = 'extra' | 'relay' | (typeof desktopSources)[number]['key'];

const sources: readonly HubSource[] = ['extra', 'relay', ...desktopSources.map(({ key }) => key)];

/** The live headlines of all sources. Every list stays the same object while it is unchanged. */
export interface NewsHub {
  /** Replaces the list of a source. */
  publish(source: HubSource, articles: readonly NewsArticle[]): void;
  /** Without weights the built-in ones count. */
  setWeights(weights: IndexWeights | undefined): void;
  weights(): IndexWeights;
  listOf(source: HubSource): readonly NewsArticle[];
  /** Every headline as its source gave it. */
  merged(): readonly NewsArticle[];
  /** Each recent story once, ranked at the first call of a minute. */
  ranked(now: number): readonly RankedArticle[];
  /** The same without Finviz, whose copy must never displace one that the bias weighs. */
  rankedForBias(now: number): readonly RankedArticle[];
  /** Every headline, in its ranked form where it has one. */
  calendarNews(now: number): readonly NewsArticle[];
}

const keyOf = ({ provider, id, link, headline }: NewsArticle) => `${provider}:${id || link || headline}`;

/** An empty hub; `changed` hears of every change of the headlines or the weights. */
export function createNewsHub(changed: () => void): NewsHub {
  const memo = createMemo();
  const lists = new Map<HubSource, readonly NewsArticle[]>();
  let merged: readonly NewsArticle[] = [];
  let weights = ndxNewsWeights;

  const listOf = (source: HubSource) => lists.get(source) ?? [];
  const perMinute = <Value>(name: string, now: number, make: () => Value) =>
    memo(name, [merged, weights, Math.floor(now / minute)], make);
  const ranked = (now: number) => perMinute('ranked', now, () => rankIbkrHeadlines(merged, now, weights));

  return {
    publish(source, articles) {
      if (isSameList(listOf(source), articles)) return;
      lists.set(source, articles);
      merged = ([] as NewsArticle[]).concat(...sources.map(listOf));
      changed();
    },
    setWeights(observed = ndxNewsWeights) {
      weights = observed;
      changed();
    },
    weights: () => weights,
    listOf,
    merged: () => merged,
    ranked,
    rankedForBias: now =>
      perMinute('bias', now, () =>
        merged.some(isFinvizNews)
          ? rankIbkrHeadlines(
              merged.filter(row => !isFinvizNews(row)),
              now,
              weights,
            )
          : ranked(now),
      ),
    calendarNews: now =>
      perMinute('calendar', now, () => {
        const copies = new Map(ranked(now).map(row => [keyOf(row), row]));
        return merged.map(row => copies.get(keyOf(row)) ?? row);
      }),
  };
}
