/*
 * Pins the weights that sessionOdds gives to times of day, the line that sessionOddsText builds
 * from them, and the units that archiveFrame finds. The cases share one made-up archive and two
 * fixed moments, so a changed base weight or case limit shows up as plain numbers.
 */
import { expect, test } from 'vitest';
import type { CalendarEvent } from '../../calendar-macro/calendar/types';
import { archiveFrame, sessionOdds, sessionOddsText } from './session-odds';

const context = { kind: 'trend', direction: 1 } as const;
/** 08:35 and 12:00 New York. */
const release = Date.UTC(2025, 2, 3, 13, 35);
const noon = Date.UTC(2025, 2, 3, 17);
const counts = (n: number): [number, number, number] => [n, 0, 0];
/**
 * Each time of day has 100 cases, enough for its full base weight, so the weights expected below
 * are the bases themselves. The keys must keep the form minutes/kind/direction/time that
 * sessionOdds looks up.
 */
const archive = Object.fromEntries(
  ['post830econ', 'post830', 's1', 'h8', 's3', 'h12', 'all'].map(key => [`5/trend/1/${key}`, counts(100)]),
);
const event = {
  time: release - 300_000,
  title: 'CPI',
  currency: 'USD',
  impact: 'High',
  kind: 'High',
  source: 'test',
  category: '',
} as CalendarEvent;

// At noon the 08:30 event is over three hours away, and no window applies, so session, hour and
// all hours share the weight as 60, 30 and 10.
test.each<[string, number, readonly CalendarEvent[], Record<string, number>]>([
  ['on a release day', release, [event], { post830econ: 50, post830: 15, s1: 20, h8: 10, all: 5 }],
  ['without a release', release, [], { post830: 60, s1: 25, h8: 10, all: 5 }],
  ['with a cancelled one', release, [{ ...event, cancelled: true }], { post830: 60, s1: 25, h8: 10, all: 5 }],
  ['outside every window', noon, [event], { s3: 60, h12: 30, all: 10 }],
])('the closest times of day weigh most %s', (_, now, events, weights) => {
  const { sources, hasRelease } = sessionOdds(archive, 5, context, now, { events })!;
  expect(Object.fromEntries(sources.map(({ key, weight }) => [key, weight]))).toEqual(weights);
  expect(hasRelease).toBe('post830econ' in weights);
});

test('few cases weigh less, too few nothing, and the shares are whole', () => {
  const odds = sessionOdds(
    {
      '15/reversal/-1/s3': [20, 10, 20],
      '15/reversal/-1/h12': [10, 7, 7],
      '15/reversal/-1/all': [1000, 1000, 1000],
    },
    15,
    { kind: 'reversal', direction: -1 },
    noon,
  )!;
  // The session has 50 cases, half of the full 100, so its base of 60 becomes 30. The hour has 24,
  // one too few, and drops out. All hours keep their 10.
  expect(odds.sources.map(({ weight }) => weight)).toEqual([30, 10]);
  expect(odds.probabilities[0]).toBeCloseTo((30 * 0.4 + 10 / 3) / 40);
  // The shares are 38.33, 23.33 and 38.33 per cent; rounding them one by one would give 99, so the
  // first gets the missing point. Non-breaking spaces are made plain before comparing.
  expect(sessionOddsText(odds).replace(/\s/g, ' ')).toBe(
    'NY Midtime · NQ · prochaine bougie de 15 min après signal de retournement · ' +
      'continuation baissière 39,00 % · pause/correction 23,00 % · retournement 38,00 % · 50 cas pour « NY Midtime »',
  );
  expect(sessionOdds({}, 15, context, noon)).toBeUndefined();
  expect(sessionOdds(archive, 3, context, noon)).toBeUndefined();
});

// A unit of the archive answers for itself. Otherwise the smallest one that covers the duration
// does, so 45 minutes give 60, while 300 exceed them all.
test.each([
  ['2h', undefined, 120],
  ['last-4h', undefined, 240],
  ['', 45 * 60_000, 60],
  ['3m', undefined, undefined],
  ['1d', undefined, undefined],
  ['', 300 * 60_000, undefined],
])('the archive answers for "%s" and %s ms with %s minutes', (key, duration, minutes) => {
  expect(archiveFrame(key, duration)).toBe(minutes);
});
