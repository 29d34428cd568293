import { minute } from '../../market-time/time/clock';
import { firstRowFrom, rowsEndedBy } from './storage/rows';
import type { ArchiveMinute, ImportedNqArchive } from './types';

const longestWindow = 255 * minute;

/** The archive's minutes that lie wholly in a window of ms. */
export function archivedMinuteWindow(
  data: ImportedNqArchive,
  { from, end }: { from: number; end: number },
): ArchiveMinute[] {
  if (!(Number.isInteger(from) && Number.isInteger(end) && from < end && end - from <= longestWindow))
    throw new Error('Fenêtre de bougies invalide.');
  const { time, o, h, l, c, scale } = data;
  const minutes: ArchiveMinute[] = [];
  for (let row = firstRowFrom(time, from / 1000); time[row] * 1000 + minute <= end; row++)
    minutes.push({
      time: time[row] * 1000,
      o: o[row] / scale,
      h: h[row] / scale,
      l: l[row] / scale,
      c: c[row] / scale,
    });
  return minutes;
}

/** A complete bar that the archive's minutes make. */
export interface ArchiveBucket extends ArchiveMinute {
  endTime: number;
}

/** Which bars: their length, the minute on which they start, and the time by which they had ended. */
export interface BucketQuery {
  minutes: number;
  phase: number;
  asOf: number;
}

/** Units, in minutes, in which the archive is read. */
export const archiveUnits: readonly number[] = [1, 5, 15, 30, 60, 120, 240];

/** The last complete bars of a unit that had ended at a time. A bar with a missing minute is never used. */
export function archivedFastAverageBars(
  data: ImportedNqArchive,
  { minutes, phase, asOf }: BucketQuery,
  limit = 640,
): ArchiveBucket[] {
  const isPhase = Number.isInteger(phase) && phase >= 0 && phase < minutes;
  if (!archiveUnits.includes(minutes) || !Number.isFinite(asOf) || !isPhase) return [];
  const { time, o, h, l, c, scale } = data;
  const width = minutes * 60;
  const shift = phase * 60;
  const buckets: ArchiveBucket[] = [];
  let row = rowsEndedBy(time, asOf) - 1;
  for (let examined = 0; row >= 0 && examined < 2 * limit && buckets.length < limit; examined++) {
    const start = Math.floor((time[row] - shift) / width) * width + shift;
    const close = c[row];
    const last = row;
    let high = h[row];
    let low = l[row];
    for (; row >= 0 && time[row] >= start; row--) {
      if (h[row] > high) high = h[row];
      if (l[row] < low) low = l[row];
    }
    const endTime = (start + width) * 1000;
    if (last - row !== minutes || endTime > asOf) continue;
    buckets.push({
      time: start * 1000,
      endTime,
      o: o[row + 1] / scale,
      h: high / scale,
      l: low / scale,
      c: close / scale,
    });
  }
  return buckets.reverse();
}
