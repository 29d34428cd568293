/*
 * Runs each long backtest job in a worker of its own and turns the replies into one promise. Bars
 * travel as transferred buffers: the sender loses them, and a run gets them back with its result.
 * Verdicts on the bias are kept here between runs and travel the same way, so a second run with
 * other targets can skip that reading. The worker ends with its job, whatever the outcome.
 */
import type { RollPeriod, TickScanOptions } from '../../replay/data/ticks/scan-contracts';
import type { TickZone } from '../../replay/data/ticks/types';
import { untilAborted } from '../../shell/abortable';
import type { BacktestConfig, BacktestResult, BacktestTrade, RunOptions } from '../run/types';
import { SourceColumns } from '../sources/columns';
import type { ExpiryFiles, MergedExpiry } from '../sources/expiry-merge';
import type { FilePeriod, FileProgress, LoadedTicks } from '../sources/files';
import { type KeptVerdicts, verdictBuffers } from './kept-verdicts';
import { type BacktestJob, type BacktestReply, buffersOf, type JobOutcome } from './protocol';

/** Starts a thread for one job; the signal ends it at once, whatever it is doing. */
async function inThread<Rest, Step = number>(
  job: BacktestJob,
  signal: AbortSignal,
  progress: (step: Step) => void,
): Promise<Required<JobOutcome<Rest>>> {
  // An aborted signal stops the job before a worker is created or a buffer given away.
  signal.throwIfAborted();
  const thread = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' });
  // Trades arrive in several messages and are gathered here until `done`, which carries none
  // itself.
  const trades: BacktestTrade[] = [];
  const outcome = new Promise<Required<JobOutcome<Rest>>>((resolve, reject) => {
    thread.onerror = () => reject(new Error('Le calcul du backtest n’a pas pu démarrer.'));
    // Fires when a reply can't be deserialised; without it the promise would stay open.
    thread.onmessageerror = () =>
      reject(new Error('Mémoire insuffisante pour recevoir le résultat du test.'));
    thread.onmessage = ({ data }: MessageEvent<BacktestReply>) => {
      if ('progress' in data) progress(data.progress as Step);
      else if ('trades' in data) trades.push(...data.trades);
      else if ('done' in data) resolve({ ...data.done, trades } as Required<JobOutcome<Rest>>);
      else reject(new Error(data.failure));
    };
    const kept = 'kept' in job ? verdictBuffers(job.kept) : [];
    // Listed buffers are moved, not copied, and are detached on this side from here on. Jobs that
    // read files have no columns to move.
    thread.postMessage(job, 'packed' in job ? [...buffersOf(job.packed), ...kept] : []);
  });
  // Covers success, failure and abort alike. Terminating is also what stops the work, as the job
  // is sent without a signal.
  return untilAborted(outcome, signal).finally(() => thread.terminate());
}

/** Of the last run by bias: with other stops or targets nothing has to be read again. */
let lastVerdicts: KeptVerdicts | undefined;

/** The long work of a backtest, done beside the page that watches live orders. Failures are in French. */
export const backtestThread = {
  async loadTestOhlcv(
    file: File,
    start: number,
    end: number,
    signal: AbortSignal,
    progress: FileProgress,
  ): Promise<SourceColumns> {
    return new SourceColumns(
      (await inThread({ type: 'minutes', file, start, end }, signal, progress)).packed,
    );
  },

  async loadTestTicks(
    files: readonly File[],
    zone: TickZone,
    start: number,
    end: number,
    signal: AbortSignal,
    progress: FileProgress,
    options: TickScanOptions,
  ): Promise<LoadedTicks> {
    const job: BacktestJob = { type: 'ticks', files: [...files], zone, start, end, options };
    const { packed, rest } = await inThread<RollPeriod[]>(job, signal, progress);
    return { bars: new SourceColumns(packed), periods: rest };
  },

  async testFilePeriod(
    files: readonly File[],
    source: string,
    zone: TickZone,
    signal: AbortSignal,
    progress: FileProgress,
    options: TickScanOptions = {},
  ): Promise<FilePeriod> {
    const job: BacktestJob = { type: 'period', files: [...files], source, zone, options };
    return (await inThread<FilePeriod>(job, signal, progress)).rest;
  },

  /** Uses Rithmic's columns up. */
  async mergeExpiry(
    rithmic: SourceColumns,
    files: ExpiryFiles,
    signal: AbortSignal,
    progress: (text: string) => void,
  ): Promise<MergedExpiry> {
    const job: BacktestJob = { type: 'expiry', packed: rithmic.packed, files };
    // The steps of this job are texts to show, not numbers.
    const { packed, rest } = await inThread<Omit<MergedExpiry, 'bars'>, string>(job, signal, progress);
    return { ...rest, bars: new SourceColumns(packed) };
  },

  /** The columns are lent, not copied: they can be read again once the result is there, and never after a failure. */
  async runBacktest(
    bars: SourceColumns,
    config: BacktestConfig,
    { signal = new AbortController().signal, progress }: RunOptions = {},
  ): Promise<BacktestResult> {
    const kept = lastVerdicts;
    // Cleared before the buffers are sent: they will be detached, so after a failure or during a
    // second run nobody may pick them up. The next run then simply reads the bias anew.
    lastVerdicts = undefined;
    const outcome = await inThread<Omit<BacktestResult, 'trades'>>(
      { type: 'run', packed: bars.packed, config, kept },
      signal,
      index => progress?.(index, bars.length),
    );
    // Puts the returned buffers back into the caller's own object, which makes it readable again.
    bars.packed = outcome.packed;
    // Undefined when the run used no bias.
    lastVerdicts = outcome.kept;
    return { ...outcome.rest, trades: outcome.trades };
  },
};
