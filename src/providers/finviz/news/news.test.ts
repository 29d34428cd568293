/*
 * Checks the news code from single stamps and links up to whole exports, merged lists, status
 * texts and a failed load. Times hang on one fixed moment, passed in wherever a reading time or a
 * current time is needed, so the results don't depend on the day of the run. Small builders make
 * articles and snapshots, and the one load gets a fetcher that fails at once, so nothing goes over
 * the network.
 */
import { expect, test } from 'vitest';
import { calendarDay as day } from '../../../market-time/time/clock';
import type { NewsArticle } from '../../../news/types';
import { parseFinvizNewsCsv } from './export';
import { articleLink, type FinvizNewsSnapshot, publicationStamp, publicPublicationStamp } from './headline';
import { loadFinvizNews } from './load';
import { combineFinvizHeadlines, mergeFinvizNews } from './merge';
import { companyNewsStatus, readFinvizNewsStatus } from './status';

/**
 * Noon in New York, 17:00 UTC. The export rows of 5 March before noon are thus past, and those of
 * 6 March still to come.
 */
const now = Date.parse('2026-03-05T12:00-05:00');
const minute = { timePrecision: 'minute' };

// On 10 March 2024 New York clocks jump over 02:30, and on 3 November they show 01:30 twice, so
// only the day is left. 30 February fails as a date, and 25:00 already fails the pattern.
test.each([
  ['2024-03-10 02:30', { articleDate: '2024-03-10', timePrecision: 'day' }],
  ['2024-11-03 01:30', { articleDate: '2024-11-03', timePrecision: 'day' }],
  ['2024-05-01 14:30:05.250', { time: Date.parse('2024-05-01T18:30:05.250Z'), timePrecision: 'second' }],
  ['2024-05-01T18:30:00Z', { time: Date.parse('2024-05-01T18:30Z'), timePrecision: 'second' }],
  ['2024-05-01', { articleDate: '2024-05-01', timePrecision: 'day' }],
  ['2024-02-30 10:00', undefined],
  ['2024-05-01 25:00', undefined],
])('the export stamp %s', (text, stamp) => {
  expect(publicationStamp(text)).toEqual(stamp);
});

// Dec-31 without a year would lie after the page's date in 2025, so it falls back to 2024. A label
// that names its year gets no such correction and is refused when it lies ahead.
test.each([
  ['12:05AM', { ...minute, time: Date.parse('2025-01-02T00:05-05:00') }],
  ['13:05PM', undefined],
  ['Dec-31', { articleDate: '2024-12-31', timePrecision: 'day' }],
  ['Jan-05-2026', undefined],
])('the label %s on a page of 2 January 2025', (label, stamp) => {
  expect(publicPublicationStamp(label, '2025-01-02')).toEqual(stamp);
});

// A fragment is cut off, but a query name that looks like a key refuses the whole link. The site's
// own news path is completed with its address.
test.each([
  ['https://news.example/a#part', 'https://news.example/a'],
  ['http://news.example/a', undefined],
  ['https://news.example/a?apikey=1', undefined],
  ['/news/123/some-title', 'https://finviz.com/news/123/some-title'],
  ['javascript:alert(1)', undefined],
])('the link %s', (link, kept) => {
  expect(articleLink(link)).toBe(kept);
});

// The first two rows share a link and so an id, and the later time wins. The day-only row loses
// its link to the token parameter, so its id is built from publisher, headline and day. It comes
// last because its day counts from 00:00 UTC, before 09:00 in New York.
test('an export gives its headlines once, newest first, and never repeats the token', () => {
  const csv = [
    'Title,Source,Date,Time,Url,Category,Ticker',
    'Older,Wire,2026-03-05,09:00,https://news.example/1,Market,',
    'Newer,Wire,2026-03-05,10:30,https://news.example/1,Stock,"aapl, MSFT"',
    'Day only,Wire,2026-03-05,,https://news.example/2?token=x,Market,',
    'Tomorrow,Wire,2026-03-06,,https://news.example/3,Market,',
    'Echo,Wire,2026-03-05,09:00,https://news.example/?x=my+secret,Market,',
    'Echo,my secret,2026-03-05,09:00,,Market,',
  ].join('\n');
  const { headlines } = parseFinvizNewsCsv(csv, now, 'my secret');
  expect(headlines).toMatchObject([
    { headline: 'Newer', symbols: ['AAPL', 'MSFT'], time: Date.parse('2026-03-05T10:30-05:00'), ...minute },
    { id: 'https://news.example/?x=my+secret' },
    { headline: 'Day only', id: '["Wire","Day only","2026-03-05"]' },
  ]);
});

/**
 * The id doubles as the headline and no link is set, so two articles with the same id also pass
 * the sameness check in join, which lets knownAt carry over.
 */
const article = (id: string, more: Partial<NewsArticle>): NewsArticle => ({
  id,
  headline: id,
  provider: 'Finviz',
  ...more,
});
const snapshot = (fetchedAt: number, ...headlines: NewsArticle[]): FinvizNewsSnapshot => ({
  source: 'Finviz',
  via: 'public',
  fetchedAt,
  headlines,
});

// The new reading of a knows only the day, which is the same New York day as before, so the
// earlier clock time stays and articleDate goes. knownAt becomes the smaller of 1 and 9. With the
// default limit of a week, the headline of 8 days ago drops out and that of 6 days ago stays.
test('a headline keeps the time and the moment at which it was first known', () => {
  const at = Date.parse('2026-03-04T10:30-05:00');
  const before = snapshot(
    now - day,
    article('a', { time: at, timePrecision: 'minute', knownAt: 1, symbols: ['AAPL'] }),
    article('old', { time: now - 8 * day }),
    article('kept', { time: now - 6 * day }),
  );
  const received = snapshot(
    now,
    article('a', { articleDate: '2026-03-04', timePrecision: 'day', knownAt: 9 }),
  );
  const { headlines } = mergeFinvizNews(before, received);
  expect(headlines.map(({ id }) => id)).toEqual(['a', 'kept']);
  expect(headlines[0]).toEqual(
    article('a', { time: at, timePrecision: 'minute', knownAt: 1, symbols: ['AAPL'] }),
  );
});

// The companies' list is merged as the earlier one, so a keeps the symbol that only they knew.
// With one side absent, the other's headlines come back as they are.
test('the market and the companies give one list', () => {
  const market = snapshot(now, article('a', { time: now - 5 }), article('b', { time: now - 1 }));
  const companies = snapshot(now - 9, article('a', { time: now - 5, symbols: ['AAPL'] }));
  expect(combineFinvizHeadlines(market, companies)).toMatchObject([
    { id: 'b' },
    { id: 'a', symbols: ['AAPL'] },
  ]);
  expect(combineFinvizHeadlines(undefined, companies)).toHaveLength(1);
});

// The readings of 179 and 181 seconds stand on either side of three minutes, where a public
// reading stops counting as verified.
test('the news source says how fresh it is', () => {
  const idle = { state: 'idle' } as const;
  const read = (age: number) =>
    readFinvizNewsStatus({ state: 'available', snapshot: snapshot(now - age) }, idle, 12, undefined, now);
  expect(read(179_000)).toMatchObject({ state: 'verified', label: 'Flux public' });
  expect(read(181_000)).toMatchObject({ state: 'limited', label: 'Cache' });
  expect(readFinvizNewsStatus(idle, idle, 0, undefined, now)).toMatchObject({
    state: 'missing',
    label: 'À charger',
  });

  // Only AAPL has an entry in checked, hence 1 of 2 symbols. The third argument decides between a
  // running collection and a missing permission, and without symbols there is no status at all.
  const companies = { state: 'available', snapshot: { ...snapshot(now), checked: { AAPL: 1 } } } as const;
  expect(companyNewsStatus(['AAPL', 'MSFT'], companies, true, now)?.text).toBe(
    'Sociétés · 1/2 symboles Finviz · collecte en cours',
  );
  expect(companyNewsStatus(['AAPL'], companies, false, now)?.state).toBe('permission');
  expect(companyNewsStatus([], companies, true, now)).toBeUndefined();
});

// The headline itself stays, only its link is left out, though articleLink alone would complete
// the same kind of path. In the load, includePublic is not set, so the export's error reaches the
// caller and no public page is tried.
test('the export takes no relative link, and its time-out is told as a missing feed', async () => {
  const { headlines } = parseFinvizNewsCsv('Title,Date,Url\nUp,2026-03-05 10:00,/news/12/up', now);
  expect(headlines.map(({ link }) => link)).toEqual([undefined]);
  const fetcher = () => Promise.reject(new DOMException('', 'TimeoutError'));
  await expect(loadFinvizNews('abcdef-012345', { fetcher })).rejects.toThrow(
    'Flux des nouvelles Finviz indisponible.',
  );
});
