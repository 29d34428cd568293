/*
 * Checks which publication cards exist, in which phase and in which order, at moments given as
 * offsets from one fixed release time, so that the real clock plays no part.
 */
import { expect, test } from 'vitest';
import type { TimedEvent } from '../calendar-macro/calendar/types';
import { minute } from '../market-time/time/clock';
import { economicChartPublications, publicationCountdown } from './chart-economic-alerts';

const time = Date.parse('2026-03-06T13:30:00Z');
const reminder = (title = 'Nonfarm Payrolls', at = time) => ({
  id: `economic:${JSON.stringify([title, 'USD', at])}`,
  time: at,
  lead: 5,
});
/**
 * Its title differs from the reminder's, so the two meet only if publicationIdentity gives both
 * the same identity.
 */
const event = (more: Partial<TimedEvent> = {}) =>
  ({
    title: 'Non-Farm Employment Change',
    currency: 'USD',
    time,
    source: 'Forex Factory',
    forecast: 0.3,
    unit: '%',
    ...more,
  }) as TimedEvent;
const phases = (events: TimedEvent[], ...minutes: number[]) =>
  minutes.map(at => economicChartPublications([reminder()], events, time + at * minute)[0]?.phase);

test('a card counts down, waits for its result and shows it for a quarter of an hour', () => {
  // A lead of 5 opens the card at −5; without a result it ends at +30, and that end is exclusive.
  expect(phases([event()], -6, -5, 0, 29, 30)).toEqual([
    undefined,
    'scheduled',
    'waiting',
    'waiting',
    undefined,
  ]);
  const late = event({ actual: '0.4 %', actualKnownAt: time + 35 * minute });
  // The waiting card ended at 30. The result would show until 35 + 15 = 50, but the limit of 45
  // minutes comes first.
  expect(phases([late], 34, 35, 44, 45)).toEqual([undefined, 'released', 'released', undefined]);
  expect(phases([event({ cancelled: true })], 0)).toEqual([undefined]);
  const [card] = economicChartPublications([reminder()], [late], time + 36 * minute);
  expect(card).toMatchObject({
    consensus: '0.3 %',
    previous: '—',
    actual: '0.4 %',
    status: 'Résultat publié',
  });
});

test('what comes next stands first; a reminder without an event still shows, a broken one does not', () => {
  const later = reminder('CPI', time + 4 * minute);
  // An id that doesn't parse drops its own reminder, not the others.
  const broken = { ...reminder(), id: 'economic:{' };
  const cards = economicChartPublications([reminder(), later, broken], [], time + minute);
  expect(cards.map(({ title, source }) => [title, source])).toEqual([
    ['CPI', 'Source en attente'],
    ['Nonfarm Payrolls', 'Source en attente'],
  ]);
  // Seconds round up: 59 001 ms counts as 60 s.
  expect([0, 59_001, 61_000].map(publicationCountdown)).toEqual(['0 s', '1 min', '1 min 1 s']);
});
