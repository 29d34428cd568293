/*
 * Pins down which single message the feed status gives when several things could be said, and when
 * it gives none. Each case starts from a fresh live state with a contract and changes only what
 * matters to it, against a fixed clock.
 */
import { expect, test } from 'vitest';
import { createBarSeries, createLiveState } from '../feeds/market-state';
import type { FeedKey, LiveMarketState, LiveSeries } from '../feeds/types';
import { feedStatus } from './feed-status';

const now = Date.parse('2026-03-05T10:00-05:00');
const contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
const price = { price: 1, time: now };
const bars = { closed: [{ time: now, o: 1, h: 1, l: 1, c: 1 }] };
/**
 * `market` overrides the state, `shown` the displayed series and `more` the remaining options; the
 * result is the bare message, or undefined when there is nothing to say.
 */
const status = (
  market: Partial<LiveMarketState>,
  shown: Partial<LiveSeries>,
  more = {},
  feed: FeedKey = 'zirivez',
) =>
  feedStatus(
    { ...createLiveState(feed), contract, ...market },
    { now, shown: { ...createBarSeries(), ...shown }, ...more },
  )?.message;

test('the first thing that is wrong is said', () => {
  expect(status({ historyLimited: true }, {})).toContain('Limite VevozudU');
  // Status 429 reads like the limit flag above; an error without it is reported as missing
  // history.
  expect(status({}, { error: true, errorStatus: 429 })).toContain('Limite VevozudU');
  expect(status({}, { error: true })).toContain('Historique VevozudU indisponible');
  expect(status({ historyLoaded: true }, {})).toContain('Aucune bougie reçue');
  expect(status({}, {})).toBe('Chargement de l’historique VevozudU…');
  expect(status({}, bars)).toBeUndefined();
  expect(status({}, bars, { price })).toContain('connexion au flux en cours');
  expect(status({ feedReady: true }, bars)).toBe('Flux connecté · en attente de données');
  const lastAt = (age: number) => status({ feedReady: true, last: { price: 1, time: now - age } }, bars);
  // The limit is inclusive: a price 90,000 ms old still counts as fresh, one millisecond more does
  // not.
  expect(lastAt(90_000)).toBe('Flux connecté');
  expect(lastAt(90_001)).toContain('en attente d’une nouvelle cotation');
  const led = (...leads: number[]) =>
    status({ feedReady: true, last: price, clockReadings: { second: 0, leads } }, bars);
  // Positive leads mean that the device's clock is behind, negative ones that the feed is. One
  // stray reading must not move the figure: 3,600,000 beside four near 20,000 still gives 20 s.
  expect(led(20_000, 20_100, 19_900, 20_000, 3_600_000)).toMatch(/appareil en retard de 20 s$/);
  expect(led(-31_000, -30_000, -30_200, -90_000, -30_100)).toMatch(/^Flux en retard de 30 s/);
  // A backlog that has been caught up with.
  expect(led(-50_000, -40_000, -30_000, -20_000, -80)).toBe('Flux connecté');
  // The same bars and price gave a connection message above; without a contract there is none.
  expect(status({ contract: undefined }, bars, { price })).toBeUndefined();
});

test('a relay says its own words', () => {
  expect(status({}, {}, {}, 'ibkr')).toBe('IBKR · MNQH6 · En attente de l’historique du relais.');
  expect(status({ feedMessage: 'Relais arrêté.' }, bars, {}, 'rithmic')).toBe(
    'Rithmic · MNQH6 · Relais arrêté.',
  );
  expect(status({ feedMessage: 'x' }, bars, { equityClosed: true }, 'ibkr')).toContain('Séance NY fermée');
});
