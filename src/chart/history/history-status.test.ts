/*
 * Checks the French status sentences word for word, as `historyText` and `depthText` build them
 * from plain facts. `bars` makes daily bars and `text` fills in the facts that a case doesn't care
 * about, so each case names just the source, the visible bars and, if need be, the number wanted.
 * Nothing is loaded or drawn.
 */
import { expect, test } from 'vitest';
import { globexBounds } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ChartSource } from '../chart-source';
import { depthText, historyText } from './history-status';

/**
 * Noon in New York lies inside the session of its date, so each bar gets the start of that session
 * as its time. `fields` comes last and may override any of the values.
 */
const bars = (dates: string[], fields: Partial<Bar> = {}): Bar[] =>
  dates.map(date => ({
    time: globexBounds(Date.parse(`${date}T12:00-05:00`)).start,
    o: 1,
    h: 1,
    l: 1,
    c: 1,
    ...fields,
  }));
const week = ['2026-02-09', '2026-02-10', '2026-02-11'];
const text = (source: Partial<ChartSource>, visible: Bar[] = [], wanted = 3) =>
  historyText({
    source: { closed: [], revision: 0, ...source },
    visible,
    wanted,
    loaded: 20_421,
    contractName: 'MNQH6',
    feed: 'Rithmic',
    bounds: bar => globexBounds(bar.time),
  });

// An empty archive still counts as loaded, and the number comes from `loaded`, not from its
// length. The pattern takes any kind of space between the thousands.
test('the status tells how the history was loaded', () => {
  expect(text({})).toBe('');
  expect(text({ chartArchiveLoading: true })).toBe('Chargement de l’historique…');
  expect(text({ chartArchiveError: true })).toBe('Historique indisponible. Réessaie.');
  expect(text({ chartArchive: [] })).toMatch(/^20\s421 bougies chargées$/);
  const source = { closed: [], revision: 0 };
  expect(depthText({ source: { ...source, brokerOlderHistory: { complete: true } }, feed: 'IBKR' })).toBe(
    'Début de l’historique IBKR accessible pour cet instrument.',
  );
});

test('daily bars are counted by provider, and what is missing is said', () => {
  const archive = bars(week.slice(0, 1), { fallbackSource: 'Archive NQ', continuous: true });
  const history = { rithmicDailyArchive: { bars: archive }, brokerDailyHistory: { short: true } };
  const own = bars(week.slice(1));
  // Three of three bars are there, so the `short` flag stays unmentioned although it is set.
  expect(text(history, [...archive, ...own])).toBe(
    'MNQH6 · 3 / 3 bougies Daily · 2 Rithmic + 1 Archive NQ · 1 en continu',
  );
  // Without the bar of 10 February, the one of the 11th starts more than the usual break after the
  // archive's last bar ends: that is the gap. With 2 of 3 bars the short history is now told, too.
  expect(text(history, [...archive, ...own.slice(1)])).toBe(
    'MNQH6 · 2 / 3 bougies Daily · 1 Rithmic + 1 Archive NQ · 1 en continu · Intervalle sans données entre l’archive NQ et Rithmic · Historique reçu incomplet pour MNQH6.',
  );
  // No bar has a `fallbackSource`, so the feed is named alone, without counts.
  expect(text({ brokerDailyHistory: { pending: true } }, own)).toBe(
    'MNQH6 · 2 / 3 bougies Daily · Rithmic · Chargement de l’historique Rithmic…',
  );
});
