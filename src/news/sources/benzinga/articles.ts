import { after } from '../../../shell/worker-clock';
import type { NewsArticle } from '../../types';
import { type BenzingaFrame, benzingaWindow } from './frame';

/** The articles that the stream has sent. */
export interface BenzingaArticles {
  take(frame: BenzingaFrame): void;
  /** Those of the last 48 hours, withdrawn ones too; the same list while nothing changes. */
  read(): readonly NewsArticle[];
  clear(): void;
}

const most = 500;

/** Keeps the last 500 articles. One dated ahead waits for its time; `cameDue` hears of that. */
export function createBenzingaArticles(cameDue: () => void): BenzingaArticles {
  const held = new Map<string, NewsArticle>();
  const waiting = new Map<string, () => void>();
  let list: readonly NewsArticle[] = [];
  let listedUntil = 0;

  function put(article: NewsArticle): void {
    held.set(article.id, article);
    if (held.size > most) held.delete(held.keys().next().value!);
    listedUntil = 0;
  }

  function take(frame: BenzingaFrame): void {
    const { id } = frame;
    waiting.get(id)?.();
    waiting.delete(id);
    const known = held.get(id);
    if (frame.action === 'deleted') {
      if (known) put({ ...known, withdrawn: true, tone: 'neutral' });
      return;
    }
    const { article } = frame;
    // Each new socket replays what was sent before: that was known earlier.
    if (known && JSON.stringify({ ...article, knownAt: known.knownAt }) === JSON.stringify(known)) return;
    const wait = article.knownAt! - Date.now();
    const release = () => {
      waiting.delete(id);
      put(article);
      cameDue();
    };
    if (wait > 0) waiting.set(id, after(wait, release));
    else put(article);
  }

  return {
    take,
    read() {
      const now = Date.now();
      if (now <= listedUntil) return list;
      list = [...held.values()].filter(({ time }) => now - time! <= benzingaWindow);
      listedUntil = Math.min(...list.map(({ time }) => time!)) + benzingaWindow;
      return list;
    },
    clear() {
      for (const cancel of waiting.values()) cancel();
      waiting.clear();
      held.clear();
      listedUntil = 0;
    },
  };
}
