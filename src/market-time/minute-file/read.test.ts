/*
 * Builds small files in memory, as plain text, UTF-16 or hand-made ZIP archives, and checks what
 * the minute reader and the archive aggregation make of them. Most text cases go through
 * `candles`, which records the visitor's arguments as tuples, so order, units and undefined places
 * are compared exactly. Calls without a visitor check the gathered hours, the counts or the
 * refusal instead. Expected hours are on the New York clock, whichever zone the input was written
 * in.
 */
import { crc32 } from 'node:zlib';
import { expect, test } from 'vitest';
import { historicalNqStatisticsRows } from './archive-hours';
import { type MinuteVisitor, readVolatilityFile } from './read';

const file = (content: BlobPart, name = 'nq.csv') => new File([content], name);

/** The candles of a file as its visitor gets them. */
async function candles(content: BlobPart, zone = 'NY', includeUtc = false) {
  const rows: Parameters<MinuteVisitor>[] = [];
  const result = await readVolatilityFile(
    file(content),
    zone,
    undefined,
    undefined,
    (...row) => rows.push(row),
    { includeUtc },
  );
  // A visitor turns the gathering of hours off, so `result` carries its own `rows` key with
  // undefined. The recorded rows must come after the spread, or that key would overwrite them.
  return { ...result, rows };
}

/**
 * The byte order is that of the machine: a little-endian one writes the mark as FF FE, which
 * selects utf-16le. Only the first code unit of a character is kept, so the text must stay within
 * the basic plane.
 */
const wide = (text: string) => new Uint8Array(Uint16Array.from(`\uFEFF${text}`, c => c.charCodeAt(0)).buffer);

// Each case writes the same minute: 14:30 UTC and 16:30+02:00 are both 09:30 in New York in
// January, 30 × 60,000 = 1,800,000 ms into hour 9. The tab case also has decimal commas, so the
// tab must win over the comma as separator.
test.each<[string, BlobPart]>([
  [
    'a header in any order',
    '"Close";"Date";"Time";"Open";"High";"Low";"Vol."\n10,5;2024/01/05;09:30;10;11;9,25;7',
  ],
  ['no header, split stamp', '20240105,09:30:00,10,11,9.25,10.5,7\r\n'],
  ['no header, one stamp', '\n20240105 09:30:00.000\t10,0\t11\t9,25\t10,5\t7\r'],
  ['UTF-16', wide('Timestamp,Open,High,Low,Close,Volume\r\n2024-01-05T14:30Z,10,11,9.25,10.5,7')],
  ['an offset', '2024-01-05 16:30:00+02:00, 10 ,11.,9.25,10.5,7'],
])('reads %s', async (_, content) => {
  const { rows, valid, ignored } = await candles(content);
  expect(rows).toEqual([['2024-01-05', 9, 1_800_000, 10, 11, 9.25, 10.5, 7, undefined]]);
  expect([valid, ignored]).toEqual([1, 0]);
});

// The rows as free sources write them: 100 opens, 101 closes, and 777 contracts are traded.
test.each<[source: string, header: string, row: string, volume?: number]>([
  ['Yahoo', 'Price,Close,High,Low,Open,Volume', '101,103,99,100,777', 777],
  ['TradingView', 'time,open,high,low,close,VWAP,Volume', '100,103,99,101,100.5,777', 777],
  ['TradingView without a volume', 'time,open,high,low,close,VWAP', '100,103,99,101,100.5'],
  [
    'a broker that counts price changes',
    'time,open,high,low,close,tick_volume,spread',
    '100,103,99,101,777,2',
    777,
  ],
  ['Barchart', 'Time,Open,High,Low,Latest,Change,%Change,Volume', '100,103,99,101,1,0.5%,777', 777],
  ['a table that calls its close "last"', 'Date,Open,High,Low,Last,Volume', '100,103,99,101,777', 777],
  ['one that names no volume either', 'Date,Open,High,Low,Last,Contracts', '100,103,99,101,777', 777],
])('a minute of %s has its own open, close and volume', async (_, header, row, volume) => {
  // 14:30 UTC is hour 9 because summer time has not begun on 4 March. Headers whose close has an
  // unknown name are tried as a candle and counted as ignored, so only the rows are compared here.
  const { rows } = await candles(`${header}\n2026-03-04 14:30:00+00:00,${row}`);
  expect(rows).toEqual([['2026-03-04', 9, 1_800_000, 100, 103, 99, 101, volume, undefined]]);
});

test('the zone places the stamps that name none', async () => {
  const line = '2024-07-01 09:30:15.5,10,11,9,10';
  const utc = Date.parse('2024-07-01T09:30:15.500Z');
  const at = async (zone: string) => (await candles(line, zone, true)).rows[0];
  // 30 minutes, 15 seconds and 500 ms make 1,815,500. A stamp taken as New York time has no UTC
  // value, even when it is asked for.
  expect(await at('NY')).toEqual(['2024-07-01', 9, 1_815_500, 10, 11, 9, 10, undefined, undefined]);
  expect(await at('UTC')).toEqual(['2024-07-01', 5, 1_815_500, 10, 11, 9, 10, undefined, utc]);
  // EST stays five hours behind UTC all year: 09:30 becomes 14:30 UTC, which is 10:30 on New
  // York's summer clock.
  expect(await at('EST')).toEqual([
    '2024-07-01',
    10,
    1_815_500,
    10,
    11,
    9,
    10,
    undefined,
    utc + 5 * 3_600_000,
  ]);
});

test.each([
  ['DateTime,Open,High,Low,Close,Volume', ','],
  ['Note;Volume;Date;Time;Close;Low;High;Open', ';'],
  ['Low\tHigh\tTime\tOpen\tClose\tDate', '\t'],
])('a line says the same whether or not its form is the usual one: %s', async (header, separator) => {
  const lines = Array.from({ length: 400 }, (_, index) => {
    // Steps of seven minutes lead from 22:00 UTC on 9 March to 20:33 on 11 March, across New
    // York's change to summer time at 07:00 UTC on 10 March.
    const stamp = new Date(Date.UTC(2024, 2, 9, 22, index * 7)).toISOString();
    const open = 18_000 + (index % 89) / 8;
    // The cells vary in form and validity. Every 31st high lies below its open, and rounding can
    // lift a low above it: at index 96 the open is 18000.875 and the low "18001". The two-byte "é"
    // makes byte and character positions differ.
    const cells: Record<string, string | number> = {
      DateTime: stamp.slice(0, index % 9 ? 19 : 16),
      Date: stamp.slice(0, 10),
      Time: stamp.slice(11, index % 9 ? 19 : 23),
      Open: open,
      High: open + (index % 31 ? 3.25 : -1),
      Low: (open - 0.1).toFixed(index % 16),
      Close: open + 1,
      Volume: index % 5 ? index : '',
      Note: 'é',
    };
    const text = header.split(separator).map(name => cells[name]);
    return text.join(separator).replaceAll('.', separator === ';' ? ',' : '.');
  });
  const fileOf = (rows: string[]) => [header, ...rows].join('\r\n');
  const usual = await candles(fileOf(lines), 'UTC', true);
  // `readText` drops quotes before it splits, so the added quote must change neither the candles
  // nor the counts.
  expect(usual).toEqual(await candles(fileOf(lines.map(line => `"${line}`)), 'UTC', true));
  // Guards against two readings that agree only because both refused nearly everything.
  expect(usual.rows.length).toBeGreaterThan(300);
});

test('lines that are no candle are counted and left out', async () => {
  // Each line breaks one rule of the stamp or the prices. The empty low must not turn into 0,
  // since a low of 0 under an open of 10 would pass as a candle.
  const bad = [
    '2023-02-29,09:30,10,11,9,10',
    '2024-01-05,24:00,10,11,9,10',
    '2024-01-05,09:60,10,11,9,10',
    '05.01.2024,09:30,10,11,9,10',
    '2024-01-05,09:30,0,11,0,10',
    '2024-01-05,09:30,10,9,9,10',
    '2024-01-05,09:30,10,11,,10',
    '2024-01-05,09:30',
  ];
  // The good line comes first because it settles the separator and the split date and time columns
  // for the rest. Its volume "." is no number and reaches the visitor as undefined, without
  // costing the candle.
  const { rows, ignored } = await candles(`2024-01-05,09:30,10,11,9,10,.\n${bad.join('\n')}`);
  expect(rows).toEqual([['2024-01-05', 9, 1_800_000, 10, 11, 9, 10, undefined, undefined]]);
  expect(ignored).toBe(bad.length);
});

test('minutes in any order become the hours of their trading dates', async () => {
  const { rows, valid } = await readVolatilityFile(
    file(`2024-01-07,17:59,1,1,1,1
2024-01-08,00:01,21,22,20,21
2024-01-07,18:05,12,15,11,14
2024-01-07,18:00,10,13,9,12
2024-01-07,18:05,1,16,1,13
2024-01-05,16:59,5,6,4,5
2024-01-05,18:00,5,6,4,5`),
  );
  // Sunday from 18:00 belongs to Monday's date, and hour 18 sorts before hour 0. Its open 10 comes
  // from 18:00; of the two lines at 18:05 the later one gives the close, 13.
  expect(rows).toEqual([
    ['2024-01-05', 16, 5, 6, 4, 5],
    ['2024-01-08', 18, 10, 16, 1, 13, 0, 21, 22, 20, 21],
  ]);
  // Minutes of closed hours, such as Sunday 17:59 and Friday 18:00, count as valid though they
  // enter no row.
  expect(valid).toBe(7);
});

test('a file without candles of open hours, a binary file and an abort end the reading', async () => {
  const closed = '2024-01-06,10:00,1,1,1,1';
  await expect(readVolatilityFile(file(closed))).rejects.toThrow(
    'Aucune bougie OHLC valide dans les heures Globex.',
  );
  // With a visitor no hours are gathered, so one valid candle is enough even on a Saturday.
  expect((await candles(closed)).valid).toBe(1);
  await expect(readVolatilityFile(file('x'.repeat(20_000)))).rejects.toThrow(/^Format illisible/);
  const abort = new AbortController();
  // The abort comes from within the progress report; the check after the pause then rejects with
  // the abort's own reason.
  const reading = readVolatilityFile(file(closed), 'NY', () => abort.abort('assez'), abort.signal);
  await expect(reading).rejects.toBe('assez');
});

/** An archive with its members packed, or only stored, as ZIP programs do. */
async function zip(
  members: Record<string, string>,
  { flags = 0, cut = 0, flip = -1, stored = false } = {},
): Promise<File> {
  const parts: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  const record = (length: number, values: [at: number, size: 2 | 4, value: number][]) => {
    const view = new DataView(new ArrayBuffer(length));
    for (const [at, size, value] of values)
      if (size === 2) view.setUint16(at, value, true);
      else view.setUint32(at, value, true);
    return new Uint8Array(view.buffer);
  };
  const sizeOf = (list: Uint8Array[]) => list.reduce((sum, { length }) => sum + length, 0);
  for (const [name, text] of Object.entries(members)) {
    const plain = new Blob([text]).stream();
    const content = stored ? plain : plain.pipeThrough(new CompressionStream('deflate-raw'));
    const packed = new Uint8Array(await new Response(content).arrayBuffer());
    const label = new TextEncoder().encode(name);
    // The offset must be taken before this member's parts are pushed, as it points to the start of
    // its local header.
    const [nameLength, offset] = [label.length, sizeOf(parts)];
    // The checksum and both sizes stand only here; the local header leaves them zero.
    // `text.length` equals the byte count only for ASCII members.
    directory.push(
      record(46, [
        [0, 4, 0x02014b50],
        [8, 2, flags],
        [10, 2, stored ? 0 : 8],
        [16, 4, crc32(text)],
        [20, 4, packed.length],
        [24, 4, text.length],
        [28, 2, nameLength],
        [42, 4, offset],
      ]),
      label,
    );
    // Only the local header declares these three bytes, so a reader that takes the extra length
    // from the directory would start the data too early.
    const extra = new Uint8Array(3);
    const header = record(30, [
      [0, 4, 0x04034b50],
      [26, 2, nameLength],
      [28, 2, extra.length],
    ]);
    // Flips one bit after the checksum was computed, at a given fraction of the packed bytes.
    if (flip >= 0) packed[Math.floor(packed.length * flip)] ^= 16;
    parts.push(header, label, extra, packed);
  }
  // Four bytes of archive comment follow the end record, so it can't be found at a fixed distance
  // of 22 bytes from the end.
  const end = record(22 + 4, [
    [0, 4, 0x06054b50],
    [12, 4, sizeOf(directory)],
    [16, 4, sizeOf(parts)],
    [20, 2, 4],
  ]);
  const bytes = await new Blob([...parts, ...directory, end] as BlobPart[]).arrayBuffer();
  return file(bytes.slice(0, bytes.byteLength - cut), 'NQ.ZIP');
}

test('a ZIP archive gives its one data file, or says why it cannot', async () => {
  const text = '2024-01-05,09:30,10,11,9,10\n'.repeat(500);
  const members = { 'read.me': 'x', 'a/data.csv': text, '__MACOSX/._data.csv': 'x' };
  expect(await readVolatilityFile(await zip(members))).toMatchObject({ name: 'NQ.ZIP', valid: 500 });
  const long = { 'data.csv': text.repeat(10) };
  expect(await readVolatilityFile(await zip(long, { stored: true }))).toMatchObject({ valid: 5000 });
  // A flipped bit in stored text still leaves readable lines, so the checksum has to reveal it.
  // Flag 1 marks a member as encrypted, and the cut leaves the archive comment shorter than
  // declared.
  const refused: [File, string][] = [
    [await zip(long, { stored: true, flip: 0.6 }), 'Archive ZIP illisible.'],
    [await zip({ 'a.txt': text, 'b.csv': text }), 'Cette archive contient plusieurs fichiers de données.'],
    [await zip({ 'read.me': text }), 'Archive CSV/TXT non prise en charge.'],
    [await zip(members, { flags: 1 }), 'Archive CSV/TXT non prise en charge.'],
    [await zip(members, { cut: 1 }), 'Archive ZIP illisible.'],
  ];
  const minute = (_: unknown, at: number) =>
    `2024-01-05,${String(9 + Math.floor(at / 60)).padStart(2, '0')}:${String(at % 60).padStart(2, '0')},${20_000 + at},${20_010 + at},${19_990 + at},${20_001 + (at % 7)}`;
  const varied = { 'nq.csv': Array.from({ length: 400 }, minute).join('\n') };
  // Damage may first show as odd lines or as a failed inflation, depending on its place. The
  // reader drains the stream after an error so that the archive's message wins.
  for (const flip of [0.1, 0.3, 0.5, 0.7, 0.9])
    refused.push([await zip(varied, { flip }), 'Archive ZIP illisible.']);
  for (const [archive, message] of refused)
    await expect(readVolatilityFile(archive)).rejects.toThrow(message);
});

test('the hours of an archive follow the New York offset of each minute', () => {
  const times = ['2024-03-08T21:59Z', '2024-03-10T22:00Z', '2024-03-10T22:59Z', '2024-03-10T23:00Z'];
  const prices = [40_000, 50_000, 60_000, 70_000];
  // From this second on the offset is four hours. With the winter offset, 22:00 UTC would be
  // 17:00, a closed hour, and the minute would be lost instead of opening hour 18.
  const summer = Date.parse('2024-03-10T07:00Z') / 1000;
  const rows = historicalNqStatisticsRows({
    time: times.map(time => Date.parse(time) / 1000),
    o: prices,
    h: prices,
    l: prices,
    c: prices,
    scale: 10_000,
    metadata: {
      utcOffsets: [
        [0, -18_000],
        [summer, -14_400],
      ],
    },
  });
  expect(rows).toEqual([
    ['2024-03-08', 16, 4, 4, 4, 4],
    ['2024-03-11', 18, 5, 6, 5, 6, 19, 7, 7, 7, 7],
  ]);
});
