import { countGaps, nyOffsets } from './new-york';
import type { ImportedNqArchive } from './types';

/** A minute of a test: its start as a text or in ms, its prices (the open for those left out) and its volume. */
export interface TestMinute {
  time: string | number;
  o: number;
  h?: number;
  l?: number;
  c?: number;
  v?: number;
}

/** An archive of the given minutes, for tests. */
export function testArchive(minutes: readonly TestMinute[]): ImportedNqArchive {
  const scale = 10_000;
  const time = Uint32Array.from(minutes, minute => new Date(minute.time).getTime() / 1000);
  const prices = (name: 'o' | 'h' | 'l' | 'c') =>
    Int32Array.from(minutes, minute => (minute[name] ?? minute.o) * scale);
  const last = time[time.length - 1];
  const utcOffsets = nyOffsets(time[0], last + 60);
  return {
    time,
    o: prices('o'),
    h: prices('h'),
    l: prices('l'),
    c: prices('c'),
    v: Uint32Array.from(minutes, ({ v = 1 }) => v),
    gaps: countGaps(time, utcOffsets),
    scale,
    metadata: {
      count: time.length,
      start: new Date(time[0] * 1000).toISOString(),
      end: new Date(last * 1000).toISOString(),
      source: 'nq.csv',
      sourceZone: 'UTC',
      priceScale: scale,
      utcOffsets,
      volumeRows: time.length,
    },
  };
}
