/** A title that a CNBC page shows. */
export interface CnbcRow {
  headline: string;
  link: string;
  time: number;
  timePrecision: 'exact' | 'day';
  articleDate?: string;
}

/** Reads the visible article titles of the page that it runs in. Only its text reaches the tab: it may use nothing from outside. */
export function readVisibleCnbcHeadlines(hosts: string[]): CnbcRow[] {
  const now = Date.now();
  const rows = new Map<string, CnbcRow>();

  const isVisible = (element: Element) =>
    element.getClientRects().length > 0 && getComputedStyle(element).visibility !== 'hidden';

  function add(element: HTMLElement, href: string | null, published?: string | null): void {
    if (!href) return;
    // A link resolves its address against the page, and has no protocol where that fails.
    const address = Object.assign(document.createElement('a'), { href });
    const { protocol, hostname, port, username, password, origin, pathname } = address;
    const date = /^\/(\d{4})\/(\d\d)\/(\d\d)\/.+\.html$/.exec(pathname);
    if (!date || protocol !== 'https:' || !hosts.includes(hostname) || port || username || password) return;
    if (!isVisible(element)) return;
    // biome-ignore lint/performance/useDomNodeTextContent: hidden labels inside a link are no part of its title
    const headline = element.innerText.replace(/\s+/g, ' ').trim().slice(0, 500);
    const articleDate = date.slice(1).join('-');
    const isExact = /T\d\d:\d\d.*(Z|[+-]\d\d:?\d\d)$/.test(published ?? '');
    const time = Date.parse(isExact ? published! : `${articleDate}T00:00:00Z`);
    const link = origin + pathname;
    if (headline.length < 18 || !(time >= now - 36 * 3_600_000 && time <= now + 60_000)) return;
    if (isExact) rows.set(link, { headline, link, time, timePrecision: 'exact' });
    else if (!rows.has(link)) rows.set(link, { headline, link, time, timePrecision: 'day', articleDate });
  }

  for (const link of document.querySelectorAll<HTMLElement>('a[href]')) {
    const card = link.closest('article, li, [class*="Card"], [class*="LatestNews"]');
    add(link, link.getAttribute('href'), card?.querySelector('time[datetime]')?.getAttribute('datetime'));
    if (rows.size >= 100) break;
  }

  const told = (selector: string, name: string) => document.querySelector(selector)?.getAttribute(name);
  const heading = document.querySelector('h1');
  if (heading)
    add(
      heading,
      told('link[rel="canonical"]', 'href') || location.href,
      told('meta[property="article:published_time"]', 'content') ||
        told('time[itemprop="datePublished"], time[datetime]', 'datetime'),
    );
  return [...rows.values()];
}
