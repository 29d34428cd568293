import type { HistoryBars } from '../types';
import { startRun } from './state';
import { finishRun, step } from './step';
import type { BacktestConfig, BacktestResult, RunOptions } from './types';

const sliceBars = 20_000;
/** A bar costs from a fraction of a µs to several ms, so a slice is also ended by the clock, read now and then. */
const sliceTime = 200;
const clockBars = 50;

/**
 * Plays a strategy over bars in rising time. It runs where it is called: a page that watches live orders asks
 * `backtestThread`. Fails in French, or with the reason of the signal.
 */
export async function runBacktest(
  bars: HistoryBars,
  config: BacktestConfig,
  { signal, progress }: RunOptions = {},
): Promise<BacktestResult> {
  const run = startRun(config);
  let sliceEnd = 0;
  for (let index = 0; index < bars.length; index++) {
    if (index % sliceBars === 0 || (index % clockBars === 0 && performance.now() > sliceEnd)) {
      signal?.throwIfAborted();
      progress?.(index, bars.length);
      await new Promise(resume => setTimeout(resume));
      sliceEnd = performance.now() + sliceTime;
    }
    step(run, bars.at(index)!, index);
  }
  return finishRun(run);
}
