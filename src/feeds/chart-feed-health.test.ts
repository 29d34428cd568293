/*
 * Checks the verdict and the sentence of `chartFeedHealth` by breaking one sound market in a
 * single respect per row. The clock is fixed, so that the ages are exact.
 */
import { expect, test } from 'vitest';
import { chartFeedHealth } from './chart-feed-health';
import { createLiveState } from './market-state';
import type { FeedKey, LiveMarketState } from './types';

const now = 1_000_000;
/**
 * Passes each limit: connected 5 s ago (at least 3 s), answered 0.3 s ago (at most 30 s), last
 * price 1 s old (at most 15 s).
 */
const sound: Partial<LiveMarketState> = {
  feedConnected: true,
  feedReady: true,
  feedConnectedAt: now - 5000,
  feedCheckedAt: now - 300,
  last: { price: 1, time: now - 1000 },
};

test.each<[FeedKey, FeedKey, Partial<LiveMarketState>, string, string]>([
  ['ibkr', 'ibkr', {}, 'stable', 'Transactions récentes reçues du fournisseur.'],
  ['ibkr', 'zirivez', { feedMessage: 'x' }, 'disconnected', 'x'],
  [
    'zirivez',
    'zirivez',
    { feedConnectedAt: now - 2000 },
    'unstable',
    'Vérification de la stabilité de la connexion…',
  ],
  [
    'zirivez',
    'zirivez',
    { feedCheckedAt: undefined },
    'stable',
    'Transactions récentes reçues du fournisseur.',
  ],
  [
    'ibkr',
    'ibkr',
    { feedCheckedAt: now - 31_000, feedDegraded: true, feedMessage: 'x' },
    'unstable',
    'Le relais ne répond plus régulièrement.',
  ],
  ['rithmic', 'rithmic', { feedDegraded: true, feedMessage: 'x' }, 'unstable', 'x'],
  [
    'rithmic',
    'rithmic',
    { last: { price: 1, time: now + 16_000 } },
    'unstable',
    'Connexion établie, mais aucune cotation récente : marché fermé, données retardées ou flux inactif.',
  ],
])('%s over a market of %s with %o is %s', (provider, feed, change, state, detail) => {
  // The row's change comes last and wins. `Object.assign` copies undefined values too, which is
  // how a row takes `feedCheckedAt` away.
  const market = Object.assign(createLiveState(feed), sound, change);
  expect(chartFeedHealth({ provider, market, now })).toMatchObject({ state, detail });
});
