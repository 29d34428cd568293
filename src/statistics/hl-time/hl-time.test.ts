/*
 * Checks the path from candles to figures: building sessions, ranking periods, binning the
 * extremes and sorting them into bands, then the file and chart sources. Most inputs are tiny and
 * differ from one usual candle in a few fields, so each expected number can be worked out by hand.
 * The chart tests set prices such as 500 or 900 where a bar must be ignored, so a leak shows up as
 * a wrong high.
 */
import { expect, test } from 'vitest';
import { hour, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { hlTimeDistribution, hlTimeDistributionBins, hlTimeVariationBands } from './bins';
import { chartSessions, type ShownMarket } from './chart-sessions';
import { fileSessions } from './file-sessions';
import { hlTimeStats } from './periods';
import { createHlSessions, hlTimeStamp, mergeSessions, type SessionCandle } from './sessions';

/**
 * Fields left out come from the usual candle: 100 to 100, between 90 and 110, at the opening. An
 * empty object is therefore a flat session.
 */
function sessionsOf(...candles: [date: string, candle: Partial<SessionCandle>][]) {
  const sessions = createHlSessions();
  const usual = { open: 100, high: 110, low: 90, close: 100, elapsed: 0, highPrecision: 'Minute' } as const;
  for (const [date, candle] of candles) sessions.add(date, { ...usual, ...candle });
  return sessions.list();
}

test('a session keeps the first time of its extremes, in any order of the candles, and drops unsound ones', () => {
  // Each of these would spoil a checked value if let in: a high of 200, an open of 0, a close of
  // 100 from 23 hours after the opening, when the session is over, and a close that is no number.
  const unsound = [
    { high: 200, low: 300 },
    { open: 0, low: 1 },
    { elapsed: 23 * hour },
    { close: Number.NaN },
  ];
  // The later candle is given first. The one at 5 h 10 must still supply the open of 101 and, as
  // both reach 110, the time and volume of the high.
  const [session] = sessionsOf(
    ['2024-05-07', { elapsed: 9 * hour, close: 104, low: 80 }],
    ['2024-05-07', { elapsed: 5 * hour + 10 * minute, open: 101, volume: 7 }],
    ...unsound.map((candle): [string, typeof candle] => ['2024-05-07', candle]),
  );
  expect(session).toMatchObject({
    open: 101,
    close: 104,
    high: { price: 110, volume: 7 },
    low: { price: 80 },
  });
  expect(hlTimeStamp(session.high)).toEqual(['2024-05-06', '23:10:00']);
  expect(hlTimeStamp(session.low)).toEqual(['2024-05-07', '03:00:00']);
});

test('periods are built from the chosen sessions, filtered by their moves and ranked by price, then by time', () => {
  // The first two dates are the Monday and Tuesday of one week, the third is the next Monday. The
  // first week opens at 30 and closes at 60, hence its change of 30 points.
  const sessions = sessionsOf(
    ['2024-05-06', { open: 30, close: 30.3, elapsed: hour }],
    ['2024-05-07', { close: 60, low: 50 }],
    ['2024-05-13', {}],
  );
  const weeks = hlTimeStats(sessions, { period: 'week' });
  expect(weeks.highs.map(({ key, date, changePoints }) => [key, date, changePoints])).toEqual([
    ['2024-05-06', '2024-05-06', 30],
    ['2024-05-13', '2024-05-13', 0],
  ]);
  // Both sessions of the first week reach 110, and the Monday one at 19:00 holds the high. The low
  // of 50 falls at Tuesday's opening, in hour 18.
  expect(weeks.hours).toEqual([
    { hour: 18, high: 1, low: 2 },
    { hour: 19, high: 1, low: 0 },
  ]);
  // Keeping Mondays only drops Tuesday's low of 50 before the week is built, which leaves 90.
  expect(hlTimeStats(sessions, { period: 'week', weekday: '1' }).lows[0].price).toBe(90);
  // The move from 30 to 30.3 is 1 %, but floating point doesn't give exactly 1, so equal bounds
  // match only with a tolerance.
  expect(hlTimeStats(sessions, { change: { unit: 'percent', min: 1, max: 1 } }).count).toBe(1);
  // The ranges are 20, 60 and 20 points, so a minimum of 21 keeps one.
  expect(hlTimeStats(sessions, { range: { unit: 'points', min: 21 } }).count).toBe(1);
  expect(hlTimeStats(sessions, { from: '2024-05-07', to: '2024-05-07' }).count).toBe(1);
});

test('a window counts only its own minutes and may wrap midnight', () => {
  // The high lies one minute before the window's start at 570 and the low exactly on its end at
  // 615, so only the low counts. The first bin still begins at the full hour, 540.
  const days = [{ date: '2024-05-07', weekday: 2, high: 569, low: 615, changePercent: 1 }];
  expect(hlTimeDistributionBins(days, { grain: 'hour', start: 570, end: 615 })).toEqual([
    { minute: 540, high: [0, 0, 0, 0, 0, 0], low: [0, 0, 0, 0, 0, 0] },
    { minute: 600, high: [0, 0, 0, 0, 0, 0], low: [1, 0, 1, 0, 0, 0] },
  ]);
  // From 22:00 to 02:00 the end is included, so hour 2 gets a bin for its first minute alone. The
  // order stays that of the clock, not of the window.
  const night = hlTimeDistributionBins(days, { grain: 'hour', start: 1320, end: 120 });
  expect(night.map(bin => bin.minute / 60)).toEqual([0, 1, 2, 22, 23]);
});

test('a threshold belongs to the band above it, and a flat session to none', () => {
  // The changes are +0.5 %, −2 % and 0, which land in the second rising band, the last falling
  // band and nowhere. The period of a year has no effect on the daily distribution.
  const sessions = sessionsOf(
    ['2024-05-06', { close: 100.5 }],
    ['2024-05-07', { close: 98 }],
    ['2024-05-08', {}],
  );
  const { bull, bear } = hlTimeVariationBands(hlTimeDistribution(sessions, { period: 'year' }), {
    grain: 'hour',
  });
  expect([bull, bear].map(bands => bands.map(({ count }) => count))).toEqual([
    [0, 1, 0, 0, 0],
    [0, 0, 0, 0, 1],
  ]);
});

test('the sessions of a file replace those of the history that it is merged with', async () => {
  // The evening candle of 6 May belongs to the session of 7 May, so both lines form one session
  // that replaces the one in the history. 8 May is only in the history and stays.
  const lines = ['2024-05-06 18:00:00,100,120,99,101,5', '2024-05-07 09:30:20,101,102,95,97,8'];
  const file = await fileSessions(new File([lines.join('\n')], 'nq.csv'), 'NY');
  expect(mergeSessions(sessionsOf(['2024-05-07', {}], ['2024-05-08', {}]), file)).toMatchObject([
    {
      close: 97,
      high: { price: 120, precision: 'Minute' },
      low: { volume: 8, precision: 'Horodatage OHLC' },
    },
    { date: '2024-05-08' },
  ]);
});

/**
 * The offset is New York summer time, so the stamps below read as 09:30 there.
 */
const open = Date.parse('2024-05-07T09:30:00-04:00');
const bar = (time: number, h: number, more?: Partial<Bar>): Bar => ({
  time,
  o: 100,
  h,
  l: 99,
  c: 100,
  ...more,
});
const minutes = (...closed: Bar[]) => new Map([['1m', { closed }]]) as unknown as ShownMarket['series'];

test.each([
  { executionPeriod: undefined, width: 1000, high: ['09:30:01', 'Seconde'] },
  { executionPeriod: minute, width: minute, high: ['09:31:00', 'Minute'] },
])('a replay with bars of $width ms shows nothing of those that have not ended', async replay => {
  const { executionPeriod, width } = replay;
  // The clock stands after two bars, so 102 is the highest price played and 500 and 600 are still
  // to come. The chart's minute with 700 starts where the replay bars do and must give way to
  // them.
  const bars = [101, 102, 500, 600].map((high, place) => bar(open + place * width, high));
  const [{ high, low }] = await chartSessions({
    series: minutes(bar(open - minute, 100, { lTime: open - minute }), bar(open, 700)),
    replayTime: open + 2 * width,
    replayData: { bars, executionPeriod },
  });
  expect([high.price, hlTimeStamp(high)[1], high.precision]).toEqual([102, ...replay.high]);
  // The 09:29 candle has the low first. Its recorded time equals its own start, which in a replay
  // doesn't prove the second, so the precision stays at the minute.
  expect([hlTimeStamp(low)[1], low.precision]).toEqual(['09:29:00', 'Minute']);
});

test('the live chart gives the recorded second of an extreme, from the opening of the first date on', async () => {
  // The bar of 900 precedes the opening on 6 May at 18:00, and that of 800 falls at 17:30, in the
  // daily break. The low's recorded time is the end of its bar, already outside it, so only minute
  // precision remains.
  const series = minutes(
    bar(open - 24 * hour, 900),
    bar(open, 105, { hTime: open + 12_500, lTime: open + minute }),
    bar(open + 8 * hour, 800),
  );
  const [{ high, low }, ...others] = await chartSessions({ series }, undefined, '2024-05-07');
  expect([hlTimeStamp(high)[1], high.precision, low.precision, others]).toEqual([
    '09:30:12',
    'Seconde',
    'Minute',
    [],
  ]);
});
