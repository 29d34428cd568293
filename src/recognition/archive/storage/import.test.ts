/*
 * Checks the import of a trader's file from its text to the finished columns, and the refusals on
 * the way. `row` writes one candle and `read` puts a header above the rows and imports them as a
 * file, so each test states only the stamps, prices or volumes that matter to it.
 */
import { expect, test } from 'vitest';
import { nyMinute } from '../new-york';
import type { ArchiveZone } from '../types';
import { readImportedNqArchive } from './import';

const read = (rows: readonly string[], zone: ArchiveZone = 'NY', name = 'nq.csv') =>
  readImportedNqArchive(
    new File([`Date,Time,Open,High,Low,Close,Volume\n${rows.join('\n')}`], name),
    zone,
    () => {},
  );
/**
 * Only the first space becomes a comma, which splits the stamp into the Date and Time columns. An
 * empty volume leaves its field blank.
 */
const row = (stamp: string, price = 20_000, volume: number | '' = 10) =>
  `${stamp.replace(' ', ',')},${price},${price + 1},${price - 1},${price},${volume}`;

test('a file sorted newest first gives rising minutes, and only unexpected gaps are counted', async () => {
  const stamps = [
    '2025-03-07 16:57',
    '2025-03-07 16:58',
    '2025-03-07 16:59',
    // The clocks go forward over this weekend.
    '2025-03-09 18:00',
    '2025-03-09 18:01',
    '2025-03-09 18:02',
    '2025-03-09 18:04',
  ];
  // The oldest candle has no volume: it is read as 0 and left out of `volumeRows`, hence 6 of 7.
  const rows = stamps.map((stamp, index) => row(stamp, 20_000 + index, index ? 10 : ''));
  const data = await read(rows.reverse());
  expect(Array.from(data.c, close => close / data.scale)).toEqual([0, 1, 2, 3, 4, 5, 6].map(i => 20_000 + i));
  // Only the step from 18:02 to 18:04 is a gap. The closure from Friday 16:59 to Sunday 18:00 is
  // expected and stays 0.
  expect([...data.gaps]).toEqual([0, 0, 0, 0, 0, 0, 1]);
  expect([...data.v]).toEqual([0, 10, 10, 10, 10, 10, 10]);
  expect(data.metadata).toMatchObject({
    count: 7,
    start: '2025-03-07T21:57:00.000Z',
    end: '2025-03-09T22:04:00.000Z',
    volumeRows: 6,
  });
  const { utcOffsets } = data.metadata;
  // New York is five hours behind UTC on Friday and four on Sunday, so 16:57 is 21:57 UTC and
  // 18:04 is 22:04 UTC.
  expect(utcOffsets.map(([, offset]) => offset)).toEqual([-18_000, -14_400]);
  expect([data.time[0], data.time[6]].map(time => nyMinute(time, utcOffsets))).toEqual([
    16 * 60 + 57,
    18 * 60 + 4,
  ]);
});

test('the zone tells how stamps without an offset are read', async () => {
  const summer = ['2025-07-01 09:30', '2025-07-01 09:31', '2025-07-01 09:32'].map(stamp => row(stamp));
  const starts = await Promise.all(
    (['NY', 'UTC', 'EST'] as const).map(async zone =>
      (await read(summer, zone)).metadata.start.slice(11, 16),
    ),
  );
  // In July 09:30 in New York is 13:30 UTC. EST keeps its five hours in summer too and gives
  // 14:30.
  expect(starts).toEqual(['13:30', '09:30', '14:30']);
});

const minutes = ['2025-03-05 10:00', '2025-03-05 10:01', '2025-03-05 10:02'];

// Candles are numbered from 1 in the order of the file, without the header, so the trader can find
// the refused one.
test.each<[string, readonly string[], string]>([
  [
    'a second inside a minute',
    [row(minutes[0]), row('2025-03-05 10:01:30')],
    'Bougie 2 : chaque horodatage doit',
  ],
  ['a minute twice', [row(minutes[0]), row(minutes[1]), row(minutes[1])], 'Bougie 3 : horodatage en double.'],
  ['two directions', [row(minutes[0]), row(minutes[2]), row(minutes[1])], 'Trie le fichier par date'],
  ['a price beyond the columns', [row(minutes[0]), row(minutes[1], 214_749)], 'Bougie 2 : prix NQ hors'],
  ['a candle of tomorrow', [row(minutes[0]), row('2062-03-05 10:00')], 'Bougie 2 : horodatage postérieur'],
  ['a volume in fractions', [row(minutes[0], 20_000, 1.5)], 'Bougie 1 : volume hors'],
  [
    'five-minute bars',
    ['10:00', '10:05', '10:10'].map(clock => row(`2025-03-05 ${clock}`)),
    'Résolution non',
  ],
])('%s is refused', async (_, rows, message) => {
  await expect(read(rows)).rejects.toThrow(message);
});

test('only tables in known zones are read', async () => {
  const rows = minutes.map(stamp => row(stamp));
  // The content is a valid table, so the refusal comes from the file's name alone.
  await expect(read(rows, 'NY', 'nq.pdf')).rejects.toThrow('Choisis un fichier CSV, TXT ou ZIP');
  // The cast gets an unknown zone past the type checker, to show that it is also refused at run
  // time.
  await expect(read(rows, 'PST' as ArchiveZone)).rejects.toThrow('Indique le fuseau');
});
