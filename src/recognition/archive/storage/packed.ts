import { countGaps } from '../new-york';
import type { ArchiveMetadata, ImportedNqArchive } from '../types';

const priceScale = 10_000;

/**
 * Decodes an archive that comes with the program. Its six columns of 32 bits hold differences, which compress well: the
 * time from the row before, the open from the close before, the other prices from the open. They become the archive's
 * columns in place.
 */
export function decodeHistory(buffer: ArrayBuffer, metadata: ArchiveMetadata): ImportedNqArchive {
  const { count, utcOffsets } = metadata;
  if (!(Number.isInteger(count) && count >= 1 && buffer.byteLength === 24 * count))
    throw new Error('Archive 1 min invalide.');
  if (metadata.priceScale !== priceScale) throw new Error('Archive 1 min invalide.');

  const prices = (column: number) => new Int32Array(buffer, 4 * count * column, count);
  const time = new Uint32Array(buffer, 0, count);
  const [o, h, l, c] = [1, 2, 3, 4].map(prices);
  const v = new Uint32Array(buffer, 20 * count, count);
  let clock = 0;
  let close = 0;
  for (let row = 0; row < count; row++) {
    const step = time[row];
    clock += step;
    time[row] = clock;
    o[row] += close;
    h[row] += o[row];
    l[row] += o[row];
    close = c[row] += o[row];
    const isValid =
      clock > 0 &&
      (row === 0 || step >= 60) &&
      o[row] > 0 &&
      h[row] >= Math.max(o[row], close) &&
      l[row] <= Math.min(o[row], close);
    if (!isValid) throw new Error('Bougie historique invalide.');
  }
  return { time, o, h, l, c, v, gaps: countGaps(time, utcOffsets), scale: priceScale, metadata };
}
