import { failureText } from '../../replay/data/ticks/tick-jobs';
import { runBacktest } from '../run/run';
import { SourceColumns } from '../sources/columns';
import { mergeExpiry } from '../sources/expiry-merge';
import { loadTestOhlcv, loadTestTicks, testFilePeriod } from '../sources/files';
import { type BacktestJob, type BacktestReply, buffersOf, type JobOutcome } from './protocol';

/** The page unpacks a message in one go, and years make a hundred thousand trades. */
const tradesAMessage = 2000;
const progressPause = 100;

async function work(job: BacktestJob, progress: (step: number | string) => void): Promise<JobOutcome> {
  switch (job.type) {
    case 'minutes':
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
      const { trades, ...rest } = await runBacktest(new SourceColumns(job.packed), job.config, { progress });
      return { packed: job.packed, trades, rest };
    }
  }
}

/** Does a job and tells `post` of it. */
export async function answerBacktestJob(
  job: BacktestJob,
  post: (reply: BacktestReply, transfer?: Transferable[]) => void,
): Promise<void> {
  let toldAt = -Infinity;
  function progress(step: number | string): void {
    if (performance.now() - toldAt < progressPause) return;
    toldAt = performance.now();
    post({ progress: step });
  }
  try {
    const { trades = [], ...done } = await work(job, progress);
    for (let from = 0; from < trades.length; from += tradesAMessage)
      post({ trades: trades.slice(from, from + tradesAMessage) });
    post({ done }, buffersOf(done.packed));
  } catch (error) {
    const isBug = job.type === 'run' && error instanceof TypeError;
    if (isBug) console.error(error);
    post({ failure: isBug ? 'La simulation s’est arrêtée sur une erreur interne.' : failureText(error) });
  }
}
