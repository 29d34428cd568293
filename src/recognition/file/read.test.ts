/*
 * Runs whole files through the reader and checks the reading or the French failure. One set of 130
 * made-up candles is written as CSV or JSON and served in pieces of chosen sizes, so that cuts
 * fall inside characters, values and line ends. Time stamps and stored references are tested on
 * their own at the end.
 */
import { expect, test } from 'vitest';
import { readRecognitionFile } from './read';
import { importedRecognitionSnapshot, restoreRecognitionFileReference } from './reference';
import { recognitionFileTime } from './stamps';

/**
 * This is 09:32 in New York, two minutes off the five-minute grid, which the phase in the last
 * test depends on.
 */
const start = Date.parse('2024-01-02T14:32Z');
const candles = (count: number, minutes = 5) =>
  Array.from({ length: count }, (_, at) => ({
    time: start + at * minutes * 60_000,
    o: 10 + at,
    h: 12.5 + at,
    l: 9 + at,
    c: 11 + at,
  }));
/**
 * Ten more than the 120 a collector keeps, so the oldest ten must drop out.
 */
const bars = candles(130);
/**
 * The fixed five hours hold only because all these candles fall in January, in standard time.
 */
const wall = (time: number) => new Date(time - 5 * 3_600_000).toISOString().slice(0, 19);
const csv = (list = bars) =>
  list.map(({ time, o, h, l, c }) => `${wall(time)},${o},${h},${l},${c},7\n`).join('');
const json = JSON.stringify(bars);

/** A file whose bytes come in the given pieces. */
const streamed = (next: () => Uint8Array<ArrayBuffer> | undefined) =>
  ({
    stream: () =>
      new ReadableStream({
        pull(stream) {
          const piece = next();
          if (piece) stream.enqueue(piece);
          else stream.close();
        },
      }),
  }) as Blob;

function inPieces(text: string, size: number): Blob {
  const bytes = new TextEncoder().encode(text);
  let at = 0;
  // The start is read before `at += size` moves it on, so the pieces neither overlap nor leave
  // gaps.
  return streamed(() => (at < bytes.length ? bytes.subarray(at, (at += size)) : undefined));
}

// The quoted note holds a delimiter, a doubled quote and a line break. In the JSON object, the
// "bars" inside "meta" lies too deep to count as the candle array.
test.each([
  ['a header', `\uFEFF \nDateTime,Open,High,Low,Close\n${csv()}`],
  ['newest first, without a last line end', csv(bars.toReversed()).trim()],
  ['tabs, with date and time apart', csv().replace(/[,T]/g, '\t')],
  ['epoch seconds', bars.map(({ time, o, h, l, c }) => [time / 1000, o, h, l, c]).join('\r')],
  [
    'French labels, decimal commas and quotes',
    `<DATE>;<TIME>;Note;Ouverture;Haut;Bas;Clôture\r\n${bars
      .map(({ time, o, h, l, c }) =>
        `${wall(time).replaceAll('-', '').replace('T', ';')};"a;""\nb";${o};${h};${l};"${c}"\r\n`.replace(
          '.',
          ',',
        ),
      )
      .join('')}`,
  ],
  ['a JSON list', json],
  [
    'a JSON object',
    `{ "meta": {"bars": [1.5e3, "é\\"]"]}, "candles": ${json.replaceAll('"o"', '"x":[{}]," Open"')}, "z": null }`,
  ],
])('a file is read wherever its pieces end: %s', async (_, text) => {
  // Three bytes cut nearly every value, while 1 << 20 hands over the whole text at once.
  for (const size of [3, 1000, 1 << 20])
    expect(await readRecognitionFile(inPieces(text, size))).toEqual({
      bars: bars.slice(10),
      minutes: 5,
      totalBars: 130,
      start,
      end: bars[129].time,
    });
});

// The repeated last candle has a gap of zero, while going back to candle 5 reverses the order;
// each has its own message. Candles two minutes apart fail only at the end, once their median gap
// is known.
test.each([
  ['\uFEFF  \n', 'Le fichier est vide.'],
  [`a,b,c\n${csv()}`, 'Colonnes non reconnues'],
  [`${csv()}"`, 'guillemets non terminé'],
  [csv(candles(11)), 'au moins 12 bougies'],
  [csv(candles(20, 2)), 'Unité non reconnue'],
  [csv([...bars, bars[129]]), 'Bougie 131 : horodatage en double.'],
  [csv([...bars, bars[5]]), 'Trie le fichier'],
  [csv([bars[0], { ...bars[1], h: 1 }]), 'Bougie 2 : horodatage à la minute et prix OHLC valides requis'],
  [csv([{ ...bars[0], time: start + 30_000 }]), 'Bougie 1 : horodatage à la minute'],
  [csv([{ ...bars[0], time: Date.parse('2200-01-02') }]), 'Bougie 1 : horodatage à la minute'],
  ...[
    `{"data":{"bars":${json}}}`,
    `{"bars":${json},"candles":[]}`,
    `[${json}]`,
    `${json}[]`,
    json.slice(0, -1),
    `${json.slice(0, -1)},]`,
    `{"a":nul,"bars":${json}}`,
    `{"bars":${json}}"`,
    '[{"o":1 2}]',
  ].map(text => [text, 'JSON invalide']),
])('a broken file is refused: %#', async (text, message) => {
  await expect(readRecognitionFile(new Blob([text]))).rejects.toThrow(message);
});

// With one-letter filler the seventh piece brings 70,000 characters, past the limit of 65,536. The
// bound of 12 leaves room for pieces the stream pulls ahead.
test.each([
  ['"', 'a\n', 'guillemets non terminé'],
  ['time', 'a', 'Colonnes non reconnues'],
  ['{"a":"', 'a', 'JSON invalide'],
  ['{"a":', '1', 'JSON invalide'],
  ['{"a":', '[', 'JSON invalide'],
  ['[{"a":[', '1,', 'JSON invalide'],
])('an endless %s%s… fails without being gathered', async (head, filler, message) => {
  let pieces = 0;
  const file = streamed(() =>
    pieces > 100 ? undefined : new TextEncoder().encode(pieces++ ? filler.repeat(10_000) : head),
  );
  await expect(readRecognitionFile(file)).rejects.toThrow(message);
  expect(pieces).toBeLessThan(12);
});

// The first piece always reports progress, so the abort comes before the second is read, and the
// promise rejects with the abort reason itself.
test('a cancelled reading gives nothing', async () => {
  const stop = new AbortController();
  const reading = readRecognitionFile(inPieces(csv(), 100), {
    signal: stop.signal,
    progress: () => stop.abort('assez'),
  });
  await expect(reading).rejects.toBe('assez');
});

// New York is four hours behind UTC in July and five after the change of 3 November. "none" parses
// to NaN, which `toBe` takes as equal to NaN.
test.each([
  ['20240702 093000', 'NY', '2024-07-02T13:30Z'],
  ['2024/03/10 03:00:00.250', 'NY', '2024-03-10T07:00Z'],
  ['2024-03-10 02:30', 'UTC', '2024-03-10T02:30Z'],
  ['2024-11-03T01:30:00-0500', 'NY', '2024-11-03T06:30Z'],
  ['1699999980000', 'NY', '2023-11-14T22:13Z'],
  ['2024-02-30T10:00Z', 'NY', 'none'],
] as const)('the time stamp %s in %s', (text, zone, time) => {
  expect(recognitionFileTime(text, zone)).toBe(Date.parse(time));
});

// In New York 02:30 is skipped on 10 March and 01:30 comes twice on 3 November, so neither names
// one instant.
test.each([
  ['2024-03-10 02:30', 'inexistante'],
  ['2024-11-03 01:30', 'ambiguë'],
  ['2024-02-30 10:00', 'Date ou heure invalide.'],
  ['2024-01-02 10:60', 'Date ou heure invalide.'],
  ['2024-01-02 9:30', 'Horodatage requis'],
])('the time stamp %s is refused', (text, message) => {
  expect(() => recognitionFileTime(text)).toThrow(message);
});

test('a stored reference comes back only when it holds together, and gives its last candles on their own grid', async () => {
  const saved = {
    ...(await readRecognitionFile(new Blob([json]))),
    schema: 1,
    name: 'a.json',
    size: 1,
    zone: 'NY',
  };
  // Each change breaks one rule: the schema, the end matching the last candle, a total no smaller
  // than the kept bars, or rising times.
  for (const change of [
    { schema: 2 },
    { end: start },
    { totalBars: 3 },
    { bars: [bars[129], ...bars.slice(-20)] },
  ])
    expect(restoreRecognitionFileReference({ ...saved, ...change })).toBeUndefined();
  // The last 30 of 130 candles start at index 100, and `asOf` is the close of the last one, five
  // minutes after its start.
  expect(importedRecognitionSnapshot(restoreRecognitionFileReference(saved)!, undefined, 30)).toEqual({
    pattern: bars.slice(100),
    minutes: 5,
    frameKey: '5m',
    partialMinutes: 0,
    asOf: bars[129].time + 300_000,
    phase: 120,
  });
});
