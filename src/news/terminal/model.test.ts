/*
 * Checks the terminal's model on one small set of news: a relay story, two publishers' stories, an
 * economic release and an insider purchase. Each case passes settings and compares the rows,
 * counts or options that come back. The ages in minutes are chosen so that the order of the rows
 * is known.
 */
import { expect, test } from 'vitest';
import { ago, hotPrices, now, story } from '../model/news.fixture';
import type { InsiderTransaction } from '../types';
import { buildNewsTerminal } from './model';
import { newsTerminalSettings } from './settings';

/**
 * It has no publicationDate, so its time is only when it was first seen; the short windows leave
 * it out.
 */
const purchase = {
  id: '1',
  symbol: 'AAPL',
  label: 'Achat déclaré',
  executive: 'Doe',
  direction: 1,
  firstSeen: ago(2),
} as InsiderTransaction;
const context = {
  providers: { BZ: 'Benzinga' },
  economy: [hotPrices(5)],
  insiderRows: [purchase],
  newsHeadlines: [
    story('Nvidia earnings beat estimates', 3, { provider: 'BZ', public: false, sourceKind: 'ibkr-news' }),
    story('Un été pluvieux', 4, { provider: 'AFP' }),
    story('Nasdaq falls', 6, { provider: 'Finviz', publisherName: 'Daily' }),
  ],
};
const firstWords = (settings: object) =>
  buildNewsTerminal(context, settings, now).rows.map(({ headline }) => headline.split(' ')[0]);

// AAPL comes last over 24h although it is the newest at two minutes, because rows with a
// collection time sort after those with a publication time.
test.each([
  [{}, ['Nvidia', 'Un', 'USD', 'Nasdaq']],
  [{ period: '24h' }, ['Nvidia', 'Un', 'USD', 'Nasdaq', 'AAPL']],
  [{ period: '24h', tone: 'bull' }, ['Nvidia', 'AAPL']],
  [{ source: 'benzinga' }, ['Nvidia']],
  [{ source: 'ibkr' }, ['Nvidia']],
  [{ source: 'ibkr:AFP' }, []],
  [{ source: 'other' }, ['Un', 'USD']],
  [{ query: 'ÉTE' }, ['Un']],
  [{ query: 'daily via finviz' }, ['Nasdaq']],
  [{ category: 'ndx' }, ['Nvidia', 'Nasdaq']],
  [{ category: 'earnings' }, ['Nvidia']],
])('%j lists %j', (settings, expected) => {
  expect(firstWords(settings)).toEqual(expected);
});

// All stays at 4 under macro, and the purchase is counted as excluded rather than as insider.
test('it counts before the category is chosen, and keeps a source without rows on offer', () => {
  const { counts, excludedUnstamped } = buildNewsTerminal(context, { category: 'macro' }, now);
  expect({ ...counts, excludedUnstamped }).toMatchObject({
    all: 4,
    'ndx-top10': 1,
    insider: 0,
    excludedUnstamped: 1,
  });
  expect(buildNewsTerminal(context, { source: 'publisher:Gone' }, now).sourceOptions.at(-1)).toEqual([
    'publisher:Gone',
    'Gone',
  ]);
});

test('a replay shows its own rows at its own time', () => {
  // At 3.5 minutes ago the story of 3 minutes ago is still to come, so Nvidia is missing.
  const replay = { ...context, replay: true, now: ago(3.5), replayHeadlines: context.newsHeadlines };
  expect(buildNewsTerminal(replay, { period: '24h' }, now).rows.map(({ provider }) => provider)).toEqual([
    'AFP',
    'Finviz',
  ]);
});

test('choices that are not on offer take their defaults', () => {
  // The text 50 becomes the number 50, and 201 characters are one more than a source may have.
  expect(newsTerminalSettings({ period: '3h', limit: '50', source: 'x'.repeat(201) })).toMatchObject({
    period: '15m',
    limit: 50,
    source: 'all',
  });
});
