import { scanTestOhlcv } from '../../../market-time/minute-file/scan';
import { minute } from '../../../market-time/time/clock';
import { countGaps, nyOffsets } from '../new-york';
import type { ArchiveZone, ImportedNqArchive } from '../types';

type Columns = Pick<ImportedNqArchive, 'time' | 'o' | 'h' | 'l' | 'c' | 'v'>;

const scale = 10_000;
const chunkRows = 65_536;
const largestTime = 4_294_967_295;
const largestPrice = 2_147_483_647;

/** The zones as an archive names them. */
export const zoneNames: Record<ArchiveZone, string> = {
  NY: 'America/New_York',
  UTC: 'UTC',
  EST: 'EST fixe (UTC−5)',
};

const newColumns = (rows: number): Columns => ({
  time: new Uint32Array(rows),
  o: new Int32Array(rows),
  h: new Int32Array(rows),
  l: new Int32Array(rows),
  c: new Int32Array(rows),
  v: new Uint32Array(rows),
});

/** How far ahead of this computer's clock a candle may be dated: the clock may be slow. */
const clockSlack = 10 * minute;

/** Whether an archive ends later than now: its last candles are wrong, and no sound file could outlast it. */
export const endsInFuture = (end: string, now = Date.now()): boolean => Date.parse(end) > now + clockSlack;

/** Reads a trader's file of NQ minutes, whichever way it is sorted. The first bad row ends it. */
export async function readImportedNqArchive(
  file: File,
  zone: ArchiveZone,
  progress: (percent: number) => void,
): Promise<ImportedNqArchive> {
  if (!/\.(csv|txt|zip)$/i.test(file.name))
    throw new Error('Choisis un fichier CSV, TXT ou ZIP contenant des bougies NQ.');
  if (!Object.hasOwn(zoneNames, zone)) throw new Error('Indique le fuseau des horodatages du fichier.');

  const rows = collectRows();
  const ignored = await scanTestOhlcv(file, -Infinity, Infinity, undefined, progress, rows.add, zone, {
    includeOutsideGlobex: true,
  });
  const { columns, volumeRows } = rows.finish();

  const { time } = columns;
  const last = time[time.length - 1];
  const utcOffsets = nyOffsets(time[0], last + 60);
  const iso = (second: number) => new Date(second * 1000).toISOString();
  return {
    ...columns,
    gaps: countGaps(time, utcOffsets),
    scale,
    metadata: {
      count: time.length,
      start: iso(time[0]),
      end: iso(last),
      source: file.name,
      sourceZone: zoneNames[zone],
      priceScale: scale,
      utcOffsets,
      volumeRows,
      ignored,
    },
  };
}

/** Millions of rows go into chunks of columns that are joined once: a growing list would need the room twice. */
function collectRows() {
  const chunks: (Columns | undefined)[] = [];
  let chunk = newColumns(0);
  let count = 0;
  let previous = 0;
  let direction = 0;
  let minuteSteps = 0;
  let volumeRows = 0;
  const latest = (Date.now() + clockSlack) / 1000;

  const refuse = (reason: string) => new Error(`Bougie ${count + 1} : ${reason}`);

  function units(price: number): number {
    const rounded = Math.round(price * scale);
    if (rounded > 0 && rounded <= largestPrice) return rounded;
    throw refuse('prix NQ hors de l’intervalle pris en charge.');
  }

  // Runs for every line of the file: it makes nothing on its way.
  function add(ms: number, o: number, h: number, l: number, c: number, volume: number | undefined): void {
    const time = ms / 1000;
    if (!(time > 0 && time <= largestTime && time % 60 === 0))
      throw refuse('chaque horodatage doit être aligné à la minute.');
    if (time > latest)
      throw refuse('horodatage postérieur à maintenant. Vérifie le fichier et le fuseau choisi.');
    if (count) {
      const step = Math.sign(time - previous);
      if (!step) throw refuse('horodatage en double.');
      direction ||= step;
      if (step !== direction)
        throw new Error('Trie le fichier par date croissante ou décroissante avant de l’importer.');
      if (Math.abs(time - previous) === 60) minuteSteps++;
    }
    if (volume !== undefined) {
      if (!(Number.isInteger(volume) && volume >= 0 && volume <= largestTime))
        throw refuse('volume hors de l’intervalle pris en charge.');
      volumeRows++;
    }
    const row = count % chunkRows;
    if (!row) chunks.push((chunk = newColumns(chunkRows)));
    chunk.time[row] = time;
    chunk.o[row] = units(o);
    chunk.h[row] = units(h);
    chunk.l[row] = units(l);
    chunk.c[row] = units(c);
    chunk.v[row] = volume ?? 0;
    previous = time;
    count++;
  }

  function finish(): { columns: Columns; volumeRows: number } {
    if (count < 2 || minuteSteps * 2 <= count - 1)
      throw new Error(
        'Résolution non reconnue. Importe des bougies NQ espacées principalement d’une minute.',
      );
    const columns = newColumns(count);
    const names = Object.keys(columns) as (keyof Columns)[];
    for (let index = 0; index < chunks.length; index++) {
      const from = index * chunkRows;
      for (const name of names) columns[name].set(chunks[index]![name].subarray(0, count - from), from);
      chunks[index] = undefined;
    }
    if (direction < 0) for (const name of names) columns[name].reverse();
    return { columns, volumeRows };
  }

  return { add, finish };
}
