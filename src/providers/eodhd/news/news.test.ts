/*
 * Checks how EODHD news and sentiments are parsed, how news requests are paged and retried, and
 * how the journal archive collects its articles. The parsers and the planner get the time as an
 * argument, while the archive is given no clock and its tests advance the fake timers before they
 * read a result. `archiveOf` keeps the entries in a map and lets its caller supply the answers, be
 * they articles, delays or a quota error.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import { eodhdSentimentLabel } from '../../../news/article/sentiment-label';
import { ndxNewsWeights } from '../../../news/nasdaq-scope';
import { ServiceError } from '../../../shell/net/service-error';
import { createEodhdJournalArchive, type EodhdArchiveOptions } from './archive';
import { readArchiveEntry } from './archive-reading';
import type { EodhdArchiveEntry } from './archive-store';
import { parseEodhdNews } from './articles';
import { createEodhdCompanyNews } from './company-news';
import { parseEodhdSentiments } from './sentiment';

const now = Date.parse('2026-03-06T15:00:00Z');

beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => vi.useRealTimers());

test('a bad row costs only itself', () => {
  const rows = [
    {
      title: ' Timed  one',
      date: '2026-03-06T09:00:00-0500',
      symbols: ['aapl.us', 'AAPL.US', 'AMD'],
      tags: ['Central Banks', 3],
    },
    {
      title: 'Dated',
      date: '2026-03-06',
      link: 'https://news.example/a?api_key=1',
      sentiment: { polarity: 2 },
    },
    { title: 'No zone', date: '2026-03-06 14:00:00' },
    { title: 'Ahead', date: '2026-03-06T15:00:01Z' },
    null,
  ];
  // 09:00 at -0500 is 14:00 UTC, an hour before now; both spellings of AAPL count once and the
  // symbol of the query joins them. The link with a key is dropped, and a polarity of 2 lies
  // outside -1 to 1. A time without zone, one a second ahead and a null give no article.
  const [timed, dated, ...rest] = parseEodhdNews(rows, now, { symbol: 'NVDA' });
  expect(timed).toMatchObject({
    headline: 'Timed one',
    time: now - 60 * minute,
    symbols: ['AAPL', 'NVDA'],
    publicCategory: 'macro',
  });
  expect(dated).toMatchObject({ id: 'Dated', timePrecision: 'day' });
  expect([dated.link, dated.sentimentPolarity, rest]).toEqual([undefined, undefined, []]);
});

test('the sentiment is that of the latest day, weighted like the index', () => {
  const day = (date: string, normalized: number, count = 1) => ({ date, normalized, count });
  const payload = {
    'A.US': [day('2026-03-05', 1)],
    'b.us': [day('2026-03-05', -1), day('2026-03-06', 1, 0)],
    'C.US': [day('2026-03-04', 1)],
  };
  // The row of 6 March has a count of 0, so 5 March is the latest usable day and C has no entry on
  // it. A and B give (3 × 1 + 1 × -1) / 4 = 0.5, over a weight of 4 out of 8.
  const snapshot = parseEodhdSentiments(payload, now, new Map(Object.entries({ A: 3, B: 1, C: 4 })));
  expect(eodhdSentimentLabel(snapshot, now)).toMatch(
    /2026-03-05 · positif \+0,50 .* couverture 50 % \(2\/3 titres\)/,
  );
});

test('a scan pages on, retries after a quota, and then reads only recent news', () => {
  const planner = createEodhdCompanyNews();
  const scope = { scope: 'ndx-top10', minutes: 7 * 1440 };
  const take = (seconds: number) => planner.take(scope, ndxNewsWeights, now + seconds * 1000);
  const [full, refused, ...others] = take(0);
  planner.complete(full, 100);
  planner.complete(refused, 0, new ServiceError('quota', ''));
  // Four seconds after the quota nothing is due; from the fifth on, the refused request comes back
  // first and the second page of the full answer last.
  expect(take(4)).toEqual([]);
  const later = [...take(5), ...take(10)];
  expect(later[0].params).toEqual(refused.params);
  expect(later.at(-1)?.params).toEqual({ ...full.params, offset: 100 });
  for (const target of [...others, ...later]) planner.complete(target, 3);
  expect(planner.coverage(scope, true)?.label).toMatch(/^EODHD · (\d+)\/\1 symboles$/);
  expect([full.maxAgeDays, take(299), take(300)[0].maxAgeDays]).toEqual([7, [], 1.5]);
});

function archiveOf(json: EodhdArchiveOptions['json']) {
  const stored = new Map<string, EodhdArchiveEntry>();
  const storage = {
    read: async (symbols: readonly string[]) => symbols.flatMap(symbol => stored.get(symbol) ?? []),
    write: async (entry: EodhdArchiveEntry) => void stored.set(entry.symbol, entry),
  };
  const archive = createEodhdJournalArchive({
    json,
    storage,
    permit: async () => true,
    universe: ['AAPL', 'AMD'],
  });
  async function load(days: number): Promise<string> {
    await archive.start(days);
    // Fake time moves only when told to; the async advance also lets promises settle between
    // timers.
    await vi.advanceTimersByTimeAsync(2000);
    return archive.status().message;
  }
  return { archive, stored, load };
}

test('a short window spares fresh entries and keeps the year that was loaded', async () => {
  const json = vi.fn<EodhdArchiveOptions['json']>(async (_, { s, from }) =>
    ['2025-06-02', '2026-03-05'].filter(date => date >= from).map(date => ({ title: `${s} ${date}`, date })),
  );
  const { archive, stored, load } = archiveOf(json);
  expect(await load(400)).toBe('Historique terminé · 2/2 titres · 0 réponse(s) partielle(s)');
  await load(7);
  expect(json).toHaveBeenCalledTimes(2);
  // The second load found both entries fresh, hence still two calls; half an hour later each
  // symbol is asked again. That answer lacks the article of June 2025, which must stay in the
  // entry: 2 symbols × 2 articles.
  vi.advanceTimersByTime(30 * minute);
  await load(7);
  expect(json).toHaveBeenCalledTimes(4);
  expect([archive.read().length, stored.get('AMD')?.news.length]).toEqual([4, 2]);
});

test('a quota stops the collection and blocks the next; a pause drops the answer under way', async () => {
  const { archive, stored, load } = archiveOf(async (_, { s }) => {
    // The delay keeps a request under way when `pause` is called, so that its answer comes too
    // late to be stored.
    await new Promise(resolve => setTimeout(resolve, 100));
    if (s === 'AMD.US') throw new ServiceError('quota', '');
    return [];
  });
  await archive.start(7);
  archive.pause();
  await vi.advanceTimersByTimeAsync(5000);
  expect(stored.size).toBe(0);
  expect(await load(7)).toContain('quota EODHD atteint');
  expect(archive.status()).toMatchObject({ running: false, done: 1, pending: 1, loaded: 1 });
  expect(await load(7)).toContain('attends la reprise');
});

test('a window with too many articles is read in halves, down to the day', async () => {
  const windows = new Set<string>();
  async function ask({ from, to }: Record<string, string>) {
    windows.add(`${from.slice(8)}-${to.slice(8)}`);
    // A window that ends on 6 March comes back full: 4 to 6 is split into 4 to 5 and 6 to 6, and a
    // single day cannot be split again, which leaves the entry incomplete.
    return to === '2026-03-06' ? Array(1000).fill(null) : [];
  }
  expect((await readArchiveEntry('AAPL', 2, ask, Date.now)).complete).toBe(false);
  expect([...windows]).toEqual(['04-06', '04-05', '06-06']);
});
