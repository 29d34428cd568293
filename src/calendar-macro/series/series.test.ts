/*
 * Checks how a macro series is parsed, kept and shared, with a memory area for storage and local
 * functions in place of the network. The parser tests feed fixed rows at a fixed time. The loading
 * tests build several sources over one storage area, so that each source stands for a window that
 * knows the others only through what was saved.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { parseAlphaMacro } from './alpha-macro';
import { macroDefinitions } from './definitions';
import { createPublicMacroSource, parsePublicMacroCsv } from './public-macro';

// Without this grant a load would note a `rights` failure and stop before its first series.
vi.mock('../../shell/net/permission', () => ({ askFor: async () => true }));

const [gdp] = macroDefinitions;
const now = Date.parse('2026-03-06T12:00:00Z');

test('both services give only whole periods with a plausible value', () => {
  // Dropped are the quarter still running on 6 March, August as no quarter start, the dot and the
  // zero. The rows run newest first, the result oldest first.
  const rows = [
    ['2026-01-01', '104'],
    ['2025-10-01', '103'],
    ['2025-08-01', '102'],
    ['2025-07-01', '.'],
    ['2025-04-01', '0'],
    ['2025-01-01', '100.5'],
  ];
  const kept = [
    { date: '2025-01-01', value: 100.5 },
    { date: '2025-10-01', value: 103 },
  ];
  const data = rows.map(([date, value]) => ({ date, value }));
  expect(parseAlphaMacro({ data }, gdp, now).observations).toEqual(kept);
  expect(parsePublicMacroCsv(['date,GDPC1', ...rows].join('\r\n'), gdp, now).observations).toEqual(kept);
});

test.each([
  ['<html>', 'n’a pas renvoyé le CSV attendu'],
  ['DATE,GDPC1\n"2025', 'fichier CSV incomplet'],
  ['DATE,GDPC1\n2025-01-01,1', 'moins de deux périodes'],
])('FRED’s %j is refused', (text, message) => {
  expect(() => parsePublicMacroCsv(text, gdp, now)).toThrow(message);
});

test('a quota keeps what came, and the next window loads only the rest', async () => {
  const storage = createMemoryArea();
  const asked: string[] = [];
  let limit = 1;
  async function fetcher(url: string | URL): Promise<Response> {
    const id = new URL(url).searchParams.get('id')!;
    // `push` returns the new length, so the first `limit` requests succeed and later ones get 429.
    const status = asked.push(id) > limit ? 429 : 200;
    return new Response(`DATE,${id}\n2020-01-01,4\n2020-04-01,5`, { status });
  }
  // Only the first read fails. The load carries on with nothing held, and the read inside its save
  // works again.
  vi.spyOn(storage, 'get').mockRejectedValueOnce(new Error('unreadable'));
  const { message } = await createPublicMacroSource(storage, fetcher).load();
  expect(message).toMatch(/1\/4 disponible\(s\)\. FRED limite/);
  limit = Infinity;
  expect(await createPublicMacroSource(storage, fetcher).load()).toMatchObject({ loaded: 3, cached: 1 });
  expect(asked).toEqual(['GDPC1', 'CPIAUCSL', 'CPIAUCSL', 'UNRATE', 'FEDFUNDS']);
});

test('what one window has loaded is neither asked for nor undone by another', async () => {
  const storage = createMemoryArea();
  let asked = 0;
  async function fetcher(url: string | URL): Promise<Response> {
    asked++;
    return new Response(`DATE,${new URL(url).searchParams.get('id')}\n2020-01-01,4\n2020-04-01,5`);
  }
  const [a, b] = [createPublicMacroSource(storage, fetcher), createPublicMacroSource(storage, fetcher)];
  // Uses up the single restore of `b` while the storage is still empty; its load must read the
  // storage again to find the four series.
  await b.restore();
  await a.load();
  expect(await b.load()).toMatchObject({ loaded: 0, cached: 4 });
  expect(asked).toBe(4);
});
