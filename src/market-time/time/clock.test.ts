/*
 * Checks the conversions between instants, New York wall time and futures trading days, above all
 * where the clocks change. Readings are compared with the platform's own formatter, and the
 * reverse direction with fixed instants. Session, bar and calendar bounds build on both, so their
 * cases mix weekends with the change of March 2024.
 */
import { expect, test } from 'vitest';
import {
  barEndExclusive,
  calendarCandleBounds,
  candleBounds,
  fixedPeriodStart,
  globexBounds,
  globexSession,
  globexStartAfterClose,
  inNewYork,
  sessionClock,
  tradingDate,
  trailingMonthStart,
} from './clock';

/**
 * A text without a time is read as UTC midnight, which is just what a date value is.
 */
const at = (text: string) => Date.parse(text);
const utc = (time: number) => new Date(time).toISOString().slice(0, 16);
const utcSpan = ({ start, end }: { start: number; end: number }) => `${utc(start)}/${utc(end)}`;

/**
 * The Swedish format gives YYYY-MM-DD HH:mm, the same shape as the text built from the reading.
 */
const platformClock = new Intl.DateTimeFormat('sv-SE', {
  timeZone: 'America/New_York',
  dateStyle: 'short',
  timeStyle: 'short',
});

test('the clock reads as the platform formatter over 20 years, around every change of clock too', () => {
  const times: number[] = [];
  const hour = 3_600_000;
  // A step that is no whole number of hours spreads the samples over different hours and minutes
  // of the day.
  for (let time = at('2007-01-01T00:00Z'); time < at('2027-01-01T00:00Z'); time += 13.37 * hour)
    times.push(Math.floor(time));
  // The first 14 days of March and November hold both changes of clock. The minutes sit on both
  // sides of 05:00, 06:00 and 07:00 UTC, where New York midnight on standard time and the two
  // changes fall.
  for (let year = 2007; year < 2027; year++)
    for (const month of [2, 10])
      for (let day = 1; day <= 14; day++)
        for (const minute of [299, 300, 359, 360, 419, 420, 479])
          times.push(Date.UTC(year, month, day, 0, minute, 59, 999));
  for (const time of times) {
    const { date, minute } = sessionClock(time);
    const clock = `${String(Math.floor(minute / 60)).padStart(2, '0')}:${String(minute % 60).padStart(2, '0')}`;
    if (platformClock.format(time) !== `${date} ${clock}`)
      expect(`${date} ${clock}`).toBe(platformClock.format(time));
  }
  expect(() => sessionClock(NaN)).toThrow(RangeError);
});

test('New York wall times turn into instants at the changes of clock', () => {
  // On 10 March 02:00 to 02:59 does not exist, so minute 120 is read on standard time and equals
  // minute 180. On 3 November 01:30 happens twice and the first one counts.
  const cases = [
    ['2024-03-10', 120, '2024-03-10T07:00'],
    ['2024-03-10', 150, '2024-03-10T07:30'],
    ['2024-03-10', 180, '2024-03-10T07:00'],
    ['2024-11-03', 90, '2024-11-03T05:30'],
    ['2024-11-03', 120, '2024-11-03T07:00'],
    ['2024-11-03', 1440, '2024-11-04T05:00'],
    ['2024-07-01', 570, '2024-07-01T13:30'],
  ] as const;
  for (const [date, minute, expected] of cases) expect(utc(inNewYork(at(date), minute))).toBe(expected);
});

test('the futures day turns at 18:00 and keeps the weekend with Friday', () => {
  const cases = [
    ['2024-03-08T16:59-05:00', '2024-03-08', true],
    ['2024-03-08T17:00-05:00', '2024-03-08', false],
    ['2024-03-09T12:00-05:00', '2024-03-08', false],
    ['2024-03-10T17:59-04:00', '2024-03-08', false],
    ['2024-03-10T18:00-04:00', '2024-03-11', true],
    ['2024-03-11T17:30-04:00', '2024-03-11', false],
    ['2024-03-11T18:00-04:00', '2024-03-12', true],
  ] as const;
  for (const [time, date, open] of cases) expect(globexSession(at(time))).toEqual({ date: at(date), open });

  // The week of the change of clock.
  expect(utcSpan(globexBounds(at('2024-03-10T17:59-04:00')))).toBe('2024-03-07T23:00/2024-03-08T22:00');
  // Daylight time has begun, so both ends fall an hour earlier in UTC than for the Friday before.
  expect(utcSpan(globexBounds(at('2024-03-10T18:00-04:00')))).toBe('2024-03-10T22:00/2024-03-11T21:00');
  expect(tradingDate(at('2024-03-09T12:00-05:00'))).toBe(at('2024-03-09'));
  expect(utc(globexStartAfterClose(at('2024-03-08T17:00-05:00')))).toBe('2024-03-10T22:00');
});

test('bars end where their unit says', () => {
  const time = at('2024-03-10T18:00-04:00');
  expect(candleBounds({ key: '5m', minutes: 5 }, { time }).end).toBe(time + 300_000);
  // The day ends at 17:00 New York, 23 hours after its start, whatever `minutes` says.
  expect(utc(candleBounds({ key: '1d', minutes: 1440 }, { time }).end)).toBe('2024-03-11T21:00');
  expect(candleBounds({ key: '1d' }, { time, endTime: time + 7 }).end).toBe(time + 7);
  // The end of a tick bar is its last trade, which still belongs to it, so the exclusive end is 1
  // ms later.
  expect(barEndExclusive({ key: 'tick' }, { time, endTime: time + 7 })).toBe(time + 8);
});

test('calendar periods follow trading dates', () => {
  const saturday = at('2024-03-16T12:00-04:00');
  expect(utcSpan(calendarCandleBounds('1w', saturday))).toBe('2024-03-10T22:00/2024-03-15T21:00');
  // 31 March is a Sunday, so the month closes on Friday 29; only weekends are skipped here, not
  // holidays.
  expect(utcSpan(calendarCandleBounds('1mo', saturday))).toBe('2024-02-29T23:00/2024-03-29T21:00');
  expect(utc(calendarCandleBounds('1mo', at('2024-06-12')).start)).toBe('2024-06-02T22:00');

  const fortnight = { period: 'fortnight' } as const;
  // Fortnights are counted from Monday 5 January 1970, which makes 4 March 2024 the start of one.
  expect(fixedPeriodStart(fortnight, at('2024-03-17'))).toBe(at('2024-03-04'));
  expect(fixedPeriodStart(fortnight, at('2024-03-18'))).toBe(at('2024-03-18'));
  expect(fixedPeriodStart({ week: true }, at('2024-03-17'))).toBe(at('2024-03-11'));

  // For 31 March the day is capped at the 29 of February, and the day after that is 1 March.
  for (const [date, start] of [
    ['2024-03-31', '2024-03-01'],
    ['2024-03-15', '2024-02-16'],
    ['2024-01-15', '2023-12-16'],
  ])
    expect(trailingMonthStart(at(date))).toBe(at(start));
});
