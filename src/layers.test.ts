/*
 * Guards the import direction between the folders of the source tree. It reads the source files as
 * text, gathers their relative imports into one list, and derives from each the folder it leaves
 * and the folder it enters. The tests then compare positions in the two ordered name lists, so
 * moving a name there changes what is allowed. Offending imports are reported by file and path,
 * because each list of them is compared with an empty one.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

/** From low to high. */
const layers =
  'shell market-time feeds chart tables-alerts journal trading replay ideas recognition backtest statistics brokers calendar-macro news providers journal-tabs nasdaq100 panel pages'.split(
    ' ',
  );
/** The rooms of the journal, from low to high; its vocabulary lies beside them. */
const journalRooms =
  'bias-table candles readings chart analysis arguments statistics adjustments session weights outlook sizing trade pass panel grades reasons review speech logs'.split(
    ' ',
  );
const root = dirname(fileURLToPath(import.meta.url));

const imports = readdirSync(root, { recursive: true, encoding: 'utf8' })
  .filter(entry => entry.endsWith('.ts') && !/\.(test|fixture)\.ts$/.test(entry))
  .flatMap(entry => {
    const text = readFileSync(join(root, entry), 'utf8');
    // `[^;'"]` also matches line breaks, so an import spread over several lines is found. The
    // leading dot in the path leaves packages out.
    const found = text.matchAll(/^(?:import|export)\s+(type\s)?[^;'"]*?['"](\.[^'"]+)['"]/gms);
    return [...found].map(([, type, path]) => {
      const from = entry.split(sep)[0];
      const to = relative(root, join(root, dirname(entry), path)).split(sep)[0];
      // With `journal` at 5, an import of `market-time` (1) is fine and one of `trading` (6) is
      // upwards. A source folder absent from `layers` has index -1, so whatever it imports from
      // another folder counts as upwards.
      const isUpwards = to !== from && to !== '..' && !(layers.indexOf(to) < layers.indexOf(from));
      return { entry, path, from, to, isType: Boolean(type), isUpwards };
    });
  });

/** The room of a file inside the journal; nothing for the vocabulary and for what lies elsewhere. */
const roomOf = (path: string) => path.split(sep).slice(1, -1)[0];

const journalImports = imports
  .filter(({ from, to, isType }) => from === 'journal' && to === 'journal' && !isType)
  .map(({ entry, path }) => ({ entry, path, from: roomOf(entry), to: roomOf(join(dirname(entry), path)) }));

test('the rooms of the journal import only downwards', () => {
  // Vocabulary gets -1, below every room: the rooms may import it, but it may import none of them.
  const height = (room: string | undefined) => (room === undefined ? -1 : journalRooms.indexOf(room));
  const rooms = new Set(journalImports.flatMap(({ from, to }) => [from, to]));
  // An unlisted room would also get -1 and pass for vocabulary, so the list must name each room
  // found.
  expect(journalRooms).toEqual(expect.arrayContaining([...rooms].filter(room => room !== undefined)));
  const upwards = journalImports.filter(({ from, to }) => height(to) > height(from));
  expect(upwards.map(({ entry, path }) => `${entry} imports ${path}`)).toEqual([]);
});

test.each<[string, (one: (typeof imports)[number]) => boolean]>([
  ['code imports only downwards', ({ isUpwards, isType }) => isUpwards && !isType],
  [
    'the ground knows nothing above it, not even types',
    ({ isUpwards, from }) => isUpwards && ['shell', 'market-time', 'feeds'].includes(from),
  ],
  ['no feature knows the panel', ({ isUpwards, to }) => isUpwards && to === 'panel'],
  ['the product imports no fixture', ({ path }) => path.endsWith('.fixture')],
])('%s', (_, isForbidden) => {
  expect(imports.filter(isForbidden).map(({ entry, path }) => `${entry} imports ${path}`)).toEqual([]);
});
