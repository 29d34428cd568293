/*
 * Checks that a replay's headlines reach back as far as the news tab does, or one day without that
 * tab.
 */
import { expect, test } from 'vitest';
import { hour, minute } from '../../market-time/time/clock';
import type { NewsArticle } from '../../news/types';
import type { Panel } from '../panel';
import { marketEvidence } from './market-evidence';

const now = Date.parse('2026-03-06T15:00Z');
const articles = [1, 20, 100].map(
  (age): NewsArticle => ({
    id: `${age}`,
    headline: `Nvidia raises its forecast ${age}`,
    time: now - age * hour,
    source: 'Wire',
    provider: 'wire',
  }),
);

// The articles are 1, 20 and 100 hours old. One day, 24 hours, holds two of them; seven days, 168
// hours, hold all three.
test.each([
  ['a day until the tab “News” is opened', undefined, 2],
  ['what that tab shows', { minutes: 7 * 1440 }, 3],
])('a replay weighs the news of %s', (_, newsTab, count) => {
  const replayHeadlines = (time: number, minutes = 1440) =>
    articles.filter(article => article.time! >= time - minutes * minute);
  const panel = { replayMarket: {}, newsTab, news: { replayHeadlines } } as unknown as Panel;
  expect(marketEvidence(panel, now).headlines).toHaveLength(count);
});
