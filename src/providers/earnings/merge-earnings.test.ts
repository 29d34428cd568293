/*
 * Small calendars are merged or replaced against a fixed `today`, so the outcome doesn't depend on
 * the day of the run. The cases settle which side wins when two rows describe the same
 * announcement, which rows a fresh download may remove, and what becomes of a result and its
 * publication time.
 */
import { expect, test } from 'vitest';
import { parseEarnings } from './earnings-csv';
import type { EarningsEvent } from './earnings-event';
import { mergeEarnings, replaceWshEarnings, wshSource } from './merge-earnings';
import { publishedResults } from './published-results';

const today = '2026-01-28';
/**
 * Rows go through the real parser, so time, end and slot agree with each other; `more` comes last
 * and overrides even the source.
 */
const event = (
  symbol: string,
  date: string,
  more: Partial<EarningsEvent> = {},
  time = '',
): EarningsEvent => ({
  ...parseEarnings(`symbol,date,time\n${symbol},${date},${time}`, 'Alpha Vantage')[0],
  ...more,
});

test('an exact time outlives a newer row that knows only the date', () => {
  // The newer row has a consensus but no forecast: 2.6 replaces 2.5, while the older 2.4 stays.
  const exact = event('AAPL', '2026-01-29', { source: wshSource, consensus: 2.5, forecast: 2.4 }, '16:30');
  const [merged, ...rest] = mergeEarnings([exact], [event('AAPL', '2026-01-29', { consensus: 2.6 })], today);
  expect(rest).toEqual([]);
  expect(merged).toMatchObject({ time: exact.time, dateOnly: false, consensus: 2.6, forecast: 2.4 });
});

test('a fresh download drops the coming rows that it no longer lists, not those of the past', () => {
  // The download lists NVDA alone. AAPL is past and MSFT is due today, so both stay; TSLA is later
  // and goes; META stays because it has another source than the one replaced.
  const current = [
    event('AAPL', '2026-01-27'),
    event('MSFT', today),
    event('NVDA', '2026-02-20', { forecast: 1 }),
    event('TSLA', '2026-02-21'),
    event('META', '2026-02-22', { source: wshSource }),
  ];
  const merged = mergeEarnings(current, [event('NVDA', '2026-02-20')], today, 'Alpha Vantage');
  expect(merged.map(({ symbol }) => symbol)).toEqual(['AAPL', 'MSFT', 'NVDA', 'META']);
  expect(merged[2].forecast).toBe(1);
});

test('only a result that came with its exact row has a publication time', () => {
  const scheduled = mergeEarnings([], [event('AAPL', today, { source: wshSource }, '08:00')], today);
  // An undefined releaseTime leaves the moment to be derived from the exact 08:00; null would
  // already mean that it isn't known.
  const withRow = mergeEarnings(scheduled, [{ ...scheduled[0], releaseTime: undefined, actual: 2 }], today);
  expect(withRow[0]).toMatchObject({ actual: 2, releaseTime: scheduled[0].time, releaseSource: wshSource });

  // "None" is no number, so this look-up brings a result of 2.1 without an estimate. The 7 is the
  // moment of learning it, expected below as actualKnownAt.
  const quarters = [
    { reportedDate: today, reportedEPS: '2.1', estimatedEPS: 'None', reportTime: 'pre-market' },
  ];
  const found = publishedResults(scheduled, 'AAPL', quarters, 7);
  const lookedUp = mergeEarnings(scheduled, found, today);
  // The look-up tells that there is a result, not when it came out, so releaseTime is null
  // although the row has an exact time.
  expect(lookedUp[0]).toMatchObject({
    actual: 2.1,
    releaseTime: null,
    releaseConsensus: null,
    releaseSource: 'Alpha Vantage',
    actualKnownAt: 7,
    status: 'Publié',
  });

  // The next reading of the other calendar doesn't know the result; it must not be lost.
  const row = event('AAPL', today, { source: wshSource }, '08:00');
  expect(replaceWshEarnings(lookedUp, [row], today, today, today)[0]).toMatchObject({
    actual: 2.1,
    resultSource: 'Alpha Vantage',
    releaseTime: null,
  });
  // When the new calendar has no row for that day, the event goes, together with the result found
  // for it.
  expect(replaceWshEarnings(lookedUp, [], today, today, today)).toEqual([]);
});
