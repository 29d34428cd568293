/*
 * Checks the sources of a backtest on small files made in memory: minute files, tick files, names
 * of expiries and files, holes, and the merged history of an expiry. Most bars come from
 * `minutesOf`, whose prices rise by one a minute, so a bar from the wrong minute or series shows
 * up in the comparison. The last group runs the merge directly instead of in a thread.
 */
import { describe, expect, test } from 'vitest';
import { calendarDay, minute } from '../../market-time/time/clock';
import { nyInputTime } from '../../market-time/time/wall-time';
import type { SourceBar } from '../types';
import { mergeExpiry } from './expiry-merge';
import { loadTestOhlcv, loadTestTicks, testFilePeriod } from './files';
import { firstRateKind } from './first-rate';
import { missingSessions } from './gaps';
import { parseRithmicExpiry } from './rithmic-expiry';
import { loadRithmicBacktest, type RithmicRequest } from './rithmic-history';

const silent = () => {};
const fileOf = (name: string, ...lines: string[]) => new File([`${lines.join('\n')}\n`], name);
/** 10:00 in New York. */
const ten = Date.parse('2026-03-03T15:00Z');
/**
 * Bars for the minutes from `from` up to but not including `to`, counted from `ten`. `offset`
 * moves the prices and leaves time and volume alone, which imitates an adjusted series.
 */
const minutesOf = (from: number, to: number, offset = 0): SourceBar[] =>
  Array.from({ length: to - from }, (_, index) => {
    const o = 1000 + from + index + offset;
    return { time: ten + (from + index) * minute, o, h: o + 2, l: o - 1, c: o + 1, v: 5 };
  });
const minuteFile = (name: string, bars: SourceBar[]) =>
  fileOf(
    name,
    ...bars.map(
      ({ time, o, h, l, c, v }) => `${nyInputTime(time, true).replace('T', ' ')},${[o, h, l, c, v]}`,
    ),
  );

test('a minute file is sorted, a repeated minute keeps its later row, and closed hours are left out', async () => {
  // Minute 2 comes first and again later with prices 7 higher, so both the sorting and the later
  // row are tested. Minute 450 is 17:30 in New York, within the daily pause.
  const rows = [...minutesOf(2, 3), ...minutesOf(0, 3, 7), ...minutesOf(450, 451)];
  const file = minuteFile('NQ.txt', rows);
  expect((await loadTestOhlcv(file, 0, Infinity, undefined, silent)).slice()).toEqual(minutesOf(0, 3, 7));
  // The end is exclusive: the last open minute starts at minute 2, so the period ends at minute 3.
  expect((await testFilePeriod([file], 'firstrate', 'NY', undefined, silent)).end).toBe(ten + 3 * minute);
});

describe('tick files', () => {
  // Two trades share one second, at 100 and then 99; their order in the file is the only thing
  // that tells which came first.
  const march = fileOf(
    'NQH26.csv',
    '2026-03-13 10:00:00,100,1',
    '2026-03-13 10:00:00,99,2',
    '2026-03-17 10:00:00,101,1',
  );
  const june = fileOf('NQM26.csv', '2026-03-13 11:00:00,300,1', '2026-03-17 11:00:00,301,1');
  // June is passed before March, so the expected order can't come from the order of the files.
  const load = (rollover: boolean, end = Infinity) =>
    loadTestTicks([june, march], 'NY', 0, end, undefined, silent, { rollover, instrument: 'NQ' });

  test('count while their contract leads, and trades of one time keep their order', async () => {
    // March leads on the 13th and June on the 17th, so June's 300 and March's 101 drop out.
    expect((await load(true)).bars.slice()).toMatchObject([
      { o: 100, h: 100, l: 100, c: 100, v: 1, contractCode: 'NQ2026H' },
      { c: 99, v: 2, contractCode: 'NQ2026H' },
      { c: 301, contractCode: 'NQ2026M' },
    ]);
  });

  test('of two expiries are not shuffled into one price', async () => {
    await expect(load(false)).rejects.toThrow('NQM26.csv et NQH26.csv');
    // Up to the 14th the March trades at 10:00 all precede the June one at 11:00. Over the full
    // period the two files interleave, which is what gets refused above.
    expect((await load(false, Date.parse('2026-03-14'))).bars).toHaveLength(3);
  });
});

// The symbol keeps one digit of the year while the contract has all four. Spaces and lower case
// are accepted; trailing letters and other roots aren't.
test.each([
  [' nqz6 ', { contract: 'NQ2026Z', root: 'NQ', symbol: 'NQZ6' }],
  ['MNQZ2026', { contract: 'MNQ2026Z', root: 'MNQ', symbol: 'MNQZ6' }],
  ['NQZ2026X', undefined],
  ['ESZ6', undefined],
])('the expiry "%s"', (text, expiry) => expect(parseRithmicExpiry(text, ten)).toEqual(expiry));

// NQ and MNQ are told apart in both directions, and a file named for a month serves that month
// alone.
test.each([
  ['NQ_continuous_UNADJUSTED_1min.txt', 'NQ2026Z', 'continuous'],
  ['NQ_continuous_UNADJUSTED_1min.txt', 'MNQ2026Z', undefined],
  ['MNQ_continuous_absolute_adjusted.zip', 'NQ2026Z', undefined],
  ['NQ_continuous_absolute_adjusted.zip', 'NQ2026Z', 'absolute'],
  ['NQZ26.zip', 'NQ2026Z', 'contract'],
  ['NQZ26.csv', 'NQ2026H', undefined],
])('%s for %s is %s', (name, contract, kind) => expect(firstRateKind({ name }, contract)).toBe(kind));

test('a hole counts from ten minutes on, a whole day too, and neither the pause nor the weekend', () => {
  // Between the bars at 0 and 10 nine minutes are missing, between those at 10 and 21 ten, so only
  // the second stretch counts. The three after minute 21 are too few as well.
  const bars = [...minutesOf(0, 1), ...minutesOf(10, 11), ...minutesOf(21, 22)];
  expect(missingSessions(bars, ten, ten + 25 * minute)).toEqual([
    { from: ten + 11 * minute, to: ten + 21 * minute },
  ]);
  // From Friday's close to Monday evening just one session lies in range, opening on Sunday at
  // 18:00 New York time. Clocks changed that weekend, so both bounds are in summer time.
  expect(missingSessions([], Date.parse('2026-03-06T22:00Z'), Date.parse('2026-03-09T22:00Z'))).toEqual([
    { from: Date.parse('2026-03-08T22:00Z'), to: Date.parse('2026-03-09T21:00Z') },
  ]);
});

describe('the history of an expiry', () => {
  const adjusted = minuteFile('NQ_continuous_absolute_adjusted.txt', minutesOf(0, 20, 215.5));
  const load = (relay: SourceBar[] | undefined, more: Partial<RithmicRequest>) =>
    loadRithmicBacktest(
      {
        connection: relay && {
          connected: true,
          // The range of ten days and 40 minutes makes three blocks. The first two start more than
          // a day before `ten` and fail; the third returns the bars.
          bars: async (_, start) => (start < ten - calendarDay ? Promise.reject(new Error('refus')) : relay),
        },
        expiry: parseRithmicExpiry('NQH6', ten)!,
        start: ten - 10 * calendarDay,
        reportStart: ten,
        end: ten + 40 * minute,
        ticks: [],
        zone: 'NY',
        signal: new AbortController().signal,
        progress: silent,
        ...more,
      },
      (bars, files) => mergeExpiry(bars.slice(), files, silent),
    );

  test('takes Rithmic, then the aligned file, then the ticks, and marks what is still missing', async () => {
    // The trade at 10:15 falls in a minute the aligned file already has and must not show. The two
    // at 10:35 are out of order in the file: the one at second 1 gives the open of 9, the one at
    // second 9 the close of 8.
    const ticks = [
      fileOf('NQH6.csv', '2026-03-03 10:15:00,1,1', '2026-03-03 10:35:09,8,1', '2026-03-03 10:35:01,9,2'),
    ];
    const { bars, notices, summary, gaps } = await load(minutesOf(0, 8), { firstRate: adjusted, ticks });
    expect(bars.slice()).toEqual([
      ...minutesOf(0, 20),
      { time: ten + 35 * minute, o: 9, h: 9, l: 8, c: 8, v: 3, historyBreak: true },
    ]);
    // Minutes 20 to 34 are missing. The empty days before `reportStart` aren't reported, nor are
    // the four minutes after the last bar.
    expect(gaps).toHaveLength(1);
    expect(notices).toEqual(['Rithmic indisponible pour 2 bloc(s).']);
    expect(summary).toEqual([
      'Rithmic · 8 bougies 1 min',
      'FirstRate ajusté aligné · 12 bougies 1 min',
      'Ticks importés · 1 bougie 1 min',
    ]);
  });

  // Seven shared minutes are one short of the eight an offset needs, so only the seven relay bars
  // remain. With no relay at all, the 20 adjusted bars are used as they are, with a notice.
  test.each([
    [minutesOf(0, 7), 7, 'sans chevauchement vérifiable'],
    [undefined, 20, 'Seul le continu ajusté'],
  ])('says when an adjusted file has no proof (%#)', async (relay, length, notice) => {
    const { bars, notices } = await load(relay, { firstRate: adjusted });
    expect([bars.length, notices[1]]).toEqual([length, expect.stringContaining(notice)]);
  });

  test('refuses the ticks of another expiry', async () => {
    // The file holds no trade: its name is enough for the refusal.
    await expect(load([], { ticks: [fileOf('NQM26.csv')] })).rejects.toThrow('pas à NQ2026H · NQM26.csv');
  });
});
