import { minute } from '../../../market-time/time/clock';
import { limitedBody } from '../../../shell/net/limited-body';
import { request } from '../../../shell/net/request';
import type { NewsArticle } from '../../types';
import { createPolling } from '../polling';
import { siteAddress } from '../sites';
import { createSteadyList, type PublishNews } from '../steady-list';
import { feedArticles } from './articles';
import { feedText, longestFeed } from './document';
import { type Feed, feeds } from './table';

async function textOf(response: Response): Promise<string> {
  if (!response.ok) throw new Error('Flux RSS indisponible.');
  return feedText(await limitedBody(response, longestFeed), response.headers.get('content-type'));
}

/** Reads the public feeds, at most every two minutes; one that fails keeps its last list. Gives the refresher. */
export function createPublicNews(publish: PublishNews): () => Promise<void> {
  const lists = new Map<Feed, NewsArticle[]>();
  const steady = createSteadyList();

  async function readFeed(feed: Feed): Promise<void> {
    const address = siteAddress(feed.service) + feed.path;
    lists.set(feed, feedArticles(await request(address, { timeout: 6000 }, textOf), feed, address));
  }

  return createPolling({
    isOn: () => true,
    spacing: () => 2 * minute,
    async read() {
      await Promise.allSettled(feeds.map(readFeed));
      const items = new Map<string, NewsArticle>();
      // In the table's order: which feed answered first must not decide an article's category.
      for (const item of feeds.flatMap(feed => lists.get(feed) ?? [])) {
        const key = `${item.provider} ${item.id}`;
        items.set(key, { ...items.get(key), ...item });
      }
      publish(steady([...items.values()]));
    },
    failed: error => reportError(error),
  }).poll;
}
