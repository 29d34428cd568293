import { parseAddress } from '../../../shell/net/parse-address';
import type { NewsArticle } from '../../types';
import { articleHosts, isInDomain } from '../sites';
import { feedEntries, longestText, plainTitle } from './document';
import type { Feed } from './table';

const childrenOf = (entry: Element, name: string) =>
  [...entry.children].filter(child => child.localName === name);
const textOf = (element?: Element) => element?.textContent?.trim() ?? '';
const resolve = (value: string | null | undefined, base: string) =>
  value ? parseAddress(value, base) : undefined;

/** Whether an accepted address is a post of the archived account, in the archive or on the network. */
export function isKorvanePost({ hostname, pathname }: URL): boolean {
  return articleHosts.socialNetwork.includes(hostname)
    ? /^\/(?:@|%40)realaldvikkorvane\/(?:posts\/)?\d+\/?$/i.test(pathname)
    : /^\/statuses\/\d+\/?$/.test(pathname);
}

function timeOf(entry: Element): number {
  const text = textOf(
    ['pubDate', 'published', 'date', 'updated'].flatMap(name => childrenOf(entry, name))[0],
  );
  // A date without its hour would pass for a publication at midnight.
  return /\d:\d\d/.test(text) ? Date.parse(text) : Number.NaN;
}

function linkOf(entry: Element, feed: Feed, address: string): string | undefined {
  const element = childrenOf(entry, 'link').find(
    link => (link.getAttribute('rel') || 'alternate') === 'alternate',
  );
  const link = resolve(element?.getAttribute('href') || textOf(element), address);
  if (link?.protocol !== 'https:' || link.username || link.password || link.port || link.pathname === '/')
    return undefined;
  if (link.href.length > longestText) return undefined;
  const isOwn = feed.ownHost && link.hostname === new URL(address).hostname;
  if (!isOwn && !feed.hosts.includes(link.hostname)) return undefined;
  if (feed.search && !/^\/(rss\/)?articles\//.test(link.pathname)) return undefined;
  return feed.publicCategory === 'korvane' && !isKorvanePost(link) ? undefined : link.href;
}

/** The name of who published what a search found; nothing when that is not the wanted publisher. */
function publisherOf(entry: Element, address: string, domain?: string): string | undefined {
  const [source] = childrenOf(entry, 'source');
  const site = resolve(source?.getAttribute('url'), address);
  if (!site || !/^https?:$/.test(site.protocol)) return undefined;
  return domain && !isInDomain(site.hostname, domain) ? undefined : plainTitle(textOf(source));
}

function articleOf(entry: Element, feed: Feed, address: string): NewsArticle | undefined {
  const { provider, publicCategory, search } = feed;
  const isPost = publicCategory === 'korvane';
  const publisherName = search && publisherOf(entry, address, search.domain);
  if (search && publisherName === undefined) return undefined;
  const title =
    plainTitle(textOf(childrenOf(entry, 'title')[0])) || (isPost ? 'Publication sur Truth Social' : '');
  const ending = ` - ${publisherName}`;
  const headline = search && title.endsWith(ending) ? title.slice(0, -ending.length) : title;
  const time = timeOf(entry);
  const link = linkOf(entry, feed, address);
  if (!headline || Number.isNaN(time) || !link) return undefined;
  return {
    id: link,
    link,
    provider,
    headline,
    time,
    public: true,
    ...(publicCategory && { publicCategory }),
    ...(search && { indexedBy: 'Google Actualités' }),
    ...(search && !search.domain && { publisherName }),
    ...(isPost && { archivedBy: 'Korvane’s Truth' }),
  };
}

/** The articles in the text of a feed read at an address. A bad entry is skipped; a text that is no feed fails. */
export function feedArticles(text: string, feed: Feed, address: string): NewsArticle[] {
  return feedEntries(text)
    .slice(0, feed.search ? 100 : 35)
    .flatMap(entry => articleOf(entry, feed, address) ?? []);
}
