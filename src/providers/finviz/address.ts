import { endpoints } from '../../shell/endpoints';
import { parseAddress } from '../../shell/net/parse-address';

/** The two Finviz sites: the trader's Elite exports, and the pages that everybody may read. */
export type FinvizSite = 'finvizElite' | 'finviz';

const ticker = '[A-Z][A-Z\\d.]{0,11}';
const token = '[\\w.~%+/-]{12,1536}';

const anyQuery = /^/;

/** The pages that may be asked for, with what may follow their "?". */
const pages: Record<FinvizSite, Record<string, RegExp>> = {
  finvizElite: {
    '/export/screener': anyQuery,
    '/news_export': anyQuery,
    '/news_export.ashx': anyQuery,
    '/export/news': anyQuery,
    '/quote_export.ashx': new RegExp(`^t=${ticker}&p=d&auth=${token}$`),
    '/api/quote': new RegExp(
      `^ticker=${ticker}&instrument=stock&timeframe=(?:i1|i5|i15|i30|h)&auth=${token}$`,
    ),
  },
  finviz: {
    '/calendar/earnings': anyQuery,
    '/calendar/dividends': anyQuery,
    '/stock': anyQuery,
    '/news': anyQuery,
    '/api/quote': new RegExp(
      `^ticker=${ticker}&instrument=(?:stock|futures)&timeframe=(?:i1|i5|i15|i30|h|d)$`,
    ),
    '/api/futures_all': /^timeframe=0$/,
    '/screener/stocks': new RegExp(`^v=111&t=${ticker}(?:%2C${ticker}){0,9}$`, 'i'),
  },
};

/** Where a page of a Finviz site is; the query keeps the order of its keys. */
export function finvizAddress(site: FinvizSite, path: string, query: Record<string, string> = {}): string {
  const search = new URLSearchParams(query).toString();
  return endpoints[site].url + path + (search && `?${search}`);
}

/** The site of an address that may be asked for; undefined for any other address. */
export function finvizSiteOf(address: string): FinvizSite | undefined {
  const url = parseAddress(address);
  if (!url) return undefined;
  const { origin, pathname, search, searchParams, username, password } = url;
  if (username || password || address.includes('#')) return undefined;
  const site = (Object.keys(pages) as FinvizSite[]).find(name => {
    const base = new URL(endpoints[name].url);
    const folder = base.pathname.replace(/\/$/, '');
    const path = pathname.startsWith(`${folder}/`) ? pathname.slice(folder.length) : '';
    return (
      base.origin === origin && Object.hasOwn(pages[name], path) && pages[name][path].test(search.slice(1))
    );
  });
  // The public site never gets to see who asks.
  const tells = searchParams.has('auth') || searchParams.has('token');
  const wrongNews = pathname.endsWith('/news') && address.includes('?');
  return site === 'finviz' && (tells || wrongNews) ? undefined : site;
}
