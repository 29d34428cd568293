/*
 * Checks the agenda from its inputs to its rows. The replay and ordering tests, and the end of the
 * headline test, go through calendarEvents, which turns raw sources into rows; the rest call the
 * CSV parser, the headline collector and the period helpers directly. One fixed moment serves as
 * event time, replay clock and archive clock, so the expected values can be worked out by hand.
 */
import { expect, test } from 'vitest';
import type { CalendarEvent } from '../types';
import { parseConferenceCsv } from './conferences';
import { calendarEvents, sortCalendarEvents } from './entries';
import { type CalendarNewsRecord, collectCalendarNews } from './news-archive';
import { calendarPeriod, shiftCalendarDate } from './periods';

/**
 * This is 08:30 in New York, five hours behind UTC on that day. The CSV test relies on it:
 * 08:30:15 there must give this moment plus 15 seconds.
 */
const time = Date.parse('2026-03-06T13:30:00Z');

test('in a replay the agenda knows no result and no headline from after its clock', () => {
  const values = { currency: 'USD', impact: 'High', kind: 'High', actual: '3.2%', forecast: '3.0%' };
  // Keeps only what a replay could give away: the bare type of a news row, and for other rows the
  // details up to the consensus.
  const at = (replayTime?: number) =>
    calendarEvents({
      economy: [{ ...values, title: 'CPI', time }] as CalendarEvent[],
      earnings: [
        {
          symbol: 'NVDA',
          date: '2026-03-06',
          dateOnly: true,
          actual: 1.2,
          status: 'Publié',
          resultSource: 'AV',
        },
      ],
      news: [
        { headline: 'L’inflation à 3,2 %', time },
        { headline: 'L’inflation surprend', articleDate: '2026-03-06', timePrecision: 'day' },
      ],
      replayTime,
    }).map(({ type, details }) => (type === 'news' ? type : details?.split(' · Consensus')[0]));
  const toCome = 'Prévu · Horaire non fourni · Résultat : À venir';
  // One millisecond before the release its figure is still to come, and both headlines are left
  // out.
  expect(at(time - 1)).toEqual(['Résultat : À venir', toCome]);
  // An event at exactly the replay clock counts as known. The result and the headline that have
  // only a day stay hidden until that day is over.
  expect(at(time)).toEqual(['Résultat : 3,2%', toCome, 'news']);
  const known = 'Publié · Horaire non fourni · Résultat : 1,2';
  expect(at(time + 24 * 3_600_000)).toEqual(['Résultat : 3,2%', known, 'news', 'news']);
  expect(at()).toEqual(['Résultat : 3,2%', known, 'news', 'news']);
});

test('the agenda gathers all kinds, the most important first', () => {
  const economy = [
    { title: 'CPI', currency: 'USD', impact: 'High', kind: 'High', time },
    { title: 'Discours de la présidente', currency: 'EUR', impact: 'Low', kind: 'Low', time: time - 1 },
    { title: 'Férié', currency: 'JPY', impact: 'Non-Economic', kind: 'Non-Economic', date: '2026-03-06' },
  ] as CalendarEvent[];
  // Five rows survive: the withdrawn headline and the undated event b are dropped, and the second
  // row with id a replaces the first.
  const entries = calendarEvents({
    economy,
    earnings: [{ symbol: 'NVDA', name: 'Nvidia', date: '2026-03-06', dateOnly: true, slot: 'Après clôture' }],
    news: [{ headline: 'Retirée', time, withdrawn: true }],
    corporate: [
      { id: 'a', type: 'dividend', title: 'AAPL · Ex-dividende', date: '2026-03-06', importance: 45 },
      {
        id: 'a',
        type: 'dividend',
        title: 'AAPL',
        date: '2026-03-06',
        importance: 450,
        link: 'javascript:alert(1)',
      },
      { id: 'b', type: 'corporate', title: 'Sans date' },
    ],
  });
  // The importance of 450 is cut to 100. CPI and NVDA tie at 90 on the same day, so the one with a
  // time comes first.
  expect(sortCalendarEvents(entries).map(({ type, title, importance }) => [type, title, importance])).toEqual(
    [
      ['dividend', 'AAPL', 100],
      ['economic', 'CPI', 90],
      ['earnings', 'NVDA · Nvidia', 90],
      ['conference', 'Discours de la présidente', 30],
      ['economic', 'Férié', 0],
    ],
  );
  expect(entries.find(({ id }) => id === 'a')?.link).toBeUndefined();
});

test('conferences are read with their quotes, and one faulty line refuses the file', () => {
  // The byte order mark, mixed line ends, doubled quotes, quoted comma and blank line must leave
  // no trace in the result.
  const [first, second] = parseConferenceCsv(
    '\uFEFFTime,Title,Date,Importance,Symbol\r\n08:30:15,"Appel ""T1"", résultats",2026-03-06,HIGH,nvda\n\n10:00,B,2026-03-06,,',
  );
  expect(first).toMatchObject({
    title: 'Appel "T1", résultats',
    time: time + 15_000,
    importance: 90,
    symbol: 'NVDA',
  });
  expect(second.importance).toBe(60);
  const header = 'title,date,time,importance\n';
  // New York's clocks go back on 2026-11-01, so 01:30 happens twice that day and is refused just
  // like a day that doesn't exist.
  for (const [line, message] of [
    ['A,2026-11-01,01:30,', 'ligne 2 : titre, date ou heure'],
    ['A,2026-02-30,10:00,', 'ligne 2 : titre, date ou heure'],
    ['A,2026-03-06,10:00,150', 'importance entre 0 et 100'],
    ['"A,2026-03-06,10:00,', 'guillemet non fermé'],
  ])
    expect(() => parseConferenceCsv(header + line)).toThrow(message);
  expect(() => parseConferenceCsv('title,date\nA,2026-03-06')).toThrow('Colonnes requises');
});

test('headlines stay for a year, and a later one completes what is known of it', () => {
  const item = (more: Partial<CalendarNewsRecord>): CalendarNewsRecord => ({
    id: '1',
    headline: 'A',
    time,
    ...more,
  });
  const saved = [item({ knownAt: 5, importance: 60 }), item({ id: 'old', time: time - 367 * 86_400_000 })];
  const dated = item({ id: '2', time: undefined, timePrecision: 'day', articleDate: '2026-03-06' });
  // The new record with id 1 brings its headline but inherits knownAt and importance from the
  // saved one. The blank headline has the same id and must not overwrite it.
  const kept = collectCalendarNews(saved, [item({ headline: 'B' }), dated, item({ headline: ' ' })], time);
  expect(kept).toMatchObject([{ headline: 'B', knownAt: 5, importance: 60 }, { articleDate: '2026-03-06' }]);
  const news = collectCalendarNews(
    [],
    [item({ id: 'filing', timeBasis: 'first-seen' }), item({ provider: 'BZ', providerName: 'Benzinga' })],
    time,
  );
  expect(calendarEvents({ news }).map(({ details, source }) => [details, source])).toEqual([
    ['Publication non horodatée · heure de réception', 'Flux connecté'],
    ['Heure de publication fournie par la source', 'Benzinga'],
  ]);
});

test('periods begin on Monday and on the first', () => {
  // 15 June 2025 is a Sunday, the last day of its week. The end is the day after the period, not
  // its last day.
  expect(calendarPeriod('2025-06-15', 'week')).toEqual({ start: '2025-06-09', end: '2025-06-16' });
  expect(calendarPeriod('2025-02-10', 'month')).toEqual({ start: '2025-02-01', end: '2025-03-01' });
  // A shift by months lands on the first, so 31 January can't spill over into March.
  expect(shiftCalendarDate('2025-01-31', 'month', 1)).toBe('2025-02-01');
  expect(() => calendarPeriod('2025-02-30', 'day')).toThrow('Date du calendrier invalide.');
});
