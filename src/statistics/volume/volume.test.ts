/*
 * Checks the volume statistics from the packed archive to the ranking of trades, with small inputs
 * whose results can be worked out by hand. The candle tests share one list of minutes and one
 * helper, and the tests of trade windows share a date in May. Nothing depends on the current time,
 * since `now` is passed in where a live window is tested.
 */
import { expect, test } from 'vitest';
import type { Selection } from '../selection/selection';
import { choose } from '../selection/selection.fixture';
import { historicalVolumeStats } from './historical-volume';
import { volumeStatRanking, volumeStatTotals } from './trade-volumes';
import { volumeStatHorizon, volumeStatWindow } from './trade-windows';
import { decodeVolumeArchive } from './volume-archive';

test('a packed day is read, and a cut one refused', () => {
  const bytes = Uint8Array.from('0c4d020000a2060e990101021554'.match(/../g)!, pair =>
    Number.parseInt(pair, 16),
  );
  const rows: string[] = [];
  decodeVolumeArchive(bytes, (...row) => rows.push(row.join(' ')));
  expect(rows).toEqual(['2024-01-02 0 100.25 102 153 0', '2024-01-02 1 102.25 99.5 84 60000']);
  expect(() => decodeVolumeArchive(bytes.subarray(0, -1), () => {})).toThrow('Archive de volume incomplète.');
});

/**
 * Date, minutes since the 18:00 open, open, close and volume; minute 931 is thus 09:31 in New
 * York. The volumes 7, 10, 1500 and 0 make 1517 contracts in four minutes. The zero is a usable
 * volume, the undefined one counts as missing.
 */
const minutes: [string, number, number, number, number | undefined][] = [
  ['2024-01-30', 0, 100, 101, 7],
  ['2024-01-30', 930, 101, 102, 10],
  ['2024-01-31', 931, 102, 99, 1500],
  ['2024-01-31', 932, 99, 200, undefined],
  ['2024-02-01', 0, 99, 99, 0],
];
const stats = (selection: Selection, rows = minutes) =>
  historicalVolumeStats(selection, visit => {
    for (const row of rows) visit(...row, row[1] * 60_000);
  });

// The number of periods changes with the selection, but the contracts and minutes behind them must
// not, even where one session belongs to several windows.
test.each([
  [choose('1min'), 4, '2024-01-31 · 09:31 NY 1500 bear'],
  [choose('', { group: 'hour' }), 4, '2024-01-31 · 09:00 NY 1500 bear'],
  [choose('', { group: 'month' }), 2, '2024-01-30 → 2024-01-31 1517 bear'],
  [choose('2d'), 2, '2024-01-30 → 2024-01-31 1517 bear'],
])('every contract is counted once: %#', async (selection, total, largest) => {
  const result = await stats(selection);
  expect(result).toMatchObject({ total, minuteVolume: 1517, minutes: 4, missing: 1 });
  const { label, volume, side } = result.largest[0];
  expect(`${label} ${volume} ${side}`).toBe(largest);
});

test('bands go by digits, hours filter minutes, and dates must rise', async () => {
  // The keys stand in the order in which the volumes 7, 10, 1500 and 0 first open a band.
  expect([...(await stats(choose('1min'))).distribution.keys()]).toEqual([1, 2, 4, 0]);
  // Only minutes 930 and 931 have both the hour 9 and a volume: 10 + 1500.
  expect((await stats(choose('', { filters: { hour: new Set([9]) } }))).minuteVolume).toBe(1510);
  await expect(stats(choose(''), [...minutes].reverse())).rejects.toThrow('Trie le fichier');
});

/**
 * New York is four hours behind UTC in May, hence the fixed offset.
 */
const may = (text: string) => Date.parse(`2024-05-${text}-04:00`);
const day = { date: '2024-05-13', time: '' };

// The live case has `now` one millisecond before 10:00, as the end is exclusive and lies at `now`
// + 1. A session from minute 0 falls on the 14th, one from minute 1320 still on the 13th. 10 May
// 2024 is a Friday, so five sessions open from Sunday the 12th to Thursday the 16th, and the last
// closes on the 17th.
test.each([
  [volumeStatWindow({ ...day, minutes: 1 }), '13T18:00', '13T18:01'],
  [volumeStatWindow({ ...day, minutes: 1, now: may('14T10:00') - 1 }), '14T09:59', '14T10:00'],
  [volumeStatWindow({ ...day, session: { start: 0, end: 120 } }), '14T00:00', '14T02:00'],
  [
    volumeStatWindow({ ...day, session: { start: 1320, end: 1440 }, time: '23:00:30' }),
    '13T23:00:30',
    '14T00:00',
  ],
  [volumeStatHorizon('2024-05-10', { sessions: 5 }), '12T18:00', '17T17:00'],
  [volumeStatHorizon('2024-05-01', { months: 1 }), '01T18:00', '31T17:00'],
])('the window of trades %#', (window, start, end) =>
  expect(window).toEqual({ start: may(start), end: may(end) }),
);

test('a start in the break gives no window; a month from the 31st ends with a shorter one', () => {
  // 17:30 lies before the 18:00 opening, so it is taken as that of the 14th, after the close at
  // 17:00.
  expect(volumeStatWindow({ ...day, time: '17:30' })).toBeUndefined();
  // February 2024 has no 31st, so its 29th is used. The last session opens the day before and
  // closes on the 29th.
  expect(volumeStatHorizon('2024-01-31', { months: 1 })!.end).toBe(Date.parse('2024-02-29T17:00-05:00'));
});

test('totals list the units with trades, the last one cut at the end', () => {
  // A twelfth of a minute is 5000 ms. The trade at 12,000 falls on the exclusive end and is left
  // out, and the unit from 5000 has no trades and so no row.
  const totals = volumeStatTotals({ start: 0, end: 12_000 }, 1 / 12);
  for (const time of [11_000, 0, 4999, 12_000]) totals.add(time, 100, 2);
  expect(totals.result().rows).toEqual([
    { start: 0, end: 5000, volume: 4, trades: 2, first: 0, last: 4999 },
    { start: 10_000, end: 12_000, volume: 2, trades: 1, first: 11_000, last: 11_000 },
  ]);
});

test('a ranking that lets finished seconds go ranks the same, and refuses to go back to them', () => {
  // Trades 300 ms apart at two alternating prices fill two levels a second, so a room of 150 is
  // passed after some 75 seconds, and again and again over the 1500 seconds.
  const [whole, bounded] = [volumeStatRanking(true), volumeStatRanking(true, 150)];
  for (let trade = 0; trade < 5000; trade++)
    for (const ranking of [whole, bounded])
      ranking.add(trade * 300, 100 + (trade % 2), 1 + ((trade * 37) % 91));
  expect(bounded.result()).toEqual(whole.result());
  expect(bounded.result().rows).toHaveLength(100);
  // Time 0 lies in the seconds already let go, whose levels can no longer be added to.
  expect(() => bounded.add(0, 100, 1)).toThrow('Trie le fichier');
});
