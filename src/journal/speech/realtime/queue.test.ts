/*
 * Checks what is said of a publication, which calendar entries interrupt, and in what order the
 * queue gives news, bias and signals. Time is always passed in as a number, so the limits of the
 * queue are tested to the millisecond without waiting or fake timers. The two queue tests each
 * create their own queue, as it remembers what it has said.
 */
import { expect, test } from 'vitest';
import type { PublishedNews } from '../types';
import { importantLivePublication, newsCall } from './news';
import { createRealtimeVoiceCalls } from './queue';

const now = Date.parse('2026-03-06T08:30:05-05:00');
/**
 * Five seconds old at `now`, well within the life of a publication.
 */
const row = { time: now - 5000, stars: 5, source: 'Calendrier' };
const release = { ...row, kind: 'macro', identity: 'cpi', title: 'CPI m/m' } as const;
const headline = (title: string): PublishedNews => ({ ...row, kind: 'headline', title });

// The unit is added only where it is missing: "0.4" becomes "0.4 %", while "0.3%" stays. The long
// headline has 207 characters; the cut at 200 falls inside "coupure", so that piece goes too, and
// the ellipsis replaces the full stop.
test.each<[string, PublishedNews, string | undefined]>([
  [
    'a result with its consensus',
    { ...release, currency: 'USD', actual: '0.4', forecast: '0.3%', unit: '%' },
    'Publication économique. USD, CPI m/m. Résultat 0.4 %, consensus 0.3%.',
  ],
  ['a result alone', { ...release, actual: '0.4%' }, 'Publication économique. CPI m/m. Résultat 0.4%.'],
  ['no result yet', { ...release, forecast: '0.3%' }, undefined],
  [
    'a company',
    { ...row, kind: 'earnings', symbol: 'QVTX', actual: 1.2, consensus: 1 },
    'Résultats publiés. QVTX. Bénéfice par action 1.2, consensus 1.',
  ],
  ['a headline', headline('La Fed baisse ses taux'), 'Nouvelle importante. La Fed baisse ses taux.'],
  ['a muted topic', headline('US Dollar Index slips'), undefined],
  [
    'a long headline',
    headline(`${'mot '.repeat(49)}coupure ici`),
    `Nouvelle importante. ${'mot '.repeat(49).trim()}…`,
  ],
])('says %s', (_, news, text) => {
  expect(newsCall(news)?.text).toBe(text);
});

test('only major or important publications interrupt', () => {
  // `more` is spread last, so a case can override the two stars that alone are too few.
  const isImportant = (title: string, more = {}) => importantLivePublication({ title, stars: 2, ...more });
  expect(isImportant('Non-Farm Employment Change')).toBe(true);
  expect(isImportant('Building Permits', { stars: 4 })).toBe(true);
  expect(isImportant('Building Permits')).toBe(false);
  expect(isImportant('Core CPI', { cancelled: true })).toBe(false);
  expect(isImportant('Specie Price')).toBe(false);
});

test('the more important publication comes first, each once and only while it is new', () => {
  const calls = createRealtimeVoiceCalls();
  const minor = { ...headline('Un titre'), stars: 4, time: now - 20_000 };
  // Exactly at the limit of 120,000 ms, which already counts as too old.
  const old = { ...headline('Ancien'), time: now - 120_000 };
  const news = [minor, { ...release, actual: '0.4%' }, headline('Autre titre'), old];
  calls.observeNews(news, now);
  const take = (time: number) => calls.nextNews(time)?.id;
  // The release and "Autre titre" tie on stars and time, so the order in which they were queued
  // decides. "Un titre" has four stars and comes last.
  expect([take(now), take(now), take(now), take(now)]).toEqual([
    'macro:cpi',
    'headline:autre titre',
    'headline:un titre',
    undefined,
  ]);
  calls.observeNews(news, now + 1000);
  expect(calls.hasNews(now + 1000)).toBe(false);
});

test('a changed bias must hold, and one that comes back isn’t said again', () => {
  const calls = createRealtimeVoiceCalls();
  // Observes a reading and asks for the next announcement at the same instant.
  const next = (id: string, time: number, signals: string[] = []) => {
    calls.observeMarket({ bias: { id }, signals: signals.map(id => ({ id })) }, now + time);
    return calls.nextTechnical(now + time)?.id;
  };
  expect(next('up', 0)).toBe('up');
  expect(next('down', 1000)).toBeUndefined();
  expect(next('up', 2000)).toBeUndefined();
  // The return to "up" at 2000 ended the first wait, so "down" starts anew at 3000 and the signal
  // goes first. At 5999 it has held 2999 ms, one too few; at 6000 it is due.
  expect(next('down', 3000, ['retest'])).toBe('retest');
  expect(next('down', 5999, ['retest'])).toBeUndefined();
  expect(next('down', 6000, ['retest'])).toBe('down');
});
