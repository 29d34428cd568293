import type { Span } from '../../../market-time/types';
import { canonicalReplayContract, fileLeadRange } from '../replay-contract';
import { inspectTickFile, scanReplayTransactions } from './scans';
import { tickFileContract } from './tick-line';
import type { TickZone } from './types';

/** What was read of one contract month: its first and last trade, and the end of its lead. */
export interface RollPeriod {
  contractCode: string;
  first: number;
  last: number;
  end: number;
}

/** With `rollover` each file counts only while its contract leads; `instrument` chooses among files of both sizes. */
export interface TickScanOptions {
  rollover?: boolean;
  instrument?: 'NQ' | 'MNQ';
}

interface TickInput {
  file: File;
  contractCode?: string;
  bounds?: Span;
}

/** The share of the progress, in per cent, that goes to finding the years of the files. */
const inspectionShare = 20;

const hasShortYear = (file: File) => !/\d{4}/.test(tickFileContract(file.name));
const rootOf = ({ contractCode }: TickInput) => (contractCode?.startsWith('MNQ') ? 'MNQ' : 'NQ');

async function contractInputs(
  files: readonly File[],
  zone: TickZone,
  signal: AbortSignal | undefined,
  report: (percent: number) => void,
): Promise<TickInput[]> {
  if (!files.every(({ name }) => tickFileContract(name)))
    throw new Error('Indique l’échéance dans le nom de chaque fichier, par exemple NQZ24.csv.');
  const inputs: TickInput[] = [];
  for (const [index, file] of files.entries()) {
    const progress = (...step: [number, number, string, number]) =>
      report((inspectionShare * (index + step[3] / 100)) / files.length);
    const found = hasShortYear(file) ? await inspectTickFile(file, { zone, signal, progress }) : undefined;
    const contractCode = canonicalReplayContract(tickFileContract(file.name), found?.coverage.last);
    const bounds = contractCode && fileLeadRange(contractCode);
    if (!bounds) throw new Error(`Échéance ou transactions invalides · ${file.name}`);
    inputs.push({ file, contractCode, bounds });
  }
  return inputs;
}

/**
 * Streams the trades of tick files within [start, end), file after file, and gives the contract months that it met. It
 * runs where it is called: long files belong in a worker.
 */
export async function scanTestTicks(
  files: readonly File[],
  zone: TickZone,
  start: number,
  end: number,
  signal: AbortSignal | undefined,
  progress: (percent: number) => void,
  { rollover, instrument }: TickScanOptions,
  receive: (time: number, price: number, volume: number, contractCode?: string) => void,
): Promise<RollPeriod[]> {
  const rolls = rollover && files.some(({ name }) => tickFileContract(name));
  const all: TickInput[] = rolls
    ? await contractInputs(files, zone, signal, progress)
    : files.map(file => ({ file }));
  const inputs = new Set(all.map(rootOf)).size > 1 ? all.filter(input => rootOf(input) === instrument) : all;
  const done = rolls && files.some(hasShortYear) ? inspectionShare : 0;
  const periods = new Map<string, RollPeriod>();
  for (const [index, { file, contractCode, bounds }] of inputs.entries()) {
    const from = Math.max(start, bounds?.start ?? start);
    const to = Math.min(end, bounds?.end ?? end);
    if (from >= to) continue;
    let { first = Infinity, last = -Infinity } = periods.get(contractCode ?? '') ?? {};
    const take = (time: number, price: number, volume: number) => {
      first = Math.min(first, time);
      last = Math.max(last, time);
      receive(time, price, volume, contractCode);
    };
    await scanReplayTransactions(file, from, to, zone, signal, take, percent =>
      progress(done + ((100 - done) * (index + percent / 100)) / inputs.length),
    );
    if (contractCode && bounds && first <= last)
      periods.set(contractCode, { contractCode, first, last, end: bounds.end });
  }
  return [...periods.values()].sort((a, b) => a.first - b.first);
}
