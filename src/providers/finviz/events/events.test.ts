/*
 * Checks the path from text to chart events: dates and times, money figures, a whole export, the
 * joining of two records and the merging of two snapshots. Every case passes its own time of
 * reading, so no result depends on the day the tests run. Most events are built with
 * `finvizEvent`, so the expected ids follow its pattern of kind, symbol, date and suffix.
 */
import { expect, test } from 'vitest';
import { type FinvizEvent, finvizEvent, joinEvents } from './event';
import { parseFinvizEventCsv } from './export';
import { earningsAmount } from './figures';
import type { FinvizEventSnapshot } from './load';
import { mergeCorporateEvents } from './merge';
import { earningsDate, reportedTime } from './moments';

/**
 * The offset is that of winter. For a summer reading, noon here is 13:00 in New York, which is
 * still the same day.
 */
const newYork = (text: string) => Date.parse(`${text}-05:00`);

// A date without a year takes the one that suits the reading: "Jan 2" read on 30 December 2025
// falls in 2026, "Dec 30" read on 2 January 2026 in 2025. The last row has a word that every plain
// object knows as a property; it must not come out as a part of the day.
test.each([
  ['Jan 2 AMC', '2025-12-30T12:00', { date: '2026-01-02', timing: 'amc' }],
  ['7/31/2025 4:30:00 PM', '2025-07-01T12:00', { date: '2025-07-31', timing: 'amc' }],
  ['10/2/2025 8:30:00 AM', '2025-07-01T12:00', { date: '2025-10-02', timing: 'bmo' }],
  ['7/31/2025', '2025-07-01T12:00', { date: '2025-07-31' }],
  ['Dec 30', '2026-01-02T12:00', { date: '2025-12-30' }],
  ['Apr 30 10:30 AM', '2026-03-02T12:00', { date: '2026-04-30', time: Date.parse('2026-04-30T14:30Z') }],
  ["May 1 '26/b", '2026-03-02T12:00', { date: '2026-05-01', timing: 'bmo' }],
  ['May-01-24', '2026-03-02T12:00', { date: '2024-05-01' }],
  ['2026-02-30', '2026-03-02T12:00', undefined],
  ['Sol 3', '2026-03-02T12:00', undefined],
  ['2026-03-05 constructor', '2026-03-02T12:00', { date: '2026-03-05' }],
])('%s read at %s', (text, at, moment) => {
  const found = earningsDate(text, newYork(at));
  // Only the fields listed in a row are compared, so a moment may tell more than its row does.
  if (moment) expect(found).toMatchObject(moment);
  else expect(found).toBeUndefined();
});

// The same text and reading give 2025-12-30 in the table above; here the option alone makes the
// difference.
test('a date that must name its year gives nothing without one', () => {
  expect(earningsDate('Dec 30', newYork('2026-01-02T12:00'), { allowYearless: false })).toBeUndefined();
});

// A time without a zone is New York's: 12:05 AM in May is 04:05 UTC. A named zone is taken at its
// word, so 16:05 EST in July is 21:05 UTC and not 20:05. Seconds in the text make the precision
// "second".
test.each([
  ['2026-05-01', '12:05 AM', '2026-05-01T04:05Z', 'minute'],
  ['2026-05-01', 'T23:30:00Z', '2026-05-01T23:30Z', 'second'],
  ['2026-07-01', '16:05 EST', '2026-07-01T21:05Z', 'minute'],
  ['2026-05-02', '01:15 UTC', '2026-05-02T01:15Z', 'minute'],
  ['2026-05-01', '14:30:05.5', '2026-05-01T18:30:05.500Z', 'second'],
  ['2026-05-01', '13:00 PM', undefined, undefined],
  ['2026-05-01', '10:61', undefined, undefined],
  // The clocks skip this one, and show the next one twice.
  ['2026-03-08', '02:30', undefined, undefined],
  ['2026-11-01', '01:30', undefined, undefined],
])('%s %s is %s', (date, text, time, precision) => {
  const found = reportedTime(date, text);
  // The guard keeps a missing time undefined; parsing it would give NaN, which doesn't equal
  // undefined.
  expect(found?.time).toBe(time && Date.parse(time));
  expect(found?.timePrecision).toBe(precision);
});

test.each([
  ['1.5K', 1500, '1,5 k $ US'],
  ['\u22120.35', -0.35, '-0,35 $ US'],
  ['$94.93B', 94_930_000_000, '94,93 G $ US'],
  ['n/a', undefined, undefined],
])('the figure %s', (text, value, shown) => {
  const figure = earningsAmount(text);
  expect(figure?.value).toBe(value);
  // The shown text may hold no-break blanks and a true minus sign; both are made plain so that the
  // table can be typed with ordinary characters.
  expect(figure?.text.replace(/[\u00a0\u202f\u2212]/g, sign => (sign === '\u2212' ? '-' : ' '))).toBe(shown);
});

test('an export tells dates of earnings, the consensus and dividends of the companies asked for', () => {
  // The MSFT row must give nothing: no earnings date, a rating of 0.4 below the scale, and an
  // ex-date without its year. OTHER has good values but isn't among the default companies.
  const csv = [
    'Ticker,Earnings Date,Analyst Recom,Target Price,Ex-Date,Amount',
    'AAPL,2026-03-05 4:30:00 PM,1.8,245.5,"Mar 9, 2026",$0.25',
    'MSFT,-,0.4,10,Mar 9,-',
    'OTHER,2026-03-05,2,1,-,-',
  ].join('\n');
  const observedAt = newYork('2026-03-03T12:00');
  const { events, coverage } = parseFinvizEventCsv(csv, { observedAt });
  expect(coverage).toEqual({ earnings: true, dividend: true, rating: true });
  // An array must match in length too, so this also proves that the rows of MSFT and OTHER gave no
  // event.
  expect(events).toMatchObject([
    { id: 'finviz:earnings:AAPL:2026-03-05', time: newYork('2026-03-05T16:30'), timePrecision: 'second' },
    {
      id: 'finviz:rating:AAPL:2026-03-03:consensus',
      rating: 1.8,
      targetPrice: 245.5,
      details: 'Cible moyenne Finviz : 245.5 USD',
    },
    { id: 'finviz:dividend:AAPL:2026-03-09', amount: 0.25, currency: 'USD' },
  ]);
  expect(() => parseFinvizEventCsv('Ticker,P/E\nAAPL,1')).toThrow('sans colonnes');
});

test('a calendar adds its part of the day to an exact time, and never takes its second away', () => {
  // The exact record is at 16:05:30, the rough one at 16:05, within the same minute.
  const at = newYork('2026-03-05T16:05');
  const exact = finvizEvent('earnings', 'AAPL', {
    date: '2026-03-05',
    time: at + 30_000,
    timePrecision: 'second',
  });
  const rough = finvizEvent('earnings', 'AAPL', { date: '2026-03-05', time: at, timePrecision: 'minute' });
  expect(joinEvents(exact, { ...rough, epsActual: 2 })).toMatchObject({ time: at + 30_000, epsActual: 2 });
  const slot = finvizEvent('earnings', 'AAPL', { date: '2026-03-05', timing: 'amc' });
  expect(joinEvents(exact, slot)).toMatchObject({ time: at + 30_000, timing: 'amc' });
});

/**
 * With everything covered, an event absent from a new snapshot is really gone and not merely
 * unread.
 */
const all = { earnings: true, dividend: true, rating: true, ratingConsensus: true, ratingChanges: true };
const snapshot = (
  day: string,
  events: FinvizEvent[],
  more: Partial<FinvizEventSnapshot> = {},
): FinvizEventSnapshot => ({
  source: 'Finviz',
  fetchedAt: newYork(`${day}T12:00`),
  events,
  coverage: all,
  ...more,
});
const ids = ({ events }: FinvizEventSnapshot) => events.map(({ id }) => id.replace('finviz:', ''));

// Of the events absent on 4 March, the earnings of January and the analyst's step of February
// stay. The coming date of 9 March, the earlier consensus and the earnings from more than two
// years back go.
test('what has passed stays on the chart, what was called off goes', () => {
  const before = snapshot('2026-03-03', [
    finvizEvent('earnings', 'OLD', { date: '2023-12-01' }, { epsActual: 1 }),
    finvizEvent('earnings', 'PAST', { date: '2026-01-05' }, { epsActual: 1 }),
    finvizEvent('earnings', 'GONE', { date: '2026-03-09' }),
    finvizEvent(
      'rating',
      'PAST',
      { date: '2026-03-03' },
      { ratingKind: 'consensus', rating: 2 },
      'consensus',
    ),
    finvizEvent('rating', 'PAST', { date: '2026-02-20' }, { ratingKind: 'action' }, 'firm'),
  ]);
  const merged = mergeCorporateEvents(before, snapshot('2026-03-04', []));
  expect(ids(merged)).toEqual(['earnings:PAST:2026-01-05', 'rating:PAST:2026-02-20:firm']);
});

// The earlier snapshot is of 3 March. Five days later both dividends stay; nine days later only
// the one already past does.
test.each([
  ['2026-03-08', ['dividend:AAPL:2026-02-02', 'dividend:AAPL:2026-04-02']],
  ['2026-03-12', ['dividend:AAPL:2026-02-02']],
])('a kind that can no longer be read keeps its events for a week: %s', (day, kept) => {
  const before = snapshot('2026-03-03', [
    finvizEvent('dividend', 'AAPL', { date: '2026-02-02' }, { amount: 1 }),
    finvizEvent('dividend', 'AAPL', { date: '2026-04-02' }, { amount: 1 }),
  ]);
  const received = snapshot(day, [], { coverage: { ...all, dividend: false } });
  expect(ids(mergeCorporateEvents(before, received))).toEqual(kept);
});
