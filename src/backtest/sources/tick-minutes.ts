/*
 * Builds one-minute bars from the individual trades of a contract month's tick files. Files are
 * scanned one after another into a shared map keyed by minute, so a minute split over two files
 * still gives one bar. The result isn't sorted by time.
 */
import { minute } from '../../market-time/time/clock';
import { scanReplayTransactions } from '../../replay/data/ticks/scans';
import type { TickZone } from '../../replay/data/ticks/types';
import type { SourceBar } from '../types';
import type { FileProgress } from './files';
import { isNamedFor } from './rithmic-expiry';

/** The minutes of the tick files of one contract month, in the order in which they were met. */
export async function loadContractTickMinutes(
  files: readonly File[],
  zone: TickZone,
  start: number,
  end: number,
  signal: AbortSignal | undefined,
  progress: FileProgress,
  contract: string,
): Promise<SourceBar[]> {
  // Checked for all names before any file is read, so a wrong one costs no scan.
  const foreign = files.find(({ name }) => !isNamedFor(name, contract));
  if (foreign)
    throw new Error(`L’échéance du fichier de ticks ne correspond pas à ${contract} · ${foreign.name}`);
  const minutes = new Map<number, { bar: Required<SourceBar>; first: number; last: number }>();
  function add(at: number, price: number, volume: number): void {
    const time = Math.floor(at / minute) * minute;
    let known = minutes.get(time);
    if (!known) {
      known = { bar: { time, o: price, h: price, l: price, c: price, v: 0 }, first: at, last: at };
      minutes.set(time, known);
    }
    const { bar } = known;
    // Trades may come out of order, so open and close go by time. On a tie the open stays with the
    // trade met first and the close goes to the one met last.
    if (at < known.first) [bar.o, known.first] = [price, at];
    if (at >= known.last) [bar.c, known.last] = [price, at];
    bar.h = Math.max(bar.h, price);
    bar.l = Math.min(bar.l, price);
    bar.v += volume;
  }
  // Halfway through the second of two files, progress is (100 + 50) / 2 = 75.
  for (const [index, file] of files.entries())
    await scanReplayTransactions(file, start, end, zone, signal, add, percent =>
      progress((100 * index + percent) / files.length),
    );
  return [...minutes.values()].map(({ bar }) => bar);
}
