import { bridgedHosts, endpoints } from '../endpoints';

const methods = new Set(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS']);
const eliteExports = new Set(['/export/screener', '/news_export', '/news_export.ashx', '/export/news']);
const ticker = '[A-Z][A-Z\\d.]{0,11}';

/** A list of parameters of these names, in any number and order; maybe none. */
function parameters(names: string, value: string): RegExp {
  const one = `(?:${names})=(?:${value})*`;
  return new RegExp(`^(?:${one}(?:&${one})*)?$`);
}

/** What may follow the "?" of each public Finviz page. */
const publicQueries: Record<string, RegExp> = {
  '/news': /^$/,
  '/calendar/dividends': parameters('dateFrom|page', '[\\d-]'),
  '/calendar/earnings': parameters('dateFrom|page', '[\\d-]'),
  '/stock': parameters('p|r|t|ta', '[\\w,.-]|%2[Cc]'),
  '/api/quote': new RegExp(`^ticker=${ticker}&instrument=(?:stock|futures)&timeframe=(?:i1|i5|i15|i30|h|d)$`),
  '/api/futures_all': /^timeframe=0$/,
  '/screener/stocks': new RegExp(`^v=111&t=${ticker}(?:%2[Cc]${ticker}){0,9}$`),
};

const hostOf = (url: string) => new URL(url).hostname;
/** Over TLS, on its own port, and without a name or password. */
const isTrusted = (url: URL) => url.protocol === 'https:' && !url.username && !url.password && !url.port;

/** Whether the native part makes requests to this address. */
export function isBridged(url: URL): boolean {
  return isTrusted(url) && bridgedHosts().includes(url.hostname);
}

/** Whether an address belongs to the translation service, which the web view asks by itself. */
export function isTranslation(url: URL): boolean {
  return url.origin === new URL(endpoints.myMemory.url).origin;
}

/** Refuses everything but the lookup of one English text. */
export function checkTranslation(url: URL, method: string): void {
  const { searchParams: query } = url;
  const size = new TextEncoder().encode(query.get('q') ?? '').length;
  const sound =
    method === 'GET' &&
    url.pathname === '/get' &&
    !url.hash &&
    isTrusted(url) &&
    query.size === 2 &&
    query.get('langpair') === 'en|fr' &&
    size > 0 &&
    size <= 500;
  if (!sound) throw new TypeError('Requête de traduction non valide.');
}

/** Refuses a request that the native part must not make; the message is for the trader. */
export function checkRequest(url: URL, method: string): void {
  if (!isBridged(url))
    throw new TypeError('Ce fournisseur nécessite le relais PC ou n’est pas pris en charge sur Android.');
  if (!methods.has(method)) throw new TypeError('Méthode réseau non prise en charge.');
  if (
    url.hostname === hostOf(endpoints.finvizElite.url) &&
    !(method === 'GET' && eliteExports.has(url.pathname) && !url.hash)
  )
    throw new TypeError('Adresse d’export Finviz non autorisée.');
  if (url.hostname === hostOf(endpoints.finviz.url) && !(method === 'GET' && isPublicPage(url)))
    throw new TypeError('Adresse publique Finviz non autorisée.');
}

function isPublicPage({ href, pathname, search }: URL): boolean {
  const query = search.slice(1);
  if (href.includes('#') || query.length > 512) return false;
  if (pathname === '/news' && href.includes('?')) return false;
  return Boolean(publicQueries[pathname]?.test(query));
}

/** The public Finviz pages are asked for without anything that tells who asks. */
export function checkHeaders(url: URL, headers: Headers): void {
  if (url.hostname === hostOf(endpoints.finviz.url) && [...headers.keys()].some(name => name !== 'accept'))
    throw new TypeError('En-tête public Finviz non autorisé.');
}

/** The headers that go over the bridge; the native part sets the others. */
export function bridgedHeaders(headers: Headers): Record<string, string> {
  const unsent = /^(?:(?:host|connection|content-length|cookie|origin|referer)$|proxy-|sec-)/;
  return Object.fromEntries([...headers].filter(([name]) => !unsent.test(name)));
}
