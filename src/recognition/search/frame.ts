import { nyOffset } from '../archive/new-york';
import type { ImportedNqArchive } from '../archive/types';
import { dayMinutes } from './shape';

/** The candle sizes that minutes can make. */
export const allowedFrames: readonly number[] = [1, 5, 15, 30, 60, 120, 240, dayMinutes];

/** The archive in candles of one size and phase, as columns. It never changes. */
export interface RecognitionFrame extends Pick<ImportedNqArchive, 'o' | 'h' | 'l' | 'c' | 'scale'> {
  /** In seconds: the start of the bucket, also when its first minute is missing; for days, their first minute. */
  time: Uint32Array;
  /** The archive's rows of each candle's first and last minute; the raw frame needs none. */
  start?: Uint32Array;
  end?: Uint32Array;
  count: number;
  minutes: number;
  data: ImportedNqArchive;
  /** The archive's own columns: candle i is minute i. */
  raw?: true;
}

/** The archive's row of a candle's first minute. */
export const firstMinute = ({ start }: RecognitionFrame, candle: number): number =>
  start ? start[candle] : candle;

/** The archive's row of a candle's last minute. */
export const lastMinute = ({ end }: RecognitionFrame, candle: number): number => (end ? end[candle] : candle);

const rowsBetweenPauses = 200_000;
const globexOpen = 18 * 3600;

/** Folds the minutes into candles. `pause` gets the share of the work done, and may fail to cancel. */
export async function recognitionFrame(
  data: ImportedNqArchive,
  minutes: number,
  phase = 0,
  pause?: (fraction: number) => Promise<void> | void,
): Promise<RecognitionFrame> {
  if (!allowedFrames.includes(minutes))
    throw new Error(
      'Cette unité exige une archive de ticks ou de secondes; aucune reconstruction fictive n’est utilisée.',
    );
  const { time, o, h, l, c, scale, metadata } = data;
  const rows = time.length;
  if (minutes === 1) return { time, o, h, l, c, count: rows, minutes, scale, data, raw: true };

  const isDaily = minutes === dayMinutes;
  const seconds = minutes * 60;
  const bucketOf = (second: number) =>
    Math.floor(
      (isDaily ? second + nyOffset(second, metadata.utcOffsets) - globexOpen : second - phase) / seconds,
    );

  async function pass(done: number, take: (row: number, bucket: number, opens: boolean) => void) {
    let previous = Number.NaN;
    function slice(from: number, end: number): void {
      for (let row = from; row < end; row++) {
        const bucket = bucketOf(time[row]);
        take(row, bucket, bucket !== previous);
        previous = bucket;
      }
    }
    for (let from = 0; from < rows; from += rowsBetweenPauses) {
      if (from) await pause?.(done + from / rows / 2);
      slice(from, Math.min(rows, from + rowsBetweenPauses));
    }
  }

  let count = 0;
  await pass(0, (_row, _bucket, opens) => {
    if (opens) count++;
  });
  const columns = {
    time: new Uint32Array(count),
    o: new Int32Array(count),
    h: new Int32Array(count),
    l: new Int32Array(count),
    c: new Int32Array(count),
    start: new Uint32Array(count),
    end: new Uint32Array(count),
  };
  let candle = -1;
  await pass(0.5, (row, bucket, opens) => {
    if (opens) {
      columns.time[++candle] = isDaily ? time[row] : bucket * seconds + phase;
      columns.o[candle] = o[row];
      columns.start[candle] = row;
    }
    if (opens || h[row] > columns.h[candle]) columns.h[candle] = h[row];
    if (opens || l[row] < columns.l[candle]) columns.l[candle] = l[row];
    columns.c[candle] = c[row];
    columns.end[candle] = row;
  });
  return { ...columns, count, minutes, scale, data };
}
