/*
 * Checks the hub with its readers, the source filter and the status labels. The hub tests publish
 * into a real hub and look at what comes out, by object identity where an unchanged list must stay
 * the same.
 */
import { expect, test, vi } from 'vitest';
import { now, story } from '../model/news.fixture';
import { withSource } from './filters';
import { createNewsHub } from './hub';
import { createNewsReaders } from './reading';
import { sourceStatuses } from './source-statuses';

// Finviz has to be filtered out before ranking: ranking keeps one copy of the story, here
// Finviz's, so a later filter would leave the bias with none.
test('a copy from Finviz never displaces the one that the bias weighs', () => {
  const hub = createNewsHub(() => {});
  hub.publish('relay', [story('Nasdaq falls', 30, { provider: 'BZ' })]);
  hub.publish('extra', [story('Nasdaq falls', 1, { provider: 'Finviz' })]);
  expect([hub.ranked(now), hub.rankedForBias(now)]).toMatchObject([
    [{ provider: 'Finviz' }],
    [{ provider: 'BZ' }],
  ]);
});

test('the same articles again change nothing, and switched-off analysts have no tone', () => {
  const changed = vi.fn();
  const hub = createNewsHub(changed);
  const corporate = { rows: () => [], evidence: () => [], markers: () => [], analystEnabled: () => true };
  const { read } = createNewsReaders(hub, {
    corporate: () => corporate,
    providers: () => ({}),
    sentiment: () => undefined,
  });
  const upgrade = story('Nvidia upgraded to Buy from Hold', 1);
  hub.publish('public', [upgrade]);
  const { headlines } = read(now);
  // A new array holding the same article must neither replace the list nor call changed. Both
  // reads have to fall in one minute, because the minute is part of the memo's key.
  hub.publish('public', [upgrade]);
  expect(read(now + 1000).headlines).toBe(headlines);
  expect(changed).toHaveBeenCalledOnce();
  corporate.analystEnabled = () => false;
  // The first list still says bull, because switching analysts off copies the rows instead of
  // changing them.
  expect([headlines, read(now).headlines]).toMatchObject([
    [{ tone: 'bull' }],
    [{ tone: 'neutral', analystBiasEnabled: false }],
  ]);
});

test('the social posts borrow the category and give it back', () => {
  const borrowed = withSource({ category: 'ndx-top10', source: '' }, 'Aldvik Korvane · Truth Social');
  expect([borrowed.category, withSource(borrowed, '').category]).toEqual(['korvane', 'ndx-top10']);
});

test.each([
  [100, 'REST actif'],
  [121, 'REST / cache'],
])('EODHD heard of %i s ago is "%s"', (seconds, label) => {
  const eodhd = {
    enabled: true,
    newsChosen: true,
    message: '',
    intervalSeconds: 30,
    news: { state: 'verified', receivedAt: now - seconds * 1000 },
  };
  expect(sourceStatuses({ eodhd }, now)[3].label).toBe(label);
});
