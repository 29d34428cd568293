import { createContextReader } from './context';
import { nyMinute } from './new-york';
import type { ImportedNqArchive } from './types';

/** The comparable moments of a unit: one entry a complete bar that ends on a quarter hour. */
export interface ArchiveIndex {
  /** The bar's last row in the archive. */
  index: Uint32Array;
  atr: Float32Array;
  direction: Int8Array;
  band: Int8Array;
  rsi: Float32Array;
  /** New York half hour of the bar's end, 0 to 47. */
  slot: Uint8Array;
  minutes: number;
}

const quarterHour = 900;

/** Reads the market's state at every comparable moment of the archive, in bars of a unit of so many minutes. */
export function indexHistory(data: ImportedNqArchive, minutes: number): ArchiveIndex {
  const { time, o, h, l, c, v, scale, metadata } = data;
  const reader = createContextReader();
  const width = minutes * 60;
  const entries: { [Name in Exclude<keyof ArchiveIndex, 'minutes'>]: number[] } = {
    index: [],
    atr: [],
    direction: [],
    band: [],
    rsi: [],
    slot: [],
  };

  for (let first = 0, next = 0; first < time.length; first = next) {
    const bucketEnd = (Math.floor(time[first] / width) + 1) * width;
    let high = h[first];
    let low = l[first];
    let volume = 0;
    for (next = first; next < time.length && time[next] < bucketEnd; next++) {
      if (h[next] > high) high = h[next];
      if (l[next] < low) low = l[next];
      volume += v[next];
    }
    const last = next - 1;
    // A bar with missing minutes still moves the averages.
    reader.feed(o[first] / scale, high / scale, low / scale, c[last] / scale, volume);
    const end = time[last] + 60;
    if (next - first !== minutes || end % quarterHour) continue;
    const context = reader.context();
    if (!context || !(context.atr > 0)) continue;
    entries.index.push(last);
    entries.atr.push(context.atr);
    entries.direction.push(context.direction);
    entries.band.push(context.band);
    entries.rsi.push(context.rsi);
    entries.slot.push(Math.floor(nyMinute(end, metadata.utcOffsets) / 30));
  }
  return {
    index: new Uint32Array(entries.index),
    atr: new Float32Array(entries.atr),
    direction: new Int8Array(entries.direction),
    band: new Int8Array(entries.band),
    rsi: new Float32Array(entries.rsi),
    slot: new Uint8Array(entries.slot),
    minutes,
  };
}
