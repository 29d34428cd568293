/*
 * Pins down how headlines are read, rated, merged and ordered, using a fixed clock so that ages
 * and scores come out exact. Most cases pass through the public functions with small articles
 * whose headline is also their id. The expected numbers depend on the built-in index weights, so a
 * change to the roster can move them.
 */
import { describe, expect, test } from 'vitest';
import { hour } from '../../market-time/time/clock';
import { parseAnalystAction } from '../article/analyst';
import { compareNewsPublication, publishedAge } from '../article/order';
import { headlineMarketTone } from '../article/tone';
import { earningsIndex, nasdaqNewsMatches } from '../nasdaq-scope';
import type { NewsArticle } from '../types';
import { newsImportance } from './importance';
import { rankIbkrHeadlines } from './rank';

/**
 * 15:00 in New York on a Friday, so the New York and UTC dates agree.
 */
const now = Date.parse('2026-03-06T20:00:00Z');
const article = (headline: string, more?: Partial<NewsArticle>): NewsArticle => ({
  id: headline,
  headline,
  provider: 'Wire',
  time: now,
  ...more,
});
/**
 * The time inherited from `article` stays in place on purpose: ranking and ordering must go by the
 * day and ignore it.
 */
const dated = (articleDate: string) => article(articleDate, { timePrecision: 'day', articleDate });
const rankOne = (headline: string, more?: Partial<NewsArticle>) =>
  rankIbkrHeadlines([article(headline, more)], now)[0];

// The third entry holds the symbols that the source supplied. They are checked as well: " nvda" is
// accepted as NVDA, while IBM is dropped, and a plain word such as "booking" names no company.
test.each<[string, string[], string[]?]>([
  ['Alphabet class A shares split', ['GOOGL']],
  ['Google opens an office', ['GOOG', 'GOOGL']],
  ['$goog in demand', ['GOOG'], ['GOOG', 'GOOGL']],
  ['COST of living', []],
  ['COST shares wanted, and (AMD) too', ['AMD', 'COST']],
  ['A meta-analysis of Costco', ['COST', 'NVDA'], [' nvda', 'IBM']],
  ['Fed strategy unchanged, booking a pause', []],
  ['Apple beats estimates on AI strategy', ['AAPL']],
  ['MicroStrategy and Booking Holdings meet', ['MSTR', 'BKNG']],
])('the companies of "%s"', (headline, symbols, supplied) => {
  expect(rankOne(headline, { symbols: supplied }).symbols).toEqual(symbols);
});

// Undefined means that no market move was read, whereas neutral means that moves were found which
// cancel each other or disagree.
test.each([
  ['Nasdaq futures rise as Dow falls', 'bull'],
  ['Nasdaq rises early, Nasdaq falls later', 'neutral'],
  ['Dow falls while S&P 500 rises', 'neutral'],
  ['Stocks erase early losses', 'bull'],
  ['Nasdaq gives up gains', 'bear'],
  ['Nasdaq 100 enters correction territory', 'bear'],
  ['U.S. stock futures edge higher', 'bull'],
  ['Nasdaq gains evaporate', undefined],
  ['Nasdaq-100 futures sharply higher', undefined],
])('the market move of "%s"', (headline, tone) => expect(headlineMarketTone(headline)).toBe(tone));

test.each([
  [
    'Goldman Sachs upgrades Apple to Strong Buy from Neutral',
    { action: 'upgrade', toRating: 'Strong Buy', direction: 1 },
  ],
  [
    'Morgan Stanley raises Nvidia price target to $1,250 from $220',
    { action: 'target', target: 1250, direction: 1 },
  ],
  [
    'BofA downgrades Tesla, raises price target to $300 from $250',
    { firmKey: 'bankofamerica', direction: 0 },
  ],
  ['Citi reiterates Buy on Microsoft', { action: 'maintain', firmKey: 'citi', direction: 0 }],
  ['UBS may downgrade Apple', undefined],
  ['Goldman Sachs raises Apple price target, lifts estimates', undefined],
  ['Apple upgrades its phone', undefined],
])('the analyst of "%s"', (headline, action) => {
  // Compares only the listed fields; where the table has undefined, the parser must return
  // undefined too.
  expect(parseAnalystAction({ headline })).toEqual(action && expect.objectContaining(action));
});

describe('the ranking', () => {
  const eodhd = { sourceKind: 'eodhd-news', sentimentPolarity: 0.8 } as const;
  // The last number is the importance. Apple weighs 13.05 %, and 2.5 × 13.05 = 32.6 is capped at
  // 30, so the 52 of the first row is 22 points for its content plus 30 for its weight.
  test.each<[string, Partial<NewsArticle>, string[], string, number]>([
    ['Apple beats earnings estimates', {}, ['equity', 'earnings'], 'bull', 52],
    ['Apple beats estimates, cuts guidance', {}, ['equity', 'earnings'], 'neutral', 42],
    ['Korvane imposes new tariffs', {}, ['macro', 'korvane'], 'bear', 50],
    ['Les marchés européens hésitent', {}, ['europe'], 'neutral', 20],
    ['Apple opens a shop', eodhd, ['equity'], 'bull', 40],
    ['Apple and inflation', eodhd, ['equity', 'macro'], 'neutral', 58],
    ['A fine day (NASDAQ:XYZ)', {}, ['other'], 'neutral', 0],
  ])('weighs "%s"', (headline, more, categories, tone, importance) => {
    // The articles are dated `now`, so the recency part of the score is at its full 14.
    expect(rankOne(headline, more)).toMatchObject({ categories, tone, importance, score: importance + 14 });
  });

  // Tries both sides of each limit: 59 seconds ahead passes and 61 doesn't, 36 hours back passes
  // and 37 doesn't. Of the bare dates only yesterday's remains, as 4 March is too old and 7 March
  // lies ahead. That row loses its time and gets no recency points.
  test('keeps what is recent, and invents no time for a date', () => {
    const rows = [
      ...[59_000, 61_000, -36 * hour, -37 * hour].map(lead =>
        article(`at ${lead / 1000}`, { time: now + lead }),
      ),
      ...['2026-03-04', '2026-03-05', '2026-03-07'].map(dated),
      article('Withdrawn', { withdrawn: true }),
      article('Gardening', { indexedBy: 'Google Actualités' }),
    ];
    expect(rankIbkrHeadlines(rows, now).map(({ headline, time }) => [headline, time])).toEqual([
      ['at 59', now + 59_000],
      ['at -129600', now - 36 * hour],
      ['2026-03-05', undefined],
    ]);
  });

  // The three headlines differ only in case and punctuation, so they share one key. With equal
  // scores the licensed copy wins; the official one wins by its source although it is an hour
  // older and scores less for recency.
  test('keeps the best copy of a story with the companies of all, and leaves the copies as they are', () => {
    const open = article('Fed holds!', { public: true, symbols: ['XEL'] });
    const paid = article('FED HOLDS', { licensed: true, symbols: ['XEL'] });
    const official = article('Fed holds', { provider: 'FXMacroData', time: now - hour, symbols: ['AEP'] });
    expect(rankIbkrHeadlines([open, paid], now)).toMatchObject([{ licensed: true }]);
    expect(rankIbkrHeadlines([official, open], now)).toMatchObject([
      { provider: 'FXMacroData', symbols: ['AEP', 'XEL'] },
    ]);
    // Ranks the same article again after a merge. XEL would show up here if the merge had added to
    // a list that belongs to the article or its analysis.
    expect(rankIbkrHeadlines([official], now)[0].symbols).toEqual(['AEP']);
  });
});

// A day's undated item follows its timed ones but precedes the day before. 30 February doesn't
// exist and comes last.
test('news are ordered by day, the timed ones of a day first', () => {
  const rows = [
    dated('2026-02-30'),
    article('eve', { time: now - 24 * hour }),
    dated('2026-03-06'),
    article('now'),
  ];
  expect(rows.sort(compareNewsPublication).map(({ id }) => id)).toEqual([
    'now',
    '2026-03-06',
    'eve',
    '2026-02-30',
  ]);
  // A time slightly ahead reads as just now, and 3.9 hours are rounded down to 3. The pattern
  // takes `\s` because the space may be a non-breaking one.
  expect(publishedAge(now, now + 9000)).toBe('à l’instant');
  expect(publishedAge(now, now - 3.9 * hour)).toMatch(/il y a 3\sh/);
});

// "Fed rate decision due" stays at 1 star because nothing marks it as macro, while the currency
// alone does so for ZEW. AAPL weighs more than 5 %, hence 4 stars, and 5 with results.
test.each([
  [{}, 1],
  [{ importance: 20.5 }, 2],
  [{ importance: 150 }, 5],
  [{ headline: 'CPI rises 0.3%' }, 5],
  [{ headline: 'Fed rate decision due' }, 1],
  [{ title: 'ZEW', currency: 'EUR', impact: 'High' }, 4],
  [{ symbols: ['AAPL'] }, 4],
  [{ symbol: 'AAPL', kind: 'earnings' }, 5],
])('%o has %i stars', (item, stars) => expect(newsImportance(item).stars).toBe(stars));

// Alphabet adds up to 20 + 20 = 40 and leads, so XEL gets 0.5 + 0.5 × √(10 / 40) = 0.75. A weight
// of 150 is out of range and gives way to the built-in 13.05. NEW stays out because five observed
// weights are too few to stand for the whole index.
test('observed weights rank the issuers, with Alphabet as one', () => {
  const weights = new Map(Object.entries({ GOOG: 20, GOOGL: 20, XEL: 10, AAPL: 150, NEW: 50 }));
  const index = earningsIndex(weights);
  expect(index.get('GOOGL')).toMatchObject({ exposure: 40, rank: 1, scale: 1 });
  expect(index.get('XEL')?.scale).toBe(0.75);
  expect(index.get('AAPL')?.exposure).toBe(13.05);
  expect(index.has('NEW')).toBe(false);
  const row = { headline: '', symbols: ['XEL'] };
  expect([weights, undefined].map(some => nasdaqNewsMatches('ndx-top10', some)(row))).toEqual([true, false]);
});
