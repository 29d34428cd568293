/*
 * Checks which releases and headlines `journalNews` admits at a fixed `now`, how they are merged,
 * ordered and toned, and when a row expires. The fixture's numbers are minutes before `now`, so
 * the expected times can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { journalEconomicNews } from './economic-news';
import { journalNews, nextExpiry } from './journal-news';
import { ago, hotPrices, now, story } from './news.fixture';
import { terminalPublicationStamp } from './stamp';

test.each([
  ['known later', { knownAt: now + 1 }],
  ['with a result known later', { actualKnownAt: new Date(now + 1000).toISOString() }],
  ['without a result', { actual: 'NULL' }],
  ['cancelled', { cancelled: true }],
  ['dated tomorrow', { time: undefined, date: '2026-03-07' }],
  ['dated a day that does not exist', { time: undefined, date: '2026-02-30' }],
])('a release %s is no news', (_, more) => {
  expect(journalEconomicNews([hotPrices(30, more)], { now })).toEqual([]);
});

test('a publication is told once, by its best source, and replaces that source’s own headline', () => {
  // Given second in the list below, so that it must win by its rank and not by its place.
  const best = hotPrices(30, {
    source: 'FXMacroData · BLS',
    canonicalKey: 'k',
    actual: 0.6,
    forecast: 0.3,
    unit: '%',
  });
  const own = story('Prices', 30, { id: 'fxrelease:k', provider: 'FXMacroData' });
  const { rows } = journalNews({
    now,
    economy: [hotPrices(30, { provider: 'EODHD' }), best],
    headlines: [own],
  });
  expect(rows).toMatchObject([{ id: 'fxrelease:k', headline: 'USD · CPI m/m : 0.6 %', importance: 90 }]);
});

test('a surprise gives the tone for three hours, and the economy stands before everything', () => {
  const input = { economy: [hotPrices(30)], headlines: [story('Nvidia earnings beat estimates', 1)] };
  expect(journalNews({ ...input, now }).rows.map(({ bucket }) => bucket)).toEqual(['bear', 'bull']);
  // Four hours on, the release is 270 minutes old and has lost its tone, but it still stands above
  // the headline, which keeps its own.
  expect(journalNews({ ...input, now: ago(-240) }).rows.map(({ bucket }) => bucket)).toEqual([
    'neutral',
    'bull',
  ]);
});

test('a rolling window holds only what is timed and known, and says when a row leaves it', () => {
  // Each story but the first fails the short window for a different reason: its age, a revision
  // still to come, or no time of day.
  const headlines = [
    story('Inside', 14),
    story('Too old', 16),
    story('Revised later', 2, { updatedAt: now + 1 }),
    story('Dated', 0, { time: undefined, timePrecision: 'day', articleDate: '2026-03-06' }),
  ];
  const short = journalNews({ now, headlines, period: '15m', days: 30 });
  expect(short.rows.map(({ headline }) => headline)).toEqual(['Inside']);
  // The row is 14 minutes old in a window of 15, which leaves 60,000 ms; the window includes its
  // own edge, so the row goes one millisecond later.
  expect(nextExpiry(short)).toBe(now + 60_001);
  // The default window of one day takes back the older and the dated story, but not the one
  // revised after `now`.
  expect(journalNews({ now, headlines }).rows).toHaveLength(3);
});

test('a time of collection is never passed off as that of the publication', () => {
  // The time of receipt may be read in the text, yet `dateTime` must stay empty, as it would state
  // a moment of publication.
  const stamp = terminalPublicationStamp(story('Filed', 0, { timeBasis: 'first-seen' }));
  expect(stamp.text).toMatch(/^Publication non horodatée · réception · 2026-03-06.* 09 h 00.* indisponible$/);
  expect(stamp.dateTime).toBeUndefined();
});
