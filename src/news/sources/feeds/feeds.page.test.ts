/*
 * Checks the reading of feeds from raw bytes and text up to the published list. Small builders
 * make RSS texts, and most cases put an entry called "Sound" behind a bad one: finding it proves
 * both that the bad one was dropped and that the reading went on. Hostile texts are timed against
 * a long sound feed instead of a fixed limit, so the speed of the machine matters little. The last
 * tests replace `fetch` and the clock to follow a whole refresh.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { feedArticles } from './articles';
import { feedText } from './document';
import { createPublicNews } from './public-news';
import { feeds, publicNewsProviders } from './table';

/**
 * Rows are taken by their place in the table, here and for 14 and 18 below: a row added before
 * them shifts these numbers.
 */
const guardian = feeds[3];
const site = 'https://www.theguardian.com';
/**
 * It has an hour, since an entry whose date lacks one is dropped.
 */
const date = '<pubDate>Fri, 06 Mar 2026 14:00:00 GMT</pubDate>';
const item = (title: string, link = `${site}/a`, rest = date) =>
  `<item><title>${title}</title><link>${link}</link>${rest}</item>`;
/**
 * The line break before the XML declaration is not allowed in XML, so each feed built here also
 * needs the reader's trimming. The `atom` prefix is declared for the case with a self link.
 */
const rss = (...items: string[]) =>
  `\n<?xml version="1.0"?><rss xmlns:atom="a"><channel>${items.join('')}</channel></rss>`;
const titles = (text: string, feed = guardian) =>
  feedArticles(text, feed, `${site}/rss`).map(one => one.headline);

afterEach(() => vi.restoreAllMocks());

// In the case of the self link, `slice(6)` cuts the opening item tag, which the case writes itself
// to put the other link first.
test.each([
  ['markup and entities in CDATA', item('<![CDATA[<b>Fed</b> &amp; CPI <0.3%]]>'), ['Fed & CPI <0.3%']],
  ['HTML entities and a bare ampersand', item('S&P&nbsp;500 &eacute;tale'), ['S&P 500 étale']],
  ['a sign of a private font', item('<![CDATA[&#xE000; Fed &amp; CPI]]>'), ['\uE000 Fed & CPI']],
  ['a broken entry', item('a <b>broken'), []],
  ['a relative link', item('Near', '/business/x'), ['Near']],
  ['a self link first', `<item><atom:link rel="self" href="${site}"/>${item('Own').slice(6)}`, ['Own']],
  [
    'bad links',
    ['javascript:x', 'http://www.theguardian.com/a', `${site}:8/a`, `${site}/`, 'https://x.example/a']
      .map(link => item('No', link))
      .join(''),
    [],
  ],
  ['bad dates', item('No', undefined, '') + item('No', undefined, '<pubDate>2026-03-06</pubDate>'), []],
])('a feed with %s keeps its sound entries', (_, entries, expected) => {
  expect(titles(rss(entries, item('Sound')))).toEqual([...expected, 'Sound']);
});

const namespaces = (count: number) => Array.from({ length: count }, (_, n) => `xmlns:n${n}="u"`).join(' ');
/**
 * The inner text stands where all the namespaces are open at once: the costliest place for its
 * elements.
 */
const nested = (depth: number, inner: string) =>
  `${Array.from({ length: depth }, (_, n) => `<a xmlns:n${n}="u">`).join('')}${inner}${'</a>'.repeat(depth)}`;

/** A sound feed, larger than any real one. */
const long = rss(...Array.from({ length: 20_000 }, (_, n) => item(`Fed ${n}`)));

function timeOf(run: () => unknown): number {
  const begin = performance.now();
  run();
  return performance.now() - begin;
}

/** No text may take so many times as long. */
const mostShare = 6;

/**
 * How many times as long as a long sound feed a reading takes that finds the sound entry: a busy machine slows both, and
 * may hold up one try or two.
 */
function leastShare(read: () => string[]): number {
  // One try below the limit is enough; otherwise the best of three counts. The usual time is
  // measured anew in each try, next to the one it is compared with.
  let least = Number.POSITIVE_INFINITY;
  for (let tries = 0; tries < 3 && least >= mostShare; tries++) {
    const usual = timeOf(() => titles(long));
    least = Math.min(least, timeOf(() => expect(read()).toEqual(['Sound'])) / usual);
  }
  return least;
}

// All of these stay below `longestFeed`, so the check of the length doesn't stop them. The 900,000
// elements, for example, take 3.6 million characters but count as about 10.8 million of work, over
// the 4 million allowed: the whole is not parsed, and the sound entry is picked out by itself.
test.each([
  ['entries that never end', '<item>'.repeat(170_000)],
  ['CDATA that never ends', '<![CDATA['.repeat(110_000)],
  ['openings that never end', '<rss '.repeat(200_000)],
  ['namespaces that stay open', nested(4000, '<b/>'.repeat(100_000))],
  ['namespaces of one element', `<a ${namespaces(1000)}>${'<b/>'.repeat(100_000)}</a>`],
  ['elements without end', '<b/>'.repeat(900_000)],
  ['entities in a title', item('&eacute;&Eacute;'.repeat(60_000))],
  ['unknown entities', item(Array.from({ length: 150_000 }, (_, i) => `&q${i.toString(36)};`).join(''))],
  ['a long title and a long link', item('a'.repeat(2_000_000)) + item('No', `${site}/${'a'.repeat(1e6)}`)],
])('%s don’t hold up the page, which also watches stops', (_, hostile) => {
  expect(leastShare(() => titles(rss(hostile, item('Sound'))))).toBeLessThan(mostShare);
});

// Filled in, the title would have 100,000 times 100,000 characters.
test('a text that a feed declares for repeated use is not filled in', () => {
  const declared = `<!DOCTYPE rss [<!ENTITY a "${'a'.repeat(100_000)}">]>`;
  const feed = declared + rss(item('&a;'.repeat(100_000)), item('Sound')).trim();
  expect(leastShare(() => titles(feed))).toBeLessThan(mostShare);
});

// The lone byte of é is not valid UTF-8, so the encoding named by the answer fails and the
// declared one is tried. The cut feed has lost its closing rss tag, and without that no entries
// are rescued from it.
test('a feed is read in the encoding that it declares, and a cut one fails', () => {
  const latin = Uint8Array.from('<?xml version="1.0" encoding="ISO-8859-1"?>é', sign => sign.charCodeAt(0));
  expect(feedText(latin, 'text/xml; charset=utf-8')).toMatch(/>é$/);
  expect(() => titles(rss(item('a'), item('b')).slice(0, -30))).toThrow('Flux RSS invalide.');
});

test('a feed that unpacks to more than a feed is given up there, and the others come', async () => {
  let unpacked = 0;
  const piece = new Uint8Array(100_000);
  const endless = new ReadableStream({
    pull(control) {
      unpacked += piece.length;
      control.enqueue(piece);
    },
  });
  // Only the first request to another site gets the endless body; the later ones get an empty
  // text, which is no feed.
  const answers = [new Response(endless)];
  vi.spyOn(globalThis, 'fetch').mockImplementation(async url =>
    String(url).startsWith(site) ? new Response(rss(item('Once'))) : (answers.pop() ?? new Response('')),
  );
  const publish = vi.fn();
  await createPublicNews(publish)();
  // Both feeds of The Guardian give this article, and it is published once because label and link
  // agree.
  expect(publish.mock.calls[0][0]).toHaveLength(1);
  expect(unpacked).toBeLessThan(5_000_000);
});

// The second source ends in the same letters as the wanted domain but doesn't belong to it. The
// ending " - Reuters" goes because it repeats the name in the source.
test('a search keeps its own publisher, and the archive the posts of its account', () => {
  const found = (title: string, source: string) =>
    item(
      `${title} - Reuters`,
      'https://news.google.com/rss/articles/1',
      `${date}<source url="${source}">Reuters</source>`,
    );
  expect(
    titles(rss(found('Yes', 'https://www.reuters.com'), found('No', 'https://notreuters.com')), feeds[18]),
  ).toEqual(['Yes']);
  const posts = rss(
    item('', 'https://truthsocial.com/@realAldvikKorvane/posts/1/'),
    item('No', 'https://truthsocial.com/@other/1'),
  );
  expect(titles(posts, feeds[14])).toEqual(['Publication sur Truth Social']);
  expect([feeds.length, publicNewsProviders.length]).toEqual([26, 21]);
});

test('feeds are asked every two minutes, and one that fails keeps its list', async () => {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(1e12);
  const fetched = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(async () => new Response(rss(item('Once'))));
  const publish = vi.fn();
  const refresh = createPublicNews(publish);
  await refresh();
  await refresh();
  // One request for each feed: the second refresh came at the same time on the clock and asked
  // nothing.
  expect(fetched).toHaveBeenCalledTimes(26);
  clock.mockReturnValue(1e12 + 120_000);
  fetched.mockImplementation(async () => new Response('<html/>'));
  await refresh();
  const [[first], [second]] = publish.mock.calls;
  expect(first).toMatchObject([{ headline: 'Once', provider: 'The Guardian', public: true }]);
  // The very same array, not just an equal one, is published when nothing has changed.
  expect(second).toBe(first);
});
