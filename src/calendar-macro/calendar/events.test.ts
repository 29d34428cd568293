/*
 * Checks the calendar's handling of publications from raw rows to displayed lists: matching names,
 * guessing types, formatting figures, merging sources and cutting periods. The cases share one
 * fixed clock, with a release that lies an hour and a half before it, so that past and future
 * figures can be told apart. Rows go through normalizeCalendar or the merging functions, and the
 * expected lists show by their length and order what was dropped.
 */
import { expect, test } from 'vitest';
import { calendarViewDates, historicalMonths } from './dates';
import { calendarEventsNewestFirst } from './event-lists';
import { eventCategory, publicationIdentity } from './event-names';
import { mergePreferredCalendarEvents } from './preferred-events';
import { mergeCalendarSources, normalizeCalendar, retainCalendarData } from './rows';
import type { CalendarEvent, CalendarRow, MonthEntry } from './types';
import { frenchFigures, valuesWithUnit } from './values';

/**
 * Defaults to a high-impact USD row, so each case names just what matters to it.
 */
const row = (date: string, title: string, more: Partial<CalendarRow> = {}): CalendarRow => ({
  date,
  title,
  country: 'USD',
  impact: 'High',
  ...more,
});
const now = Date.parse('2026-03-06T15:00:00Z');
const release = '2026-03-06T13:30:00Z';
const time = Date.parse(release);

test.each([
  ['Non-Farm Employment Change', 'Nonfarm Payrolls', 'USD', true],
  ['Advance GDP q/q', 'GDP q/q', 'EUR', true],
  ['Unemployment Claims', 'Initial Jobless Claims', 'USD', true],
  ['Unemployment Claims', 'Initial Jobless Claims', 'CAD', false],
  ['Core CPI m/m', 'CPI m/m', 'USD', false],
])('%s and %s of one moment in %s are one publication: %s', (first, second, currency, same) => {
  // Both names of the payrolls become "nonfarm payrolls change", while the two claims titles are
  // joined for USD alone. The time is part of the identity, so a minute's difference separates
  // equal titles.
  const identity = (title: string) => publicationIdentity({ title, currency, time });
  expect(identity(first) === identity(second)).toBe(same);
  expect(publicationIdentity({ title: first, currency, time: time + 60_000 })).not.toBe(identity(first));
});

// The order of the rules decides some of these: "FOMC Member Speaks" also fits the central bank
// rule, but the speech rule comes first. "Personal Spending" after PCE blocks the inflation rule
// and leads to growth.
test.each([
  ['FOMC Member Speaks', '10'],
  ['FOMC Statement', '4'],
  ['10-y Bond Auction', '5'],
  ['Core PCE Price Index m/m', '2'],
  ['PCE and Personal Spending m/m', '1'],
  ['ISM Services PMI', '9'],
  ['Something else', '11'],
])('%s is of the type %s', (title, code) => expect(eventCategory({ title })).toBe(code));

test('figures stand as the trader writes them, with a unit where they have none of their own', () => {
  // The third entry carries the actual figure. A comma is read as a thousands separator in
  // "-1,234.5K" and as a decimal one in "2,5".
  const shown = (actual: string | number, unit: string) => frenchFigures(valuesWithUnit({ actual, unit })[2]);
  expect([
    shown(0.4, '% MoM'),
    shown('0.4%', '% MoM'),
    shown('-1,234.5K', 'persons'),
    shown('2,5', '%'),
  ]).toEqual(['0,4 % MoM', '0,4%', '-1\u00a0234,5K', '2,5 %']);
});

test('a higher source takes a publication whole and keeps the replaced one beside it', () => {
  const fallback = normalizeCalendar([
    row(release, 'Non-Farm Employment Change', { forecast: '113K' }),
    row(release, 'Employment Situation', { source: 'BLS' }),
    row(release, 'Real Earnings', { source: 'BLS' }),
  ]);
  // Lies after now. ISM is due then, and the GDP figure is known from then on, so neither may show
  // its actual value yet.
  const later = now + 3_600_000;
  // The 30th of February, the empty title and the null must each be dropped without disturbing the
  // rest.
  const { events, dateOnly } = mergePreferredCalendarEvents(
    fallback,
    [
      { title: 'Nonfarm Payrolls', currency: 'USD', time, actual: 122, impact: 'High' },
      { title: 'ISM', currency: 'USD', time: later, actual: 51 },
      { title: 'GDP', currency: 'USD', time, actual: 2, actualKnownAt: new Date(later).toISOString() },
      { title: 'Holiday', currency: 'JPY', date: '2026-03-09', allDay: true, actual: 1 },
      { title: 'Nowhere', currency: 'JPY', date: '2026-02-30', allDay: true },
      { title: '', currency: 'USD', time },
      null,
    ],
    now,
  );
  // The forecast of 113K is not copied into the event that replaces it. "Employment Situation"
  // disappears as well, while "Real Earnings" has no counterpart and stays.
  expect(events.map(({ title, actual, forecast }) => [title, actual, forecast])).toEqual([
    ['Nonfarm Payrolls', 122, undefined],
    ['Real Earnings', undefined, undefined],
    ['GDP', undefined, undefined],
    ['ISM', undefined, undefined],
  ]);
  // The match covers the array's length too, so the BLS row is not kept as an alternative.
  expect(events[0].alternateSources).toMatchObject([
    { title: 'Non-Farm Employment Change', forecast: '113K' },
  ]);
  expect(dateOnly.map(({ title, actual }) => [title, actual])).toEqual([['Holiday', undefined]]);
});

test('a month page replaces the weekly rows up to its reading, and official dates give way to both', () => {
  // The page was read at 14:00, after the release at 13:30 and before the row at 19:00. The weekly
  // row at 13:00 is therefore dropped for being absent from the page, and the later one survives.
  const checkedAt = Date.parse('2026-03-06T14:00:00Z');
  const page: MonthEntry = { checkedAt, rows: [row(release, 'CPI m/m', { actual: '0.2%', forecast: '' })] };
  const official: MonthEntry = {
    checkedAt,
    rows: [
      row(release, 'Consumer Price Index', { source: 'BLS' }),
      row('2026-04-10T12:30:00Z', 'PPI', { source: 'BLS' }),
    ],
  };
  const weekly = [
    row(release, 'CPI m/m', { forecast: '0.3%' }),
    row('2026-03-06T13:00:00Z', 'Gone from the page'),
    row('2026-03-06T19:00:00Z', 'Still to come'),
  ];
  const archive = new Map([
    ['2026-03', page],
    ['2026-04', official],
  ]);
  // The empty forecast of the page is filled from the weekly row. The official row for the same
  // release gives way although it sits in another month's entry.
  expect(
    mergeCalendarSources(weekly, archive, now).map(({ title, actual, forecast }) => [
      title,
      actual,
      forecast,
    ]),
  ).toEqual([
    ['CPI m/m', '0.2%', '0.3%'],
    ['Still to come', undefined, undefined],
    ['PPI', undefined, undefined],
  ]);
});

test('a new weekly list keeps older weeks and values that it no longer shows', () => {
  const before = [
    row('2025-11-01T12:00:00Z', 'Too old'),
    row('2026-02-25T15:00:00Z', 'Last week'),
    row(release, 'CPI', { actual: '0.2%' }),
    row('2026-03-05T15:00:00Z', 'Withdrawn'),
  ];
  // "Withdrawn" falls in the week that the new list covers, so its absence there removes it; "Last
  // week" lies before that and stays. The empty actual value does not erase the known 0.2%.
  expect(retainCalendarData(before, [row(release, 'CPI', { actual: '' })], now)).toMatchObject([
    { title: 'Last week' },
    { title: 'CPI', actual: '0.2%' },
  ]);
  // A reply that is not a list throws as a whole, whereas unusable rows inside a list are skipped
  // one by one.
  expect(() => normalizeCalendar({ error: 'quota' })).toThrow('Format du calendrier invalide.');
  expect(normalizeCalendar([null, row('2026-03-06', 'No zone'), row(release, 'Vote (Tentative)')])).toEqual(
    [],
  );
});

test('lists show the latest day first, and periods follow New York', () => {
  const event = (title: string, more: Partial<CalendarEvent>) => ({ title, ...more }) as CalendarEvent;
  // The all-day event carries a time just before "early", yet must come after both timed events of
  // its day.
  const list = [
    event('day', { time: time - 1, allDay: true }),
    event('early', { time }),
    event('late', { time: now }),
    event('next day', { date: '2026-03-07' }),
  ];
  expect(calendarEventsNewestFirst(list).map(({ title }) => title)).toEqual([
    'next day',
    'late',
    'early',
    'day',
  ]);
  // It is still 31 March, 23:00, in New York at this moment, so last month is February.
  expect(calendarViewDates('last-month', Date.parse('2025-04-01T03:00:00Z'))).toEqual({
    from: '2025-02-01',
    to: '2025-02-28',
  });
  // This date is a Sunday, which starts the week here.
  expect(calendarViewDates('this-week', Date.parse('2025-06-15T12:00:00Z')).from).toBe('2025-06-15');
  // Both end months count, and the 31st as a start must not skip February. A reversed range gives
  // an empty list.
  expect(historicalMonths('2025-01-31', '2025-03-01')).toEqual(['2025-01', '2025-02', '2025-03']);
  expect(historicalMonths('2025-03-01', '2025-01-31')).toEqual([]);
});

// An object whose toString is not a function throws when it is turned into text, and an array of
// one label would pass for that label. The two dates are the limits of what a Date can hold, so
// they parse as valid.
test.each([
  { impact: ['High'] },
  { impact: { toString: 1 } },
  { source: { toString: 1 } },
  { category: { toString: 1 } },
  { date: '+275760-09-13T00:00:00Z' },
  { date: '-271821-04-20T00:00:00Z' },
])('a row with %j is skipped, and the others stay', odd => {
  const sound = row('2026-03-06T13:30:00Z', 'CPI');
  // The sound row comes last, so it is returned only if the odd row and the null did not stop the
  // pass.
  expect(
    normalizeCalendar([{ ...sound, title: 'Odd', ...odd }, null, sound]).map(({ title }) => title),
  ).toEqual(['CPI']);
});

test('a bank holiday of the weekly feed is kept', () => {
  // "Holiday" is not one of the calendar's own impacts and has to be mapped to one, or the row
  // would be lost.
  const holiday = { ...row('2026-01-19T13:00:00Z', 'Bank Holiday'), impact: 'Holiday' };
  expect(normalizeCalendar([holiday])).toMatchObject([{ impact: 'Non-Economic' }]);
});
