import type { Span } from '../../../market-time/types';
import { runInThread } from '../../../shell/run-in-thread';
import { storedMinutes, storeMinutes } from './minutes-store';
import { tickFileKey } from './replay-files';
import type { Inspection } from './scans';
import type { TickReplay } from './tick-bars';
import type { TickIndex } from './tick-index';
import type { TickJob } from './tick-jobs';
import type { TickCoverage, TickProgress, TickSource, TickZone, TradeRange } from './types';

const coverages = new WeakMap<File, Partial<Record<TickZone, TickCoverage>>>();

/** What a file was found to cover in a zone. */
export const replayTickCoverage = (file: File, zone: TickZone): TickCoverage | undefined =>
  coverages.get(file)?.[zone];

/** Remembers that for as long as the file object lives. */
export function restoreReplayTickCoverage(file: File, zone: TickZone, coverage: TickCoverage): void {
  coverages.set(file, { ...coverages.get(file), [zone]: coverage });
}

/** The noted minutes of files that the store doesn't have yet. */
const unstored = new WeakMap<File, Partial<Record<TickZone, TickIndex>>>();

/** Stores what was noted of a file's minutes, once the file itself is in the store. */
export async function keepNotedMinutes(file: File): Promise<void> {
  const noted = Object.entries(unstored.get(file) ?? {});
  unstored.delete(file);
  for (const [zone, index] of noted) await storeMinutes(tickFileKey(file), zone as TickZone, index);
}

const sourcesOf = (files: readonly File[], zone: TickZone): Promise<TickSource[]> =>
  Promise.all(
    files.map(async file => {
      const coverage = replayTickCoverage(file, zone);
      const index = unstored.get(file)?.[zone] ?? (await storedMinutes(tickFileKey(file), zone));
      return { file, coverage, index };
    }),
  );

const inThread = <Result>(job: TickJob, signal: AbortSignal, progress?: TickProgress): Promise<Result> =>
  runInThread<Result, Parameters<TickProgress>>(
    () => new Worker(new URL('./tick-thread.ts', import.meta.url), { type: 'module' }),
    job,
    {
      signal,
      progress: step => progress?.(...step),
      otherwise: 'La lecture des fichiers n’a pas pu démarrer.',
    },
  );

/** Reads files whole and remembers what each covers. Gives their first and last trade; nothing without any. */
export async function inspectReplayTicks(
  files: readonly File[],
  zone: TickZone,
  signal: AbortSignal,
  progress?: TickProgress,
  range?: Span,
): Promise<(TradeRange & { firstInRange?: number }) | undefined> {
  let [first, last, firstInRange] = [Infinity, -Infinity, Infinity];
  for (const [index, file] of files.entries()) {
    const found = await inThread<Inspection>({ type: 'inspect', file, zone, range }, signal, (...step) =>
      progress?.(index + 1, files.length, file.name, step[3]),
    );
    restoreReplayTickCoverage(file, zone, found.coverage);
    unstored.set(file, { ...unstored.get(file), [zone]: found.index });
    first = Math.min(first, found.coverage.first);
    last = Math.max(last, found.coverage.last);
    firstInRange = Math.min(firstInRange, found.firstInRange);
  }
  if (first > last) return undefined;
  return { first, last, ...(Number.isFinite(firstInRange) && { firstInRange }) };
}

/** The first and the last trade of some files within a range. */
export async function replayTickRange(
  files: readonly File[],
  zone: TickZone,
  range: Span,
  signal: AbortSignal,
): Promise<TradeRange | undefined> {
  return inThread({ type: 'range', sources: await sourcesOf(files, zone), zone, range }, signal);
}

/** The seconds of a range, and `count` candles or more of each unit before it. */
export async function readTickReplay(
  files: readonly File[],
  zone: TickZone,
  range: Span,
  count: number,
  signal: AbortSignal,
  progress?: TickProgress,
): Promise<TickReplay> {
  const sources = await sourcesOf(files, zone);
  return inThread({ type: 'replay', sources, zone, range, count }, signal, progress);
}
