import { firstBarFrom } from '../../market-time/candles/bars';
import { readBiasSignals, signalRange } from '../bias/read-signals';
import type { BiasVerdicts, ReadSignals } from '../bias/verdicts';
import type { HistoryBars } from '../types';
import { pacedSteps } from './pace';
import { planRun } from './plan';
import { startRun } from './state';
import { finishRun, step } from './step';
import type { BacktestConfig, BacktestResult, RunOptions } from './types';

/** What the bias says in a test, before any trade is made. */
export async function readVerdicts(
  bars: HistoryBars,
  config: BacktestConfig,
  options: RunOptions,
  readSignals: ReadSignals = (range, watch) => readBiasSignals(bars, config, range, watch),
): Promise<BiasVerdicts> {
  const signals = new Uint8Array(bars.length);
  if (planRun(config).byBias) {
    const range = signalRange(bars, config, firstBarFrom(bars, config.start), firstBarFrom(bars, config.end));
    signals.set(await readSignals(range, options), range.from);
  }
  return { signals, entries: new Uint8Array(bars.length) };
}

/**
 * Plays a strategy over bars in rising time. It runs where it is called: a page that watches live orders asks
 * `backtestThread`. Fails in French, or with the reason of the signal. It adds to the verdicts that it is given.
 */
export async function runBacktest(
  bars: HistoryBars,
  config: BacktestConfig,
  options: RunOptions = {},
  verdicts?: BiasVerdicts,
): Promise<BacktestResult> {
  const run = startRun(config, verdicts ?? (await readVerdicts(bars, config, options)));
  await pacedSteps(0, bars.length, options, index => step(run, bars.at(index)!, index));
  return finishRun(run);
}
