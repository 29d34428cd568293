/*
 * The worker's side of a backtest: does one job and answers with progress, trades in batches, and
 * a final `done` or `failure`. Loading jobs go to the source loaders; a run first gets its bias
 * verdicts, kept or freshly read, and then simulates on them. Columns and verdicts go back with
 * `done`, so the page can use them for the next run.
 */
import { failureText } from '../../replay/data/ticks/tick-jobs';
import { createBacktestMarketBias } from '../bias/backtest-market-bias';
import { readVerdicts, runBacktest } from '../run/run';
import type { BacktestConfig } from '../run/types';
import { SourceColumns } from '../sources/columns';
import { mergeExpiry } from '../sources/expiry-merge';
import { loadTestOhlcv, loadTestTicks, testFilePeriod } from '../sources/files';
import { type KeptVerdicts, verdictBuffers, verdictKey } from './kept-verdicts';
import { type BacktestJob, type BacktestReply, buffersOf, type JobOutcome } from './protocol';
import { signalThreads } from './signal-threads';

/** The page unpacks a message in one go, and years make a hundred thousand trades. */
const tradesAMessage = 2000;
/**
 * Milliseconds between two progress messages; steps in between are dropped.
 */
const progressPause = 100;

async function work(job: BacktestJob, progress: (step: number | string) => void): Promise<JobOutcome> {
  switch (job.type) {
    case 'minutes':
      // No signal is passed, as an abort ends the whole thread.
      return { packed: (await loadTestOhlcv(job.file, job.start, job.end, undefined, progress)).packed };
    case 'ticks': {
      const { files, zone, start, end, options } = job;
      const { bars, periods } = await loadTestTicks(files, zone, start, end, undefined, progress, options);
      return { packed: bars.packed, rest: periods };
    }
    case 'period':
      return {
        rest: await testFilePeriod(job.files, job.source, job.zone, undefined, progress, job.options),
      };
    case 'expiry': {
      const { bars, ...rest } = await mergeExpiry(new SourceColumns(job.packed).slice(), job.files, progress);
      return { packed: bars.packed, rest };
    }
    case 'run': {
      const { packed, config } = job;
      const bars = new SourceColumns(packed);
      const kept = await verdictsOf(bars, config, job.kept, progress);
      const { trades, ...rest } = await runBacktest(bars, config, { progress }, kept);
      // The same `packed` that came in goes back, which is how the page regains its columns.
      return { packed, trades, kept, rest };
    }
  }
}

/** What the bias says in a test: from the run before, where that had the same bars and settings. */
async function verdictsOf(
  bars: SourceColumns,
  config: BacktestConfig,
  kept: KeptVerdicts | undefined,
  progress: (step: number) => void,
): Promise<KeptVerdicts | undefined> {
  if (!createBacktestMarketBias(config)) return undefined;
  const key = verdictKey(bars, config);
  // The key covers bars and settings that affect the bias. A changed target leaves it equal, a
  // changed side doesn't.
  if (kept?.key === key) return kept;
  // Scaled to bars, the unit the page expects for a run: one of four parts done over 40,000 bars
  // reports 10,000.
  const options = { progress: (done: number, total: number) => progress((bars.length * done) / total) };
  return { key, ...(await readVerdicts(bars, config, options, signalThreads(bars, config))) };
}

/** Does a job and tells `post` of it. */
export async function answerBacktestJob(
  job: BacktestJob,
  post: (reply: BacktestReply, transfer?: Transferable[]) => void,
): Promise<void> {
  // Lets the first step through at once.
  let toldAt = -Infinity;
  function progress(step: number | string): void {
    if (performance.now() - toldAt < progressPause) return;
    toldAt = performance.now();
    post({ progress: step });
  }
  try {
    const { trades = [], ...done } = await work(job, progress);
    // 4500 trades go out as 2000, 2000 and 500; without trades no such message is sent.
    for (let from = 0; from < trades.length; from += tradesAMessage)
      post({ trades: trades.slice(from, from + tradesAMessage) });
    // Must come last: the page settles its promise on `done` and then ends the thread. The buffers
    // are moved and can't be read here afterwards.
    post({ done }, [...buffersOf(done.packed), ...verdictBuffers(done.kept)]);
  } catch (error) {
    // A run reads no files, so a TypeError there points to the code itself. It's logged in full,
    // and the page gets a general text.
    const isBug = job.type === 'run' && error instanceof TypeError;
    if (isBug) console.error(error);
    post({ failure: isBug ? 'La simulation s’est arrêtée sur une erreur interne.' : failureText(error) });
  }
}
