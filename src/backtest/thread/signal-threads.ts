import { runInThread } from '../../shell/run-in-thread';
import { readBiasSignals } from '../bias/read-signals';
import type { BarRange, ReadSignals } from '../bias/verdicts';
import type { BacktestConfig } from '../run/types';
import type { SourceColumns } from '../sources/columns';
import type { SignalJob } from './signal-worker';

/** A thread has to go through all bars before its own, which pays only for so many readings. */
const fewestBars = 200;
/** Each thread gets a copy of the bars. */
const mostBytes = 1_000_000_000;

/** The parts of a range, one for each thread. */
function splitRange({ from, to, isFirst }: BarRange, bytes: number, cores: number): BarRange[] {
  const most = Math.min(cores - 1, Math.floor(mostBytes / bytes), Math.floor((to - from) / fewestBars));
  const count = Math.max(1, most);
  const bound = (part: number) => from + Math.round(((to - from) * part) / count);
  return Array.from({ length: count }, (_, part) => ({
    from: bound(part),
    to: bound(part + 1),
    isFirst: isFirst && part === 0,
  }));
}

/** Reads signals in as many threads as the machine has to spare. */
export const signalThreads =
  (bars: SourceColumns, config: BacktestConfig): ReadSignals =>
  async (range, options) => {
    const { packed } = bars;
    const bytes = packed.chunks.reduce((sum, { byteLength }) => sum + byteLength, 0);
    const parts = splitRange(range, bytes, navigator.hardwareConcurrency);
    if (parts.length === 1) return readBiasSignals(bars, config, range, options);

    const done = parts.map(() => 0);
    const read = (part: BarRange, place: number) =>
      runInThread<Uint8Array<ArrayBuffer>>(
        () => new Worker(new URL('./signal-worker.ts', import.meta.url), { type: 'module' }),
        { packed, config, range: part } satisfies SignalJob,
        {
          signal: options.signal,
          progress(share) {
            done[place] = share;
            options.progress?.(
              done.reduce((sum, one) => sum + one, 0),
              parts.length,
            );
          },
          otherwise: 'La lecture des biais s’est arrêtée.',
        },
      );
    const found = await Promise.all(parts.map(read));
    const signals = new Uint8Array(range.to - range.from);
    for (const [place, { from }] of parts.entries()) signals.set(found[place], from - range.from);
    return signals;
  };
