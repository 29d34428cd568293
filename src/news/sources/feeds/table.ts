/*
 * Holds the public feeds as rows of data: where each is asked, under which label it publishes and
 * to which hosts its links may lead. Small builders make the rows, for plain feeds, for feeds that
 * may link to their own host and for news searches. The order counts: when two rows with the same
 * label find the same article, the fields of the later one win, but a category from the earlier
 * one stays if the later has none.
 */
import type { ServiceName } from '../../../shell/endpoints';
import type { NewsArticle } from '../../types';
import { articleHosts, withWww } from '../sites';

/** One public feed. */
export interface Feed {
  /**
   * Several rows may share a label; together with the link it tells whether two articles are the
   * same.
   */
  provider: string;
  /**
   * Its address and `path` are joined as they are, so the path starts with a slash.
   */
  service: ServiceName;
  /** With its query. */
  path: string;
  /**
   * Passed on to each article of the feed.
   */
  publicCategory?: NewsArticle['publicCategory'];
  /** Where its articles may stand. */
  hosts: readonly string[];
  /** They may also stand on the feed's own host, wherever an installation has put that. */
  ownHost?: true;
  /** It is a news search: of one publisher's domain, or of all publishers. */
  search?: { domain?: string };
}

type Category = Feed['publicCategory'];

const onSite = (
  provider: string,
  service: ServiceName,
  path: string,
  hosts: readonly string[],
  publicCategory?: Category,
): Feed => ({ provider, service, path, hosts, publicCategory });

/**
 * Relative links resolve to the host that was asked, so they pass even when the service's address
 * names one that is not in `hosts`.
 */
const onOwnHost = (...row: Parameters<typeof onSite>): Feed => ({ ...onSite(...row), ownHost: true });

const cnbc = (id: number, category?: Category) =>
  onSite('CNBC', 'cnbc', `/id/${id}/device/rss/rss.html`, articleHosts.cnbc, category);

/**
 * The keys are also the language codes from which `searchFeed` builds its query.
 */
const marketSearch = {
  en: 'Nasdaq OR stocks OR earnings OR inflation OR CPI OR GDP OR jobs OR rates OR Fed',
  fr: 'Nasdaq OR Bourse OR résultats OR inflation OR IPC OR PIB OR emploi OR taux',
};
type Language = keyof typeof marketSearch;

/**
 * The domain is used twice: it limits the query, and the source of each result is checked against
 * it. CNBC and Yahoo Finance also have feeds of their own under the same labels, which is why
 * there are fewer labels than feeds.
 */
const indexedPublishers: [provider: string, language: Language, domain: string][] = [
  ['Associated Press (AP)', 'en', 'apnews.com'],
  ['AFP', 'fr', 'afp.com'],
  ['Bloomberg', 'en', 'bloomberg.com'],
  ['Reuters', 'en', 'reuters.com'],
  ['CNBC', 'en', 'cnbc.com'],
  ['CNN', 'en', 'cnn.com'],
  ['Yahoo Finance', 'en', 'finance.yahoo.com'],
  ['La Presse', 'fr', 'lapresse.ca'],
  ['TVA Nouvelles', 'fr', 'tvanouvelles.ca'],
  ['Radio-Canada', 'fr', 'ici.radio-canada.ca'],
];

/**
 * For `fr` the query gets hl=fr-CA, gl=CA and ceid=CA:fr; for `en` it gets hl=en-US, gl=US and
 * ceid=US:en. Without a domain any publisher is accepted, and its name is put on the article.
 */
function searchFeed(provider: string, language: Language, q: string, domain?: string): Feed {
  const country = language === 'fr' ? 'CA' : 'US';
  const query = new URLSearchParams({
    q,
    hl: `${language}-${country}`,
    gl: country,
    ceid: `${country}:${language}`,
  });
  // `search` is set even when it holds no domain, for its presence marks the feed as a search: up
  // to 100 entries are read instead of 35, and each must name its source.
  return {
    ...onOwnHost(provider, 'googleNews', `/rss/search?${query}`, ['news.google.com']),
    search: { domain },
  };
}

/** Every public feed. */
export const feeds: readonly Feed[] = [
  cnbc(100003114),
  cnbc(20910258, 'macro'),
  cnbc(15839135),
  onOwnHost('The Guardian', 'guardian', '/business/stock-markets/rss', ['www.theguardian.com']),
  onOwnHost('The Guardian', 'guardian', '/business/rss', ['www.theguardian.com']),
  onSite('BBC News', 'bbc', '/news/business/rss.xml', ['www.bbc.co.uk', 'www.bbc.com']),
  onOwnHost(
    'Federal Reserve',
    'federalReserve',
    '/feeds/press_monetary.xml',
    ['www.federalreserve.gov'],
    'macro',
  ),
  onOwnHost(
    'Bureau of Labor Statistics',
    'laborStatistics',
    '/feed/bls_latest.rss',
    ['www.bls.gov'],
    'macro',
  ),
  onOwnHost(
    'Banque du Canada',
    'bankOfCanada',
    '/content_type/press-releases/feed/',
    ['www.bankofcanada.ca'],
    'macro',
  ),
  onOwnHost(
    'Banque centrale européenne',
    'europeanCentralBank',
    '/rss/press.html',
    ['www.ecb.europa.eu'],
    'europe',
  ),
  onOwnHost('Bank of England', 'bankOfEngland', '/rss/news', ['www.bankofengland.co.uk'], 'europe'),
  onOwnHost('Bank of Japan', 'bankOfJapan', '/en/rss/whatsnew.xml', ['www.boj.or.jp'], 'asia'),
  onSite(
    'Yahoo Finance',
    'yahooFinance',
    '/rss/2.0/headline?s=QQQ,AAPL,MSFT,NVDA,GOOG,GOOGL,META,AMZN,TSLA&region=US&lang=en-US',
    withWww('finance.yahoo.com'),
  ),
  onSite('The New York Times', 'newYorkTimes', '/services/xml/rss/nyt/Business.xml', withWww('nytimes.com')),
  onOwnHost(
    'Aldvik Korvane · Truth Social',
    'socialArchive',
    '/feed',
    [...articleHosts.socialArchive, ...articleHosts.socialNetwork],
    'korvane',
  ),
  ...indexedPublishers.map(([provider, language, domain]) =>
    searchFeed(
      provider,
      language,
      `site:${domain} when:2d (${marketSearch[language]} OR Microsoft OR Apple OR Nvidia OR Tesla OR Meta)`,
      domain,
    ),
  ),
  searchFeed(
    'Google Finance',
    'en',
    'when:2d (Nasdaq OR Nasdaq-100 OR earnings OR stock market OR inflation OR Fed)',
  ),
];

/** The labels under which the public feeds publish. */
export const publicNewsProviders: readonly string[] = [...new Set(feeds.map(({ provider }) => provider))];
