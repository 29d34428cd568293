import { scanTestOhlcv } from '../../market-time/minute-file/scan';
import { minute } from '../../market-time/time/clock';
import { canonicalReplayContract } from '../../replay/data/replay-contract';
import { type RollPeriod, scanTestTicks, type TickScanOptions } from '../../replay/data/ticks/scan-contracts';
import { tickFileContract } from '../../replay/data/ticks/tick-line';
import type { TickZone, TradeRange } from '../../replay/data/ticks/types';
import { SourceColumns } from './columns';

/** Told how many per cent of the files are read. */
export type FileProgress = (percent: number) => void;

/** The first and the last time of some files, and the end of a test that takes all of them in. */
export interface FilePeriod extends TradeRange {
  end: number;
}

/** The trades of tick files, and the contract months that they were cut into. */
export interface LoadedTicks {
  bars: SourceColumns;
  periods: RollPeriod[];
}

/** The candles of a minute file within [start, end), in New York time and without closed hours. */
export async function loadTestOhlcv(
  file: File,
  start: number,
  end: number,
  signal: AbortSignal | undefined,
  progress: FileProgress,
): Promise<SourceColumns> {
  const bars = SourceColumns.empty('bars');
  await scanTestOhlcv(file, start, end, signal, progress, (time, o, h, l, c, v) =>
    bars.add(time, o, h, l, c, v),
  );
  return bars.sorted();
}

function widen(range: TradeRange, time: number): void {
  range.first = Math.min(range.first, time);
  range.last = Math.max(range.last, time);
}

/** Two expiries trade far apart: shuffled by time, their jumps would hit stops and targets. */
function refuseMixedExpiries(files: readonly (TradeRange & { name: string })[]): void {
  const named = files.flatMap(file => {
    const expiry = canonicalReplayContract(tickFileContract(file.name), file.last)?.slice(-5);
    return expiry ? { ...file, expiry } : [];
  });
  for (const one of named) {
    const other = named.find(
      ({ expiry, first, last }) => expiry !== one.expiry && first < one.last && one.first < last,
    );
    if (other)
      throw new Error(
        `Deux échéances se chevauchent sur la période · ${one.name} et ${other.name}. Coche « Périodes lead month selon les fichiers » ou retire un fichier.`,
      );
  }
}

/** The trades of tick files within [start, end), in rising time. */
export async function loadTestTicks(
  files: readonly File[],
  zone: TickZone,
  start: number,
  end: number,
  signal: AbortSignal | undefined,
  progress: FileProgress,
  options: TickScanOptions,
): Promise<LoadedTicks> {
  const bars = SourceColumns.empty('trades');
  const add = (time: number, price: number, volume: number, code?: string) =>
    bars.add(time, price, price, price, price, volume, code);
  if (options.rollover) {
    const periods = await scanTestTicks(files, zone, start, end, signal, progress, options, add);
    return { bars: bars.sorted(), periods };
  }
  const ranges = files.map(({ name }) => ({ name, first: Infinity, last: -Infinity }));
  for (const [index, file] of files.entries()) {
    const report = (percent: number) => progress((100 * index + percent) / files.length);
    await scanTestTicks([file], zone, start, end, signal, report, options, (time, price, volume) => {
      widen(ranges[index], time);
      add(time, price, volume);
    });
    refuseMixedExpiries(ranges);
  }
  return { bars: bars.sorted(), periods: [] };
}

/** What tick files cover, or for any other source the first file, as one of minutes. */
export async function testFilePeriod(
  files: readonly File[],
  source: string,
  zone: TickZone,
  signal: AbortSignal | undefined,
  progress: FileProgress,
  options: TickScanOptions = {},
): Promise<FilePeriod> {
  const range = { first: Infinity, last: -Infinity };
  const take = (time: number) => widen(range, time);
  if (source === 'ticks')
    await scanTestTicks(files, zone, -Infinity, Infinity, signal, progress, options, take);
  else await scanTestOhlcv(files[0], -Infinity, Infinity, signal, progress, take);
  signal?.throwIfAborted();
  if (range.first > range.last) throw new Error('Aucune donnée exploitable dans la période des fichiers.');
  return { ...range, end: range.last + (source === 'ticks' ? 1 : minute) };
}
