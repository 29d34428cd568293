/*
 * Writes the press's reports as public news feeds. The end of an address picks a row of the feed
 * table, and that row decides which reports are taken, where each one links and whether the result
 * is Atom, RDF or RSS. Nothing is kept between calls, as the press and the time come from the
 * caller. The story addresses made here also serve the pages, the wires and the Finviz list.
 */
import { calendarDay, dateText } from '../../src/market-time/time/clock';
import { type Feed, feeds } from '../../src/news/sources/feeds/table';
import type { Section } from './lines';
import { type Press, type Report, standing } from './press';

/** A text as it stands in XML or HTML. */
export const escaped = (text: string): string => text.replace(/[&<>"]/g, sign => `&#${sign.charCodeAt(0)};`);

/** The address of a story on a publisher's site. */
export const storyLink = (host: string, { id, at, link }: Report): string =>
  link ?? `https://${host}/${dateText(at).replaceAll('-', '/')}/simule-${id}.html`;

const ownSections: Record<string, Section> = {
  korvane: 'social',
  europe: 'europe',
  asia: 'asia',
  macro: 'macro',
};

/**
 * Reports are dropped for withdrawal, section and language before the cut to 25, so that none of
 * them uses up a place in the feed.
 */
function reportsOf(press: Press, feed: Feed, now: number): Report[] {
  // A category without an entry leaves this undefined, and the feed then takes every section but
  // social.
  const only = feed.service === 'bankOfCanada' ? 'canada' : ownSections[feed.publicCategory ?? ''];
  const isFrench = feed.path.includes('hl=fr');
  // A flash in French would be a second story to the workstation, and be announced twice.
  return standing(press.carried(feed.provider, now - calendarDay))
    .filter(({ section }) => (only ? section === only : section !== 'social'))
    .filter(({ french, major }) => !isFrench || (french && !major))
    .map(report => (isFrench ? { ...report, title: report.french! } : report))
    .slice(0, 25);
}

function linkOf({ hosts, search, publicCategory }: Feed, report: Report): string {
  if (publicCategory === 'korvane') return `https://${hosts[0]}/statuses/${report.id}`;
  if (search)
    return report.link ?? `https://${hosts[0]}/rss/articles/simule-${search.domain ?? 'all'}-${report.id}`;
  return storyLink(hosts.at(-1)!, report);
}

function feedXml(feed: Feed, reports: Report[]): string {
  const publisher = feed.search?.domain ? feed.provider : 'Harbor Wire';
  const source = feed.search
    ? `<source url="https://${feed.search.domain ?? 'news.example'}">${publisher}</source>`
    : '';
  // The writers get the title raw and the link already escaped. Each must therefore escape the
  // title or wrap it in CDATA, and must not escape the link again.
  const entries = (write: (title: string, link: string, date: Date) => string) =>
    reports
      .map(report =>
        write(
          feed.search ? `${report.title} - ${publisher}` : report.title,
          escaped(linkOf(feed, report)),
          new Date(report.at),
        ),
      )
      .join('\n');
  if (feed.service === 'bankOfEngland')
    return `<feed xmlns="http://www.w3.org/2005/Atom">${entries(
      (title, link, date) =>
        `<entry><title>${escaped(title)}</title><link rel="self" href="${link}.atom"/><link href="${link}"/><updated>${date.toISOString()}</updated></entry>`,
    )}</feed>`;
  if (feed.service === 'bankOfCanada')
    return `<rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#" xmlns="http://purl.org/rss/1.0/" xmlns:dc="http://purl.org/dc/elements/1.1/">${entries(
      (title, link, date) =>
        `<item><title>${escaped(title)}</title><link>${link}</link><dc:date>${date.toISOString()}</dc:date></item>`,
    )}</rdf:RDF>`;
  // Because of the empty item at the end, the channel holds an item even when there are no
  // reports.
  return `<rss version="2.0"><channel><title>${feed.provider}</title>${entries(
    (title, link, date) =>
      `<item><title><![CDATA[${title}]]></title><link>${link}</link><pubDate>${date.toUTCString()}</pubDate>${source}</item>`,
  )}<item/></channel></rss>`;
}

/** The text of the public feed whose path and query end an address; nothing for any other. */
export function publicFeed(press: Press, address: string, now: number): string | undefined {
  // The query counts as part of the path, so its parameters must come in the table's order with
  // nothing after them.
  const feed = feeds.find(({ service, path }) => address.endsWith(`/${service}${path}`));
  return feed && `<?xml version="1.0" encoding="UTF-8"?>\n${feedXml(feed, reportsOf(press, feed, now))}`;
}
