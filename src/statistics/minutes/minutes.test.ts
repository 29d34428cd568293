/*
 * Checks the path of minute candles into the statistics, from lines of a text file or bytes of a
 * packed year to trading dates, minutes since the Globex open and wider candles. Spies and
 * collecting callbacks take the place of the visitors, so the tests compare the arguments of their
 * calls.
 */
import { expect, test, vi } from 'vitest';
import type { MinuteVisitor } from '../../market-time/minute-file/read';
import { readStatisticsMinutes } from './history-minutes';
import { intradayCandles } from './intraday-candles';
import { intradaySlot, localMinuteReader, minuteLabel } from './session-minutes';
import { decodeMinuteArchive } from './yearly-archive';

test('minutes are placed from the Globex open on', () => {
  const visit = vi.fn();
  const place = localMinuteReader(visit);
  place('2024-01-07', 18, 300_000, 1, 2, 1, 2, 9);
  place('2024-01-08', 16, 3_570_000, 1, 2, 1, 2, undefined);
  place('2024-01-08', 17, 600_000, 1, 2, 1, 2, undefined);
  // 16:00 lies 22 hours after the open, so 22 × 60 + 59 gives minute 1379. The evening of the 7th
  // counts for the 8th, and the row of hour 17 leaves no call.
  expect(visit.mock.calls).toEqual([
    ['2024-01-08', 5, 1, 2, 1, 2, 300_000, 9],
    ['2024-01-08', 1379, 1, 2, 1, 2, 82_770_000, undefined],
  ]);
  expect([intradaySlot(7, 5), intradaySlot(7.5, 0.25)]).toEqual([5, 7.5]);
  expect([minuteLabel(0), minuteLabel(390), minuteLabel(930.5, true)]).toEqual([
    '18:00',
    '00:30',
    '09:30:30',
  ]);
});

test('candles are the same whatever the order of a day, and a day that comes back is refused', () => {
  const build = (minutes: number[]) => {
    const emit = vi.fn();
    const { add, finish } = intradayCandles(5, date => date !== '2024-01-09', emit);
    for (const date of ['2024-01-08', '2024-01-09'])
      for (const minute of minutes)
        add(date, minute, minute + 1, minute + 3, minute, minute + 2, minute * 60_000);
    finish();
    return emit.mock.calls.sort(([, a], [, b]) => a - b);
  };
  const minutes = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 1380];
  // Slot 0 opens with minute 0 and takes its high (4 + 3) and close (4 + 2) from minute 4. Minute
  // 1380, past the session, and the date that the filter turns down leave no candle.
  expect(build(minutes)).toEqual([
    ['2024-01-08', 0, 1, 7, 0, 6],
    ['2024-01-08', 5, 6, 12, 5, 11],
  ]);
  expect(build(minutes.toReversed())).toEqual(build(minutes));
  const { add } = intradayCandles(1, () => true, vi.fn());
  const day = (date: string) => () => add(date, 0, 1, 1, 1, 1, 0);
  day('2024-01-09')();
  // Stepping back to an earlier date is accepted; coming back to a day already left throws.
  day('2024-01-08')();
  expect(day('2024-01-09')).toThrow('Trie le fichier par date et heure avant l’analyse en minutes.');
});

test('a packed year is unpacked, and a cut one is refused', () => {
  // 2024-01-08 is day 19730; 100.25 points are 401 quarters.
  const block = [0x12, 0x4d, 2, 0, 0, 0xa2, 0x06, 4, 1, 3, 3, 3, 0, 0, 0];
  const visit = vi.fn();
  decodeMinuteArchive(Uint8Array.from([...block, 0x13, 0x4d, 0, 0]), visit);
  // The bytes 0xa2 0x06 are 34 + 6 × 128 = 802, even and so +401. The close step 3 is odd and
  // means −2: 399 quarters, from which the next open steps to 397. The second day has no rows and
  // gives no call.
  expect(visit.mock.calls).toEqual([
    ['2024-01-08', 0, 100.25, 101.25, 100, 99.75, 0],
    ['2024-01-08', 3, 99.25, 99.25, 99.25, 99.25, 180_000],
  ]);
  // The cuts fall inside the row count, inside a two-byte number and just before the last close.
  for (const cut of [3, 6, 14])
    expect(() => decodeMinuteArchive(Uint8Array.from(block.slice(0, cut)), vi.fn())).toThrow(
      'Archive intrajournalière incomplète.',
    );
});

test('the archive is handed over from its oldest minute on, whichever way its file is sorted', async () => {
  const start = Date.parse('2024-01-08T00:00Z');
  const lines = Array.from({ length: 17_000 }, (_, index) => {
    const [date, time] = new Date(start + index * 60_000).toISOString().split('T');
    const price = index === 1 ? 101.123456 : 100 + index / 4;
    return `${date},${time.slice(0, 5)},${price},${price + 1},${price - 1},${price},${index % 2 ? index : ''}`;
  });
  async function read(text: string[], source?: 'nq') {
    const rows: Parameters<MinuteVisitor>[] = [];
    const percents: number[] = [];
    const file = new File([text.join('\n')], 'nq.csv');
    await readStatisticsMinutes(
      { file, zone: 'NY', source },
      percent => percents.push(percent),
      undefined,
      (date, hour, elapsed, o, h, l, c, v) => rows.push([date, hour, elapsed, o, h, l, c, v]),
    );
    return { rows, percents };
  }
  const ascending = await read(lines, 'nq');
  const descending = await read(lines.toReversed(), 'nq');
  expect(ascending.rows[1]).toEqual([
    '2024-01-08',
    0,
    60_000,
    101.123456,
    102.123456,
    100.123456,
    101.123456,
    1,
  ]);
  // The source `nq` leaves out the hour from 17:00; without a source, every line comes through, as
  // checked below.
  expect(ascending.rows.some(([, hour]) => hour === 17)).toBe(false);
  expect(descending.rows).toEqual(ascending.rows);
  expect(descending.percents.at(-1)).toBe(100);
  expect(descending.percents).toEqual(descending.percents.toSorted((a, b) => a - b));
  expect((await read(lines)).rows).toHaveLength(lines.length);
  expect((await read(lines.slice(0, 1), 'nq')).rows).toHaveLength(1);
});
