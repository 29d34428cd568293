/*
 * Checks how text files of trades become ticks, and ticks become the bars of a replay. The first
 * tests feed single lines, file names, encodings and refused contents to the readers. The later
 * ones write small files with `linesOf` or long ones with `tape`, run `inspectTickFile` over them,
 * and compare what `findTradeRange` and `readReplayTicks` give with and without its notes. A
 * source without notes serves as the yardstick there, so both ways must agree.
 */
import { expect, test } from 'vitest';
import type { Span } from '../../../market-time/types';
import { readTickLines } from './read-lines';
import { findTradeRange, inspectTickFile, scanReplayTransactions } from './scans';
import { readReplayTicks } from './tick-bars';
import { tickFileContract } from './tick-line';
import type { TickSource, TickZone } from './types';

/**
 * The Z matters: without it, `Date.parse` would take the text in the zone of the machine that runs
 * the tests.
 */
const utc = (text: string) => Date.parse(`${text}Z`);
const fileOf = (content: BlobPart, name = 'ticks.txt') => new File([content], name);
const inUtc = { zone: 'UTC' } as const;

// A time of undefined means that the line must give no trade. New York is at UTC−5 on 1 March, so
// 09:30 becomes 14:30, while a written offset or Z overrides the zone. On 3 November 01:30 comes
// twice and the earlier one counts, at UTC−4; on 10 March 02:30 does not exist. Digits after the
// third decimal of a second are dropped.
test.each<[string, TickZone, string | undefined]>([
  ['2024-03-01 09:30:00.5,100.25,2', 'NY', '2024-03-01T14:30:00.500'],
  ['2024/03/01;09:30:00:05;100,25;2;ask', 'NY', '2024-03-01T14:30:00.050'],
  [' "20240301"\t"09:30:00.123456"\t"100,25"\t2', 'NY', '2024-03-01T14:30:00.123'],
  ['3/1/2024 09:30:00,100.25,2', 'UTC', '2024-03-01T09:30:00'],
  ['2024-03-01T09:30:00Z,100.25,2', 'NY', '2024-03-01T09:30:00'],
  ['2024-07-01T09:30:00.1-05:30,100.25,2', 'NY', '2024-07-01T15:00:00.100'],
  ['2024-07-01 09:30:00,100.25,2', 'EST', '2024-07-01T14:30:00'],
  ['2024-11-03 01:30:00,100.25,2', 'NY', '2024-11-03T05:30:00'],
  ['2024-03-10 02:30:00,100.25,2', 'NY', undefined],
  ['2024-02-30 09:30:00,100.25,2', 'NY', undefined],
  ['2024-03-01 24:00:00,100.25,2', 'UTC', undefined],
  ['2024-03-01 09:30:60,100.25,2', 'UTC', undefined],
  ['2024-03-01 09:30:00+2400,100.25,2', 'UTC', undefined],
  ['2024-03-01 09:30:00,100.25', 'UTC', undefined],
  ['"2024-03-01","09:30:00","100,25","2"', 'UTC', '2024-03-01T09:30:00'],
  ['2024-03-01 09:30:00,-100.25,2', 'UTC', undefined],
  ['2024-03-01 09:30:00,0,2', 'UTC', undefined],
  ['2024-03-01,09:30:00,100.25,100,100.25,2', 'UTC', '2024-03-01T09:30:00'],
  ['2024-03-01;09:30:00;100,25;100;100,25;2', 'UTC', '2024-03-01T09:30:00'],
])('the line %j in zone %s', async (line, zone, time) => {
  // What the reader keeps of an earlier line must not show.
  const file = fileOf(`2024-03-01 09:30:00+01:00,1,1\n2024-03-01 09:29:59,1,1\n${line}\n`);
  const trades: unknown[] = [];
  // The values are copied at once, because a reader such as `createUsualLineReader` refills one
  // tick object for each line.
  await readTickLines(file, { zone }, tick => trades.push(tick && [tick.time, tick.price, tick.volume]));
  expect(trades[2]).toEqual(time && [utc(time), 100.25, 2]);
});

// The year keeps as many digits as the name gives it and moves before the month letter. A letter
// directly after the year spoils the match, whereas a space, an underscore or the extension ends
// it.
test.each([
  ['ENQ_2024H.txt', 'ENQ2024H'],
  ['nqz24.csv', 'NQ24Z'],
  ['MNQ H5 trades.txt', 'MNQ5H'],
  ['NQ_H2024_part2.txt', 'NQ2024H'],
  ['NQH24x.txt', ''],
])('the name %s tells the contract %j', (name, code) => expect(tickFileContract(name)).toBe(code));

/**
 * Holds a heading, all three kinds of line break, an empty line and a last line without a break.
 * The trade at 101 has no volume, so only 100 and 102 may come out.
 */
const text =
  'Date,Prix,Volume\r\n2024-03-01 09:30:00,100,1\r2024-03-01 09:30:01,101,0\n\n2024-03-01 09:30:02,102,3';
const little = (content: string) => Buffer.from(content, 'utf16le');

test.each([
  ['UTF-8', Buffer.from(`\ufeff${text}`)],
  ['UTF-16 LE', little(text)],
  ['marked UTF-16 LE', little(`\ufeff${text}`)],
  ['UTF-16 BE', little(text).swap16()],
  ['marked UTF-16 BE', little(`\ufeff${text}`).swap16()],
])('a file in %s gives its trades, but none without volume', async (_, bytes) => {
  const prices: number[] = [];
  await scanReplayTransactions(fileOf(bytes), 0, Infinity, 'UTC', undefined, (_, price) =>
    prices.push(price),
  );
  expect(prices).toEqual([100, 102]);
});

// Candles are refused both by their heading and, where there is none, by a row with five values
// after the stamp.
test.each([
  [fileOf(text, 'ticks.zip'), /archives ZIP/],
  [fileOf('x'.repeat(20_000)), /non reconnu/],
  [fileOf('Time,Open,High,Low,Close\n'), /transactions individuelles/],
  [fileOf('2024-03-01 09:30:00,18000,18010,17995,18005,900\n'), /transactions individuelles/],
  [fileOf(''), /une date, un prix et un volume/],
])('bad file %# is refused', async (file, message) => {
  await expect(scanReplayTransactions(file, 0, Infinity, 'UTC', undefined, () => {})).rejects.toThrow(
    message,
  );
});

const linesOf = (...trades: string[]) => fileOf(trades.map(trade => `2024-03-${trade}\n`).join(''));

test.each([
  ['in order', ['04 09:00:00', '04 10:00:05', '04 10:30:00', '04 11:00:00']],
  ['out of order', ['04 11:00:00', '04 10:30:00', '04 09:00:00', '04 10:00:05']],
])('the trades at both ends of a range are found in a file %s', async (_, stamps) => {
  const file = linesOf(...stamps.map(stamp => `${stamp},100,1`));
  const { coverage } = await inspectTickFile(file, inUtc);
  const range = { start: utc('2024-03-04T10:00:00'), end: utc('2024-03-04T11:00:00') };
  // The end is exclusive, so the trade at 11:00:00 stays out and 10:30:00 is the last. The answer
  // must be the same whether or not the coverage is known.
  for (const source of [{ file, coverage }, { file }])
    expect(await findTradeRange([source], range, inUtc)).toEqual({
      first: utc('2024-03-04T10:00:05'),
      last: utc('2024-03-04T10:30:00'),
    });
});

test('bars go by the time of the trades, not by their files or lines; the daily pause is in no day', async () => {
  // All trades of 15:00 fall in one second. The one at 22:30 is at 17:30 in New York, inside the
  // daily pause, and the one on 6 March lies behind the range, which makes it `nextTick`.
  const files = [
    linesOf('04 15:00:00.900,103,1', '04 15:00:00.500,105,1', '04 22:30:00,90,1', '06 15:00:00,1,1'),
    linesOf(
      '04 15:00:00.000,101,2',
      '04 15:00:00.000,100,1',
      '04 15:00:00.200,105,1',
      '04 15:00:00.900,104,1',
    ),
  ];
  const range = { start: utc('2024-03-05T00:00:00'), end: utc('2024-03-06T00:00:00') };
  const { seconds, minutes, daily, nextTick } = await readReplayTicks(
    files.map(file => ({ file })),
    range,
    inUtc,
  );
  const time = utc('2024-03-04T15:00:00');
  // At equal times the order of files and lines decides: 101 opens as the first at .000, and 104
  // closes because its file comes after that of 103. The high of 105 is reached at .200 and .500,
  // and the earlier time counts. The volume is 2 from the first file and 5 from the second.
  const bar = { time, o: 101, h: 105, l: 100, c: 104, v: 7, hTime: time + 200, lTime: time };
  expect([seconds.at(0), minutes[0]]).toEqual([bar, bar]);
  expect(daily).toEqual([{ ...bar, time: utc('2024-03-03T23:00:00') }]);
  expect([...seconds.slice(1)]).toMatchObject([{ time: utc('2024-03-04T22:30:00'), c: 90 }]);
  expect([seconds.at(-1)?.c, seconds.at(2), nextTick]).toEqual([90, undefined, utc('2024-03-06T15:00:00')]);
});

/** A trade every few seconds, in each form that a line may have. */
function tape(from: string, to: string): string[] {
  const lines: string[] = [];
  // Steps run from 7.3 to 9.744 seconds, so trades fall on uneven milliseconds, yet the same
  // bounds give the same tape every time.
  for (let time = utc(from), index = 0; time < utc(to); time += 7300 + (index % 5) * 611, index++) {
    const [date, clock] = new Date(time).toISOString().slice(0, -1).split('T');
    const price = 20_000 + ((index * 37) % 91) / 4;
    // Every fiftieth line, the first included, has the T, Z and semicolon form, so a reader must
    // change forms in the middle of a file.
    lines.push(index % 50 ? `${date} ${clock},${price},${1 + (index % 3)}` : `${date}T${clock}Z;${price};1`);
  }
  return lines;
}
const allOf = async (sources: TickSource[], range: Span) => {
  const bars = await readReplayTicks(sources, range, inUtc);
  // The seconds may be packed; spreading them lets `toEqual` compare bar by bar.
  return { ...bars, seconds: [...bars.seconds] };
};

test('a load that begins where the import noted its range gives what the whole file gives', async () => {
  const file = fileOf(tape('2024-03-01T15:00', '2024-03-08T15:00').join('\n'));
  const { coverage, index } = await inspectTickFile(file, inUtc);
  // Starts almost six days into the tape, so plenty of earlier trades are left to the notes.
  const range = { start: utc('2024-03-07T14:31'), end: utc('2024-03-07T16:00') };
  expect(index.bytes).toHaveLength(index.minutes.length);
  expect(await allOf([{ file, coverage, index }], range)).toEqual(await allOf([{ file }], range));
  expect(await findTradeRange([{ file, coverage, index }], range, inUtc)).toEqual(
    await findTradeRange([{ file }], range, inUtc),
  );
});

test('a file that was imported again after it had grown counts once, and files that follow each other whole', async () => {
  const lines = tape('2024-03-04T15:00', '2024-03-04T18:00');
  const part = async (from: number, to?: number) => {
    const file = fileOf(lines.slice(from, to).join('\n'));
    return { file, ...(await inspectTickFile(file, inUtc)) };
  };
  // Five steps take 42.61 seconds, which puts trade 700 at 16:39:25.4, within the first range
  // below. Trades 702 and 703 of the shared pairs follow in that same minute, where whole minutes
  // cannot tell the files apart. The last pair has the later file first.
  const files = [
    [await part(0, 700), await part(0)],
    [await part(0, 700), await part(700)],
    // They share some trades inside a minute.
    [await part(0, 704), await part(702)],
    [await part(702), await part(0, 704)],
  ];
  // The files lie in the seconds of the replay, and in the noted minutes long before it.
  for (const day of ['04', '20']) {
    const range = { start: utc(`2024-03-${day}T16:00`), end: utc(`2024-03-${day}T19:00`) };
    const whole = await allOf([await part(0)], range);
    for (const sources of files) expect(await allOf(sources, range)).toEqual(whole);
  }
});
