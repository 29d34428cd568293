/*
 * Calendar texts go through parseEarnings, and the events that come out are compared field by
 * field or handed on to the functions that describe them and time their results. Expected instants
 * are written with New York's winter offset, -05:00, so they hold whatever the time zone of the
 * machine.
 */
import { expect, test } from 'vitest';
import { parseEarnings } from './earnings-csv';
import { actualReleaseTime, describeEarning, type EarningsEvent, releaseReference } from './earnings-event';

/**
 * Rows may stop early: a field that the header names but the row lacks reads as empty.
 */
const read = (...lines: string[]) =>
  parseEarnings(['Ticker,Report Date,Time,Company,Estimate', ...lines].join('\n'));

test('the calendar of the service', () => {
  // One text holds a byte order mark, CRLF line ends, doubled quotes, a line break inside a field
  // and a decimal comma.
  const text =
    '\uFEFFsymbol,name,reportDate,fiscalDateEnding,estimate,currency,timeOfTheDay\r\n' +
    'AAPL,"Apple ""Inc"", the\nfirst",2026-01-29,2025-12-31,"2,65",USD,post-market\r\n' +
    'MSFT,Microsoft,2026-01-28,2025-12-31,,usd,';
  const [apple, microsoft, ...rest] = parseEarnings(text, 'Alpha Vantage');
  expect(rest).toEqual([]);
  expect(apple).toMatchObject({
    symbol: 'AAPL',
    name: 'Apple "Inc", the\nfirst',
    time: Date.parse('2026-01-29T00:00-05:00'),
    end: Date.parse('2026-01-30T00:00-05:00'),
    dateOnly: true,
    slotCode: 'AMC',
    consensus: 2.65,
    currency: 'USD',
    status: 'Prévu',
  });
  expect(describeEarning(apple)).toBe('2026-01-29 · AMC · après clôture · Prévu');
  // An empty estimate must stay undefined, not become 0, and lower-case "usd" fails the check for
  // three capitals.
  expect(microsoft).toMatchObject({ slot: 'Horaire non fourni', dateOnly: true });
  expect([microsoft.consensus, microsoft.currency]).toEqual([undefined, undefined]);
});

test('an exact time tells its slot, except when the clocks change', () => {
  // On 1 November 2026 01:30 comes twice in New York, so it names no single instant. "4:30" lacks
  // its leading zero and has no letters either, so it gives neither a time nor a slot.
  const [late, night, word] = read('aapl,2026-01-29,16:30', 'AAPL,2026-11-01,01:30', 'AAPL,2026-01-29,4:30');
  expect(late).toMatchObject({ symbol: 'AAPL', time: Date.parse('2026-01-29T16:30-05:00'), slotCode: 'AMC' });
  expect(late.end).toBe(late.time + 1);
  expect([night.dateOnly, word.dateOnly, word.slotCode]).toEqual([true, true, undefined]);
});

test('rows without a real date or ticker are left out, a file without the columns is refused', () => {
  // In turn: a day that February lacks, a ticker of 13 characters where 12 are allowed, a space
  // within a ticker, and an empty line.
  expect(read('AAPL,2026-02-30,', 'ABCDEFGHIJKLM,2026-02-03,', 'A B,2026-02-03,', '')).toEqual([]);
  expect(() => parseEarnings('Ticker;Report Date\nAAPL;2026-01-29')).toThrow('Calendrier invalide.');
});

test('when a result is due, and when it was published', () => {
  // Taking off five hours makes the UTC text show the New York wall clock, which is right for
  // winter dates only.
  const due = (time: string) => {
    const [event] = read(`AAPL,2026-01-29,${time}`);
    return [false, true].map(end =>
      new Date(releaseReference(event, end) - 5 * 3_600_000).toISOString().slice(11, 16),
    );
  };
  expect(['bmo', 'during', 'amc', '', '08:15'].map(due)).toEqual([
    ['09:30', '09:30'],
    ['12:00', '16:00'],
    ['16:00', '16:00'],
    ['16:00', '16:00'],
    ['08:15', '08:15'],
  ]);
  // A result counts as published at the exact time only if it has no resultSource; without a
  // result there is no publication time at all.
  const [exact] = read('AAPL,2026-01-29,16:30');
  const published: EarningsEvent = { ...exact, actual: 2 };
  expect([published, { ...published, resultSource: 'Alpha Vantage' }, exact].map(actualReleaseTime)).toEqual([
    exact.time,
    null,
    null,
  ]);
});
